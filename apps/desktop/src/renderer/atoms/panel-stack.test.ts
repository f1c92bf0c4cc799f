/*
 * Checks the panel stack through its atoms alone: the helpers write to a store, then read back
 * routes, weights and focus. Each test gets a new store and so an empty stack. The counter behind
 * the panel ids lives in the module and runs on between tests, so ids are looked up by position
 * and compared, not written out.
 */
import { createStore } from 'jotai';
import { beforeEach, describe, expect, it } from 'vitest';
import * as panels from './panel-stack.ts';

let store: ReturnType<typeof createStore>;
beforeEach(() => {
  store = createStore();
});

const chat = (id: string) => `allSessions/session/${id}`;
const push = (route: string, afterIndex?: number) => store.set(panels.pushPanelAtom, { route, afterIndex });
const shown = () => store.get(panels.panelStackAtom).map(({ route }) => route);
const shares = () => store.get(panels.panelStackAtom).map(({ proportion }) => proportion);
const focused = () => store.get(panels.focusedPanelRouteAtom);
const idOf = (index: number) => store.get(panels.panelStackAtom)[index]!.id;

describe('the panel stack', () => {
  it('opens panels beside each other and names the sessions on screen', () => {
    push(chat('s1'));
    push(chat('s2'));
    // Goes in after index 0, between the two chats. The first panel got the whole width when it
    // was alone, and later ones enter with 0, hence the weights 1, 0, 0.
    push('settings', 0);
    expect(shown()).toEqual([chat('s1'), 'settings', chat('s2')]);
    expect(shares()).toEqual([1, 0, 0]);
    expect(focused()).toBe('settings');
    expect([...store.get(panels.visibleSessionIdsAtom)]).toEqual(['s1', 's2']);
  });

  it('moves the focus to the neighbour of a closed panel', () => {
    for (const id of ['s1', 's2', 's3']) push(chat(id));
    store.set(panels.focusedPanelIdAtom, idOf(1));
    store.set(panels.closePanelAtom, idOf(1));
    expect(focused()).toBe(chat('s3'));
    // The last panel has no right neighbour, so the focus falls back to the one that is now last.
    store.set(panels.closePanelAtom, idOf(1));
    expect(focused()).toBe(chat('s1'));
    store.set(panels.closePanelAtom, idOf(0));
    expect(store.get(panels.focusedPanelIdAtom)).toBeNull();
  });

  it('keeps the panels whose routes are still wanted', () => {
    push(chat('s1'));
    push(chat('s2'));
    const [first, second] = [idOf(0), idOf(1)];
    const entries = [
      { route: chat('s2'), proportion: 0.5 },
      { route: chat('s1'), proportion: 0.5 },
    ];
    // The index 9 is cut to the last panel, 1. The panels swap places and keep their ids, which
    // shows that they were moved and not made anew.
    expect(store.set(panels.reconcilePanelStackAtom, { entries, focusedIndex: 9 })).toBe(true);
    expect([idOf(0), idOf(1)]).toEqual([second, first]);
    expect(focused()).toBe(chat('s1'));
    expect(store.set(panels.reconcilePanelStackAtom, { entries, focusedIndex: 1 })).toBe(false);
    expect(store.set(panels.reconcilePanelStackAtom, { entries: [] })).toBe(false);
  });

  it('tells two panels of one route apart', () => {
    const entry = { route: chat('s1'), proportion: 0.5 };
    // The stack is empty, so both panels are new; equal routes must still give two ids.
    store.set(panels.reconcilePanelStackAtom, { entries: [entry, entry], focusedIndex: 1 });
    expect(idOf(0)).not.toBe(idOf(1));
    expect(store.get(panels.focusedPanelIdAtom)).toBe(idOf(1));
  });

  it('shows a route in the focused panel, or in a first one', () => {
    store.set(panels.updateFocusedPanelRouteAtom, chat('s1'));
    const id = idOf(0);
    store.set(panels.updateFocusedPanelRouteAtom, chat('s2'));
    expect([shown(), idOf(0), shares()]).toEqual([[chat('s2')], id, [1]]);
  });

  // A session named in the query does not count, and a route that ends in "session" names none.
  it.each([
    [`${chat('s1')}?x=/session/s2`, 's1'],
    ['settings', null],
    ['allSessions/session', null],
  ])('reads the session of %s', (route, id) => expect(panels.parseSessionIdFromRoute(route)).toBe(id));
});
