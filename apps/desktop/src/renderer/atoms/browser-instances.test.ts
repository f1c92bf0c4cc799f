/*
 * Checks the list of browser windows in a bare store: which updates may add a window, and which
 * windows a workspace shows.
 */
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { createStore } from 'jotai';
import { expect, it } from 'vitest';
import * as atoms from './browser-instances.ts';

/**
 * Only the two fields that these atoms read; the cast covers the rest.
 */
const pane = (id: string, workspaceId?: string) => ({ id, workspaceId }) as BrowserInstanceInfo;

it('brings a removed window back by a listing, and not by a late push', () => {
  const store = createStore();
  store.set(atoms.removeBrowserInstanceAtom, 'one');
  store.set(atoms.updateBrowserInstanceAtom, pane('one'));
  expect(store.get(atoms.browserInstanceCountAtom)).toBe(0);
  // The listing also takes `one` off the list of removed ids, which is why the next push gets
  // through.
  store.set(atoms.setBrowserInstancesAtom, [pane('one')]);
  store.set(atoms.updateBrowserInstanceAtom, pane('one', 'here'));
  expect(store.get(atoms.browserInstancesAtom)).toEqual([pane('one', 'here')]);
});

it("shows the windows of a workspace's two ids, and those of none", () => {
  const all = [pane('a', 'here'), pane('b', 'there'), pane('c'), pane('d', 'other')];
  expect(atoms.filterInstancesForWorkspace(all, 'here', 'there')).toEqual(all.slice(0, 3));
  expect(atoms.filterInstancesForWorkspace(all, null, null)).toEqual(all);
});
