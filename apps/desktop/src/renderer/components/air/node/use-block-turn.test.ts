/*
 * Runs one short chat through messagesOfRun with spans of different status and checks which
 * messages come back. The chat is shared by the cases, so only the span decides the outcome.
 */
import type { Message } from '@velto/core/index';
import { expect, it } from 'vitest';
import { messagesOfRun } from './use-block-turn.ts';

const said = (id: string, role: Message['role'], timestamp: number) =>
  ({ id, role, timestamp, content: id }) as Message;
/** Two blocks of one chat; the last words of the first come when its stop is noted. */
const chat = [
  said('ask 1', 'user', 11),
  said('part 1', 'assistant', 16),
  said('ask 2', 'user', 21),
  said('reply 2', 'assistant', 24),
];

// The stopped run ended at 15, yet 'part 1' of 16 is its own, because its slice reaches to the
// next question. The answered run goes by time instead: 25 less 5 ms gives 20 to 25, which holds
// 21 and 24.
it.each([
  ['a stopped run', { status: 'idle', ranAt: 15 }, ['ask 1', 'part 1']],
  ['a failed run', { status: 'error', ranAt: 25 }, ['ask 2', 'reply 2']],
  ['a run under way', { status: 'running', startedAt: 20 }, ['ask 2', 'reply 2']],
  ['an answered run', { status: 'done', ranAt: 25, ms: 5 }, ['ask 2', 'reply 2']],
  ['a run that waits', { status: 'queued', startedAt: 20 }, []],
  ['a block that never ran', { status: 'idle' }, []],
] as const)('finds what belongs to %s', (_name, run, ids) => {
  expect(messagesOfRun(chat, run).map(({ id }) => id)).toEqual(ids);
});
