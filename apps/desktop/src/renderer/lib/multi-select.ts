/** The selection of a list. Indexes are positions among the rows that the user sees, across all groups. */
export interface MultiSelectState {
  /** The active item. */
  selected: string | null;
  /**
   * The order of insertion matters: when the active item goes, the earliest one left takes its
   * place.
   */
  selectedIds: ReadonlySet<string>;
  /** The fixed end of a range. */
  anchorId: string | null;
  /** May be stale: it is checked against `anchorId` before it is used. */
  anchorIndex: number;
}

export function createInitialState(): MultiSelectState {
  return { selected: null, selectedIds: new Set(), anchorId: null, anchorIndex: -1 };
}

export function singleSelect(id: string, index: number): MultiSelectState {
  return { selected: id, selectedIds: new Set([id]), anchorId: id, anchorIndex: index };
}

/**
 * A set keeps the order of insertion, so this is the id that was added first, or null for an empty
 * set.
 */
const firstOf = (ids: ReadonlySet<string>): string | null => ids.values().next().value ?? null;

/** The last item cannot be deselected. */
export function toggleSelect(state: MultiSelectState, id: string, index: number): MultiSelectState {
  // A copy, since the old state must stay as it was for whoever still holds it.
  const selectedIds = new Set(state.selectedIds);
  const anchor = { anchorId: id, anchorIndex: index };
  // `delete` returns false for an id that wasn't selected, which is the case for adding it.
  if (!selectedIds.delete(id)) return { selected: id, selectedIds: selectedIds.add(id), ...anchor };
  // The same object comes back, so neither the active item nor the anchor moves.
  if (selectedIds.size === 0) return state;
  return { selected: state.selected === id ? firstOf(selectedIds) : state.selected, selectedIds, ...anchor };
}

/**
 * The remembered index is tried first and saves a search. It counts only if the anchor's id is
 * still there; otherwise the id decides, and -1 means that there is no anchor in the list.
 */
function findAnchor({ anchorId, anchorIndex }: MultiSelectState, items: readonly string[]): number {
  if (anchorId === null) return -1;
  return items[anchorIndex] === anchorId ? anchorIndex : items.indexOf(anchorId);
}

/** Exactly the rows from the anchor to the target; the target alone while the anchor isn't listed. */
export function rangeSelect(state: MultiSelectState, toIndex: number, items: readonly string[]): MultiSelectState {
  // Clamped to the list: 99 among five rows becomes 4, and -1 becomes 0. An empty list also gives
  // 0, where no item is found, and the state stays unchanged.
  const target = Math.max(0, Math.min(toIndex, items.length - 1));
  const selected = items[target];
  if (selected === undefined) return state;
  const found = findAnchor(state, items);
  const anchorIndex = found < 0 ? target : found;
  // The target may lie above the anchor, so the ends are sorted; `slice` leaves out its end, hence
  // the 1. Anchor 3 and target 1 give rows 1 to 3.
  const range = items.slice(Math.min(anchorIndex, target), Math.max(anchorIndex, target) + 1);
  // The anchor keeps its id, so a second range starts from the same row and replaces the first
  // instead of adding to it.
  return { selected, selectedIds: new Set(range), anchorId: state.anchorId ?? selected, anchorIndex };
}

export const extendSelection = rangeSelect;

export function selectAll(items: readonly string[]): MultiSelectState {
  // The first row becomes both active item and anchor, so a range that follows starts at the top.
  const [first] = items;
  return first === undefined ? createInitialState() : { ...singleSelect(first, 0), selectedIds: new Set(items) };
}

export function clearMultiSelect(state: MultiSelectState): MultiSelectState {
  // The active item becomes the anchor, though the index may belong to another row; `findAnchor`
  // notices that by the id.
  return state.selected === null ? createInitialState() : singleSelect(state.selected, state.anchorIndex);
}

export function removeFromSelection(state: MultiSelectState, ids: Iterable<string>): MultiSelectState {
  // Typed to allow null, so that a missing active item or anchor can be looked up too; null is
  // never among the ids.
  const gone = new Set<string | null>(ids);
  const selectedIds = new Set([...state.selectedIds].filter((id) => !gone.has(id)));
  // The anchor is checked by itself, because after a toggle it can be an item that isn't selected.
  if (selectedIds.size === state.selectedIds.size && !gone.has(state.anchorId)) return state;
  const selected = gone.has(state.selected) ? firstOf(selectedIds) : state.selected;
  // A removed anchor moves to the active item, or to null if nothing is left. The index isn't
  // corrected here, as it may be stale.
  return { ...state, selected, selectedIds, anchorId: gone.has(state.anchorId) ? selected : state.anchorId };
}

export const isMultiSelectActive = (state: MultiSelectState): boolean => state.selectedIds.size > 1;
export const getSelectionCount = (state: MultiSelectState): number => state.selectedIds.size;
export const isItemSelected = (state: MultiSelectState, id: string): boolean => state.selectedIds.has(id);
