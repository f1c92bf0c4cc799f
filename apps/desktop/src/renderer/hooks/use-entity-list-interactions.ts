import { takeFocus } from '@velto/ui/focus';
import { useCallback, useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { KeyboardEvent, MouseEvent } from 'react';
import type { SelectionStore } from '../atoms/entities/entity-selection.ts';
import { openMenuAt } from '../components/ui/entity/entity-row.tsx';
import * as select from '../lib/multi-select.ts';
import { useLatest } from '../lib/use-latest.ts';
import { useRovingTabIndex } from './use-roving-tab-index.ts';

export interface UseEntityListInteractionsOptions<Item> {
  /** In the order in which they are drawn, without those of collapsed groups. */
  items: readonly Item[];
  getId: (item: Item) => string;
  keyboard?: {
    onActivate?: (item: Item, index: number) => void;
    onNavigate?: (item: Item, index: number) => void;
    onDelete?: (item: Item, index: number) => void;
    enabled?: boolean;
    /** Leaves the focus where it is while the arrow keys move. */
    virtualFocus?: boolean;
  };
  /** A plain press on a row. */
  onPress?: (item: Item) => void;
  multiSelect?: boolean;
  /** Without `fn` the items are those found already. */
  search?: { query: string; fn?: (item: Item, query: string) => boolean };
  selectionStore?: SelectionStore;
  /** The row that looks selected, where the focused panel decides that; null for none. */
  selectedIdOverride?: string | null;
}

const ROW_ID_PREFIX = 'item-';
const rowOf = (id?: string) => document.getElementById(`${ROW_ID_PREFIX}${id}`);

/** The keyboard's row. A long list draws it only once it is named here, so scrolling and focus come afterwards. */
function useCursor() {
  const [cursor, setCursor] = useState<{ id?: string; takesFocus?: boolean }>({});
  useLayoutEffect(() => {
    const row = rowOf(cursor.id);
    if (cursor.takesFocus) takeFocus(row, { preventScroll: true });
    row?.scrollIntoView({ block: 'nearest' });
  }, [cursor]);
  return setCursor;
}

function useListedItems<Item>({ items: all, getId, search }: UseEntityListInteractionsOptions<Item>) {
  const { query = '', fn } = search ?? {};
  return useMemo(() => {
    const items = fn && query.trim() ? all.filter((item) => fn(item, query)) : all;
    return { items, ids: items.map((item) => getId(item)) };
  }, [all, getId, fn, query]);
}

/** What is selected of the listed rows. */
function useListSelection<Item>(options: UseEntityListInteractionsOptions<Item>, ids: readonly string[]) {
  const { multiSelect = false, selectedIdOverride } = options;
  const [ownState, setOwnState] = useState(select.createInitialState);
  const { state, setState } = options.selectionStore ?? { state: ownState, setState: setOwnState };
  const isMulti = select.isMultiSelectActive(state);

  // No batch action may reach a row that was filtered out, folded away or deleted elsewhere. Hashing the ids of a long
  // list is slow, so it waits until several rows are selected.
  const listed = useMemo(() => (isMulti ? new Set(ids) : undefined), [isMulti, ids]);
  useEffect(() => {
    const gone = listed ? [...state.selectedIds].filter((id) => !listed.has(id)) : [];
    if (gone.length > 0) setState((latest) => select.removeFromSelection(latest, gone));
  }, [state, setState, listed]);

  return {
    state,
    isMultiSelectActive: multiSelect && isMulti,
    selectedIds: state.selectedIds,
    selectOnly: (index: number) => setState(select.singleSelect(ids[index]!, index)),
    toggle: (id: string, index: number) => setState((latest) => select.toggleSelect(latest, id, index)),
    range: (toIndex: number) => setState((latest) => select.rangeSelect(latest, toIndex, ids)),
    selectAll: () => setState(select.selectAll(ids)),
    /** Leaves what is open selected, where the list knows that, so that the next range or toggle starts from it. */
    clear: () =>
      setState((latest) =>
        selectedIdOverride
          ? select.singleSelect(selectedIdOverride, ids.indexOf(selectedIdOverride))
          : select.clearMultiSelect(latest),
      ),
  };
}

/** Search, keyboard and selection of one list; the result is spread onto the list, its rows and its search field. */
export function useEntityListInteractions<Item>(options: UseEntityListInteractionsOptions<Item>) {
  const { getId, keyboard = {}, multiSelect = false, selectedIdOverride, onPress } = options;
  const { items, ids } = useListedItems(options);
  const selection = useListSelection(options, ids);
  const { state, isMultiSelectActive: isMulti, selectOnly } = selection;

  const setCursor = useCursor();
  const reveal = (index: number) =>
    setCursor({ id: ids[index], takesFocus: !keyboard.virtualFocus && document.activeElement?.role === 'option' });
  const extend = (index: number) => {
    reveal(index);
    selection.range(index);
  };
  const roving = useRovingTabIndex({
    items,
    getId,
    enabled: keyboard.enabled,
    moveFocus: false,
    onNavigate: (item, index) => {
      reveal(index);
      selectOnly(index);
      keyboard.onNavigate?.(item, index);
    },
    onActivate: (item, index) => {
      if (multiSelect && !isMulti) selectOnly(index);
      keyboard.onActivate?.(item, index);
    },
    onDelete: keyboard.onDelete,
    onContextMenu: (_item, _index, element) => openMenuAt(element),
    onExtendSelection: multiSelect ? extend : undefined,
  });

  const aimAtBestMatch = useLatest(() => {
    roving.setActiveIndex(0);
    reveal(0);
    selectOnly(0);
  });
  const query = options.search?.query.trim();
  const hasMatch = Boolean(query) && ids.length > 0;
  useEffect(() => {
    if (hasMatch) aimAtBestMatch()();
  }, [hasMatch, query, aimAtBestMatch]);

  const pressRow = useLatest((event: MouseEvent) => {
    const id = event.currentTarget.id.slice(ROW_ID_PREFIX.length);
    const index = ids.indexOf(id);
    if (index < 0) return;
    if (event.button === 2) {
      if (isMulti && !state.selectedIds.has(id)) selection.toggle(id, index);
    } else if (multiSelect && (event.metaKey || event.ctrlKey || event.shiftKey)) {
      event.preventDefault();
      // The keys that act on a selection work only while the list has the focus.
      takeFocus(rowOf(ids[roving.activeIndex]), { preventScroll: true });
      if (event.metaKey || event.ctrlKey) selection.toggle(id, index);
      else selection.range(index);
    } else {
      selectOnly(index);
      roving.setActiveIndex(index);
      onPress?.(items[index]!);
    }
  });
  const onMouseDown = useCallback((event: MouseEvent) => pressRow()(event), [pressRow]);

  const getRowProps = (item: Item, index = items.indexOf(item)) => {
    const id = getId(item);
    const ownChoice = multiSelect ? state.selected : ids[roving.activeIndex];
    const isSelected = id === (selectedIdOverride === undefined ? ownChoice : selectedIdOverride);
    // A single one is marked too while another is open: the arrow keys would move unseen.
    const isInMultiSelect = multiSelect && state.selectedIds.has(id) && (isMulti || !isSelected);
    const buttonProps = {
      ...roving.getItemProps(item, index),
      'aria-selected': isMulti ? isInMultiSelect : isSelected,
    };
    return { buttonProps, isSelected, isInMultiSelect, onMouseDown };
  };

  const { onKeyDown: onListKey, role, 'aria-activedescendant': activeDescendant } = roving.getContainerProps();
  const onSearchKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key !== 'Escape' || event.nativeEvent.isComposing) return onListKey(event);
    event.preventDefault();
    event.currentTarget.blur();
  };

  return {
    items,
    ids,
    listProps: {
      activeKey: ids[roving.activeIndex],
      containerProps: { role, 'aria-multiselectable': multiSelect },
    },
    getRowProps,
    keyboard: roving,
    searchInputProps: { onKeyDown: onSearchKey, 'aria-activedescendant': activeDescendant },
    selection,
    reveal,
  };
}

export type EntityListInteractions<Item> = ReturnType<typeof useEntityListInteractions<Item>>;
