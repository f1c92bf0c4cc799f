/*
 * Checks the pure functions that turn successive lists of nodes into what is shown and into
 * notifications. Time is passed in as a plain number, so lingering and expiry are tested without a
 * clock or timers.
 */
import type { ActiveAirNode } from '@velto/shared/air/types';
import { expect, test } from 'vitest';
import { LINGER_MS, onePerConversation, withLiveNodes, withoutExpired, withRequests } from './air-activity.ts';

const running = (blockId: string, groupId?: string): ActiveAirNode => ({
  workspaceId: 'w',
  canvasId: 'c',
  blockId,
  groupId,
  title: blockId,
  status: 'running',
  needsAction: false,
});
const asking = (blockId: string, groupId?: string): ActiveAirNode => ({
  ...running(blockId, groupId),
  status: 'awaiting-auth',
  needsAction: true,
});

test('a run that ended lingers, and later lists do not lengthen that', () => {
  // 'a' is missing from the list at 2000, so it expires at 2000 + 6000 = 8000. The empty list at
  // 5000 keeps that time.
  const ended = withLiveNodes(withLiveNodes([], [running('a')], 0), [], 2000);
  const later = withLiveNodes(ended, [], 5000);
  // 7999 is still before the expiry; at 8000 itself the node is gone.
  expect(withoutExpired(later, 1999 + LINGER_MS)).toHaveLength(1);
  expect(withoutExpired(later, 2000 + LINGER_MS)).toEqual([]);
  // A live node replaces the lingering one whole, so no expiry is left on it.
  expect(withLiveNodes(later, [running('a')], 6000)).toEqual([running('a')]);
});

test('a chat shows once: what waits goes before what runs, and that before what has ended', () => {
  const shown = (...lists: ActiveAirNode[][]) =>
    onePerConversation(lists.reduce((seen, live) => withLiveNodes(seen, live, 0), [])).map(({ blockId }) => blockId);
  // 'b' scores 4 + 2 = 6 and 'a' 2 + 1 = 3, so 'b' stands for the chat. 'loose' has no group and
  // is a conversation by itself.
  expect(shown([running('a', 'chat'), asking('b', 'chat'), running('loose')])).toEqual(['b', 'loose']);
  // 'stopped' has left the list and no longer needs action, so it scores 0 against 3 for 'next'.
  expect(shown([asking('stopped', 'chat')], [running('next', 'chat')])).toEqual(['next']);
});

test('a request is raised, stays when it is resolved, and is unread again when it comes back', () => {
  const raised = withRequests([], [asking('a'), running('b')], 1);
  expect(raised).toMatchObject([{ id: 'w:c:a', kind: 'awaiting-auth', raisedAt: 1 }]);
  // The very same array, so a caller can tell by reference that nothing changed.
  expect(withRequests(raised, [asking('a')], 2)).toBe(raised);
  const resolved = withRequests([{ ...raised[0]!, readAt: 2 }], [running('a')], 3);
  expect(resolved).toMatchObject([{ resolvedAt: 3, readAt: 2 }]);
  // The new entry takes the place of the old one under the same id, which drops `readAt` and
  // `resolvedAt`.
  expect(withRequests(resolved, [asking('a')], 4)).toEqual([{ ...raised[0], raisedAt: 4 }]);
});

test('what has ended says how: a run that lingers, and a request whose run failed after its answer', () => {
  const failed = { ...running('a'), outcome: 'error' } as const;
  const nodes = withLiveNodes(withLiveNodes([], [failed], 1), [], 2);
  expect(nodes).toMatchObject([{ outcome: 'error', expiresAt: 2 + LINGER_MS }]);
  const answered = withRequests(withRequests([], [asking('a')], 0), [running('a')], 1);
  const known = withRequests(answered, nodes, 2);
  expect(known).toMatchObject([{ resolvedAt: 1, outcome: 'error' }]);
  // With no node left to tell an outcome, the entry keeps the one it has and counts as unchanged.
  expect(withRequests(known, [], 9000)).toBe(known);
});

test('the oldest of 51 requests goes', () => {
  let known = withRequests([], [], 0);
  // Each list holds one new request, which resolves the one before without removing it. Entries
  // are sorted newest first, so the cut at 50 takes 'block-0'.
  for (let time = 0; time <= 50; time++) known = withRequests(known, [asking(`block-${time}`)], time);
  expect([known.length, known.at(-1)?.blockId]).toEqual([50, 'block-1']);
});
