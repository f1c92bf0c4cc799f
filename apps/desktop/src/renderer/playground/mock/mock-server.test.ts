/*
 * Stops a played turn midway and counts the permission questions that still come, with and without
 * a second message.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { MockServer } from './mock-server.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it.each([
  { title: 'asks nothing once it was stopped', sendsAgain: false, questions: 0 },
  { title: 'is not revived by the next message', sendsAgain: true, questions: 1 },
])('a played turn $title', async ({ sendsAgain, questions }) => {
  const types: string[] = [];
  const server = new MockServer([], ({ type }) => void types.push(type));
  server.send('chat', 'First');
  // Lands in the first tool call: 700 ms of waiting and 154 ms of text come before it, and it
  // lasts until 1154 ms.
  await vi.advanceTimersByTimeAsync(1000);
  server.stop('chat');
  if (sendsAgain) server.send('chat', 'Second');
  await vi.runAllTimersAsync();
  expect(types.filter((type) => type === 'permission_request')).toHaveLength(questions);
});
