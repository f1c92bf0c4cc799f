/*
 * Runs both trials of a shared folder: two seconds in which every list must see more than two
 * changes, and the chat in turns.
 */
import { expect, it } from 'vitest';
import { changeTogether, talkInTurns } from './shared-folder.ts';

it('keeps what two computers change in the lists of one folder at the same time', async () => {
  const counts = await changeTogether(2000);
  expect(Math.min(...counts.values())).toBeGreaterThan(2);
});

it('has a chat go on in turns on two computers, each agent knowing what the other was told', async () => {
  expect(await talkInTurns()).toBe('q1 a1 q2 a2 q3 a3 q4 a4 q5');
});
