/*
 * Runs the choice of first sessions on made-up lists above and below the length at which it starts
 * to cut.
 */
import { expect, test } from 'vitest';
import { FIRST_SESSIONS, pickFirstSessions } from './first-sessions.ts';

/**
 * The newest is the archived one: of 3000, s2999 ranks 0, so s2998 follows the open s7.
 */
const sessionsOf = (length: number) =>
  Array.from({ length }, (_, index) => ({
    id: `s${index}`,
    lastMessageAt: index + 1,
    isArchived: index === length - 1,
  }));

test('a very long list begins with the open chats, however old, and the newest that are not archived', () => {
  const first = pickFirstSessions(sessionsOf(3000), ['s7']);
  expect(first).toHaveLength(FIRST_SESSIONS);
  expect(first.slice(0, 3).map(({ id }) => id)).toEqual(['s7', 's2998', 's2997']);
});

test('an ordinary list is sent whole', () => {
  expect(pickFirstSessions(sessionsOf(1500), [])).toHaveLength(1500);
});
