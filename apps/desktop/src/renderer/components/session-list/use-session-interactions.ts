/*
 * Connects the chat list's rows to navigation, keyboard and the shared selection store. Pressing a
 * row opens its chat; activating it by key also sends the focus to that chat's input. Effects put
 * the selection back on the open chat and bring it into sight once a search ends.
 */
import { useAtomValue, useStore } from 'jotai';
import { useEffect } from 'react';
import { sessionSelection } from '../../atoms/entities/entity-selection.ts';
import { focusedSessionIdAtom } from '../../atoms/panel-stack.ts';
import { isBatchRunningAtom } from '../../atoms/sessions/session-list.ts';
import type { SessionMeta } from '../../atoms/sessions/sessions.ts';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { useEntityListInteractions } from '../../hooks/use-entity-list-interactions.ts';
import { rendererPerf } from '../../lib/diagnostics/perf.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { createInitialState, singleSelect } from '../../lib/multi-select.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { useSessionActions } from '../chat/session-menu/use-session-actions.ts';
import { useSelectionKeys } from '../entities/use-selection-keys.ts';
import { useSessionBatch } from './menus/use-session-batch.ts';

const { useSelectionStore, stateAtom } = sessionSelection;

export const getSessionId = ({ id }: SessionMeta): string => id;

/** Keyboard and selection of the chat list. Both return to the open chat when that or `viewKey` changes. */
export function useSessionInteractions(rows: readonly SessionMeta[], viewKey: string, query: string) {
  const store = useStore();
  const { navigateToSession } = useNavigation();
  const openId = useAtomValue(focusedSessionIdAtom);
  const selectionStore = useSelectionStore();
  const { selectedIds } = selectionStore.state;
  const actions = useSessionActions();
  const batch = useSessionBatch();
  const list = useEntityListInteractions({
    items: rows,
    getId: getSessionId,
    multiSelect: true,
    selectionStore,
    selectedIdOverride: openId,
    search: { query },
    onPress: ({ id }) => {
      rendererPerf.startSessionSwitch(id);
      navigateToSession(id);
    },
    keyboard: {
      onActivate: ({ id }) => {
        navigateToSession(id);
        dispatchFocusInputEvent({ sessionId: id });
      },
      // With several rows selected, the key removes the batch, whichever row is active; otherwise
      // just the active one.
      onDelete: ({ id }) => void (selectedIds.size > 1 ? batch.remove() : actions.remove(id)),
    },
  });

  const returnToOpenChat = useLatest(() => {
    // A search has a row of its own for the keys.
    if (query || store.get(isBatchRunningAtom)) return;
    // The index is -1 when no chat is open or the open one is not among the rows. An unlisted open
    // chat is still selected, but no row becomes active.
    const index = list.ids.indexOf(openId ?? '');
    store.set(stateAtom, openId ? singleSelect(openId, index) : createInitialState());
    list.keyboard.setActiveIndex(index);
  });
  // Rows and query are read through the latest closure rather than listed as dependencies, so a
  // changed row does not undo the user's selection.
  useEffect(() => returnToOpenChat()(), [openId, viewKey, returnToOpenChat]);
  // The search may have opened a chat that lies far down.
  const revealOpenChat = useLatest(() => list.reveal(list.ids.indexOf(openId ?? '')));
  const isSearching = query !== '';
  // The work is in the cleanup, which runs when the query becomes empty.
  useEffect(() => (isSearching ? () => revealOpenChat()() : undefined), [isSearching, revealOpenChat]);
  // The selection store outlives this hook, so it is emptied on unmount.
  useEffect(() => () => store.set(stateAtom, createInitialState()), [store]);
  useSelectionKeys(list.selection);
  return list;
}
