/*
 * Makes independent selections, each with its own atoms and the hooks that read and change them. A
 * component calls an action, the action hands the next state or an updater to the setter of the
 * state atom, and whatever reads that atom follows. The atoms themselves are the identity of a
 * selection, so the factory runs once for each kind when the module loads; called while rendering,
 * it would start an empty selection each time.
 */
import { atom, useAtom, useAtomValue } from 'jotai';
import { useMemo, type SetStateAction } from 'react';
import * as selection from '../../lib/multi-select.ts';

export interface SelectionStore {
  state: selection.MultiSelectState;
  setState: (next: SetStateAction<selection.MultiSelectState>) => void;
}

const actionsOver = (setState: SelectionStore['setState']) => ({
  select: (id: string, index: number) => setState(selection.singleSelect(id, index)),
  // An updater, because the result builds on the selection as it is at the call. The actions hold
  // no state of their own, so one kept from an earlier render still works on the current
  // selection.
  toggle: (id: string, index: number) => setState((state) => selection.toggleSelect(state, id, index)),
  selectRange: (toIndex: number, ids: readonly string[]) =>
    setState((state) => selection.rangeSelect(state, toIndex, ids)),
  selectAll: (ids: readonly string[]) => setState(selection.selectAll(ids)),
  clearMultiSelect: () => setState(selection.clearMultiSelect),
  removeFromSelection: (ids: readonly string[]) => setState((state) => selection.removeFromSelection(state, ids)),
  reset: () => setState(selection.createInitialState()),
});

/** The selection of one kind of entity, shared by its list, its batch menu and the main panel. */
export function createEntitySelection() {
  const stateAtom = atom(selection.createInitialState());
  // Derived apart from the state, so that a component which shows just the number or the flag
  // renders again only when that value changes.
  const countAtom = atom((get) => selection.getSelectionCount(get(stateAtom)));
  const isMultiAtom = atom((get) => selection.isMultiSelectActive(get(stateAtom)));

  function useSelectionStore(): SelectionStore {
    const [state, setState] = useAtom(stateAtom);
    return { state, setState };
  }

  function useSelection() {
    const { state, setState } = useSelectionStore();
    return {
      ...useMemo(() => actionsOver(setState), [setState]),
      state,
      isMultiSelectActive: selection.isMultiSelectActive(state),
      selectionCount: selection.getSelectionCount(state),
      // Closes over the state of this render, so it is a new function each time, unlike the
      // memoised actions above.
      isSelected: (id: string) => selection.isItemSelected(state, id),
    };
  }

  const useIsMultiSelectActive = () => useAtomValue(isMultiAtom);
  const useSelectedIds = () => useAtomValue(stateAtom).selectedIds;
  const useSelectionCount = () => useAtomValue(countAtom);
  return { stateAtom, useSelection, useSelectionStore, useIsMultiSelectActive, useSelectedIds, useSelectionCount };
}

export type EntitySelection = ReturnType<typeof createEntitySelection>;

export const sessionSelection = createEntitySelection();
export const sourceSelection = createEntitySelection();
export const skillSelection = createEntitySelection();
export const automationSelection = createEntitySelection();
export const flowSelection = createEntitySelection();
export const colleagueSelection = createEntitySelection();
export const terminalSelection = createEntitySelection();
