/*
 * Checks the shared list behind the entity atoms with loads that the test settles by hand, so that
 * it decides whether a push or an answer comes first.
 */
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore } from 'jotai';
import { expect, it, vi } from 'vitest';
import { entityListFamily } from './entity-list.ts';

function setUp() {
  // The window's workspace has two ids here, so a push for `far` belongs to the list of `w` as
  // well.
  vi.stubGlobal('desktopAPI', { getWindowWorkspaceIds: () => ['w', 'far'], onReconnected: () => () => undefined });
  const loads: PromiseWithResolvers<string[]>[] = [];
  const listeners = new Set<(workspaceId: string, items?: string[]) => void>();
  const list = entityListFamily<string>({
    name: 'things',
    // `push` answers the new length, so the index less one is the request just added: the first
    // load is `loads[0]`.
    load: () => loads[loads.push(Promise.withResolvers()) - 1]!.promise,
    listen(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  })('w');
  const store = createStore();
  const readers = [store.sub(list, () => undefined), store.sub(list, () => undefined)];
  // Goes to one listener only, which is enough as the readers share it.
  const push = (workspaceId: string, items?: string[]) => [...listeners][0]?.(workspaceId, items);
  return { loads, listeners, readers, push, read: () => store.get(list) };
}

it('serves all readers with one request, and drops an answer that a push overtook', async () => {
  const { loads, listeners, readers, push, read } = setUp();
  push('far', ['new']);
  push('another workspace', ['foreign']);
  expect(loads).toHaveLength(1);
  loads[0]?.resolve(['old']);
  await loads[0]?.promise;
  expect(read()).toEqual({ items: ['new'], isLoading: false });
  for (const stop of readers) stop();
  expect(listeners.size).toBe(0);
});

it('keeps the last good list when a load fails, and says so', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  await setupI18n().changeLanguage('en');
  const error = 'Disconnected from the server';
  const { loads, push, read } = setUp();
  push('w', ['good']);
  // A push without items asks for a new load, the second after the one at the start, hence
  // `loads[1]` below.
  push('w');
  loads[1]?.reject(new Error('Connection closed (1006)'));
  await vi.waitFor(() => expect(read()).toEqual({ items: ['good'], isLoading: false, error }));
});
