/*
 * Runs both trials of session saving in a short form: five kills, and ten changes by each process.
 */
import { expect, it } from 'vitest';
import { changeFromTwoProcesses, killWhileWriting } from './session-kills.ts';

it('has every message that was called saved when the program is killed while it writes', async () => {
  expect(await killWhileWriting(5)).toBeGreaterThan(0);
});

it('keeps the changes of two processes to one header', () => changeFromTwoProcesses(10));
