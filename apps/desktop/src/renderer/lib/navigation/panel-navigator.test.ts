/*
 * Runs a real store and navigator with three chats side by side, to see that showing the bare list
 * leaves the panels as they are.
 */
import { createStore } from 'jotai';
import { expect, it, onTestFinished } from 'vitest';
import { focusedPanelIdAtom, panelStackAtom, reconcilePanelStackAtom } from '../../atoms/panel-stack.ts';
import { addSessionAtom } from '../../atoms/sessions/sessions.ts';
import { PanelNavigator } from './panel-navigator.ts';

it('a click on the list of chats keeps the chat of the panel in focus', () => {
  const store = createStore();
  for (const id of ['a', 'b', 'c'])
    store.set(addSessionAtom, {
      id,
      workspaceId: 'w',
      workspaceName: '',
      lastMessageAt: 0,
      isProcessing: false,
      messages: [],
    });
  const routes = ['a', 'b', 'c'].map((id) => `allSessions/session/${id}` as const);
  const navigator = new PanelNavigator({
    store,
    workspaceId: 'w',
    workspaceSlug: 'w',
    // A wide window, where a list is given an item to open.
    isCompact: () => false,
    mayLeavePage: async () => true,
  });
  onTestFinished(navigator.start(() => {}));
  store.set(reconcilePanelStackAtom, {
    entries: routes.map((route) => ({ route, proportion: 1 / 3 })),
    focusedIndex: 2,
  });
  // Focus moves from the third panel to the second without `show`, so the subscription made by
  // `start` has to note chat b for the next line to find it.
  store.set(focusedPanelIdAtom, store.get(panelStackAtom)[1]!.id);
  navigator.show('allSessions', {});
  expect(store.get(panelStackAtom).map(({ route }) => route)).toEqual(routes);
});
