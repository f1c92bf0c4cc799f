/*
 * Checks how chats get their names, against a host made of one chat with one block and a mocked
 * model. Each test changes the state, runs the titler through change, and reads the name from the
 * group or the calls from the mock.
 */
import { emptyCanvas, type AirBlock, type AirGroup } from '@velto/shared/air/spec';
import { expect, test, vi } from 'vitest';
import { createChatTitler, MAX_TITLE_ATTEMPTS } from './chat-titles.ts';

/**
 * No title is given as null, because undefined would bring back the default "Lisbon".
 */
function setUp(status: AirBlock['status'], header: Partial<AirGroup> = {}, title: string | null = 'Lisbon') {
  const place = { x: 0, y: 0, createdAt: 0 };
  const group: AirGroup = { ...place, id: 'chat', blockIds: ['a'], ...header };
  // The prompt begins with a folder mark that has brackets within brackets; the expected "Plan a
  // trip" shows that all of it is dropped.
  const block = { ...place, id: 'a', prompt: '[folder:app/[id]] Plan a trip', enabled: true, status, sessionId: 's' };
  const canvas = { ...emptyCanvas(0), blocks: [block], groups: [group] };
  const ask = vi.fn(async () => title ?? undefined);
  // The patch is written into the same group object that getState returns, so the titler sees its
  // own names in the next round.
  const nameChats = createChatTitler(
    { getState: () => ({ canvas, outputs: {} }), patchGroupHeader: (_id, patch) => Object.assign(group, patch) },
    ask,
  );
  // The timer fires after the pending promise steps, so the model's answer has been applied by
  // then.
  const change = () => {
    nameChats();
    return new Promise((resolve) => setTimeout(resolve));
  };
  return { group, ask, change };
}

// An idle chat was never sent and gets no name; a running one gets its prompt. "Mine" differs from
// nameAuto and counts as the user's. "From last week" equals nameAuto but not the prompt's title,
// so it is the model's and is kept.
test.each([
  ['idle', {}, undefined],
  ['running', {}, 'Plan a trip'],
  ['done', {}, 'Lisbon'],
  ['done', { name: 'Mine', nameAuto: 'Plan a trip' }, 'Mine'],
  ['done', { name: 'From last week', nameAuto: 'From last week' }, 'From last week'],
] as const)('a chat that is %s with %o is called %s', async (status, header, name) => {
  const { group, change } = setUp(status, header);
  await change();
  expect(group.name).toBe(name);
});

test('a name typed while the model thinks stays', async () => {
  const { group, change } = setUp('done');
  // Not awaited yet: the request has gone out, and the name is typed before the answer is handled.
  const answered = change();
  group.name = 'Mine';
  await answered;
  expect(group.name).toBe('Mine');
});

test('a model that gives no title is not asked for ever', async () => {
  const { ask, change } = setUp('done', {}, null);
  // Six rounds are more than the three attempts allowed, so the mock would show any call beyond
  // the limit.
  for (let round = 0; round < 6; round++) await change();
  expect(ask).toHaveBeenCalledTimes(MAX_TITLE_ATTEMPTS);
});
