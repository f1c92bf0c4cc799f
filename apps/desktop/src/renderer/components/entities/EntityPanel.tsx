/*
 * Lists entities that can be searched, filed into folders, selected, dragged and opened by
 * keyboard. The query narrows the items; without one, the groups from useEntityFolderGroups set
 * the order instead, and either result is the list that useEntityListInteractions works on. Menu
 * and drag both ask filedWith which items they act on, then file those through the folder store.
 * The selection lives outside the panel, in what the caller passes, and is cleared when the panel
 * goes away.
 */
import type { EntityFolderKind } from '@velto/shared/folders/types';
import { cn, IconButton, StyledDropdownMenuSeparator } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Folder, FolderPlus, SearchX } from 'lucide-react';
import {
  useEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type PropsWithChildren,
  type ReactNode,
} from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../actions/registry.tsx';
import type { EntitySelection } from '../../atoms/entities/entity-selection.ts';
import { useEntityListInteractions } from '../../hooks/use-entity-list-interactions.ts';
import { useZoneRef } from '../../lib/focus/focus-zones.ts';
import { isInReach } from '../../lib/focus/overlays.ts';
import { createInitialState, singleSelect } from '../../lib/multi-select.ts';
import { useCompactMode } from '../../lib/use-window-width.ts';
import { EntityListEmptyScreen } from '../ui/entity/entity-list-empty.tsx';
import { EntityList, type EntityListProps } from '../ui/entity/entity-list.tsx';
import { EntityRow, type EntityRowProps } from '../ui/entity/entity-row.tsx';
import { ListSearchField } from './ListSearchField.tsx';
import { PlaceItems, Submenu } from './menu-parts.tsx';
import { useEntityFolderGroups, type FolderStore } from './use-entity-folder-groups.tsx';
import { useSelectionKeys } from './use-selection-keys.ts';

/**
 * What mapItem returns for one item: the slots of its row, and a menu that is shown apart from the
 * row.
 */
interface EntityPanelItem extends Pick<
  EntityRowProps,
  'icon' | 'title' | 'subtitle' | 'badges' | 'trailing' | 'dataAttributes'
> {
  /**
   * May be left out; the row still has a menu as soon as there are folders to choose from.
   */
  menu?: ReactNode;
}

interface EntityPanelProps<Item> extends Pick<
  EntityListProps<Item>,
  'emptyState' | 'footer' | 'containerProps' | 'className' | 'placeId'
> {
  items: readonly Item[];
  /**
   * Must be unique in the list: it is the row's key, the entry in the selection and the key to the
   * item's folder. It also serves as label and search text when those are missing.
   */
  getId: (item: Item) => string;
  mapItem: (item: Item) => EntityPanelItem;
  /**
   * Its useSelectionStore is called as a hook on every render, so it shouldn't be swapped for
   * another while the panel is mounted.
   */
  selection: EntitySelection;
  selectedId?: string | null;
  onItemClick: (item: Item) => void;
  /** A row's plain name. */
  getLabel?: (item: Item) => string;
  searchable?: boolean;
  /**
   * Best a stable function, since a new one at each render makes useMatches filter again each
   * time.
   */
  getSearchText?: (item: Item) => string;
  searchPlaceholder?: string;
  /** Groups the items into the workspace's folders of that kind. */
  folderKind?: EntityFolderKind;
  /** In place of `folderKind`, for folders that are kept elsewhere. */
  folderStore?: FolderStore;
  workspaceId?: string;
  addSlot?: ReactNode;
}

function useMatches<Item>(
  { items, getId, getLabel = getId, getSearchText = getLabel }: EntityPanelProps<Item>,
  text: string,
) {
  // Both sides are lowercased, so " Mail " finds "Gmail". An empty query keeps every item, because
  // every string includes the empty one.
  const query = text.trim().toLowerCase();
  return useMemo(
    () => items.filter((item) => getSearchText(item).toLowerCase().includes(query)),
    [items, getSearchText, query],
  );
}

/** The folders, above an item's own menu. */
function FilingMenu({ children, ...places }: PropsWithChildren<Omit<ComponentProps<typeof PlaceItems>, 'noneLabel'>>) {
  const { t } = useTranslation();
  return (
    <>
      <Submenu icon={<Folder />} label={t('sessionMenu.folders')}>
        <PlaceItems {...places} noneLabel={t('sessionMenu.noFolder')} />
      </Submenu>
      {children && <StyledDropdownMenuSeparator />}
      {children}
    </>
  );
}

/**
 * An item also opens by a link or by itself; a range starts from it all the same. Leaving the list ends a selection.
 */
function useOpenItemSelected<Item>({ selection, selectedId }: EntityPanelProps<Item>): void {
  const setState = useSetAtom(selection.stateAtom);
  // The cleanup also runs when another item opens, before the new one is set, so a selection of
  // several ends there too. With no open item the state stays as the cleanup left it, empty.
  useEffect(() => {
    if (selectedId) setState(singleSelect(selectedId, -1));
    return () => setState(createInitialState());
  }, [selectedId, setState]);
}

/** A whole navigator for one kind of entity: search, folders, keyboard, selection and menus. */
export function EntityPanel<Item>(props: EntityPanelProps<Item>) {
  const { getId, getLabel = getId, mapItem, onItemClick, addSlot } = props;
  // Asks whether folders are possible, not whether any exist; otherwise the button for the first
  // folder would never show.
  const hasFolders = Boolean(props.folderKind ?? props.folderStore);
  const { t } = useTranslation();
  const isCompact = useCompactMode();
  const [query, setQuery] = useState('');
  const matches = useMatches(props, query);
  const filing = useEntityFolderGroups(props);
  // A search also finds what lies in closed folders.
  const groups = query.trim() ? undefined : filing.groups;
  const { useSelectionStore } = props.selection;
  // Gets the items in the order of the groups, since ranges and arrow keys go by position: groups
  // of [a, c] and [b] give a, c, b. In the order of `matches`, a range could take in rows that lie
  // elsewhere on the screen.
  const list = useEntityListInteractions({
    items: useMemo(() => groups?.flatMap(({ items }) => items) ?? matches, [groups, matches]),
    getId,
    multiSelect: true,
    selectionStore: useSelectionStore(),
    selectedIdOverride: props.selectedId,
    search: { query },
    onPress: onItemClick,
    keyboard: { onActivate: onItemClick },
  });
  useSelectionKeys(list.selection);
  useOpenItemSelected(props);
  const field = useRef<HTMLInputElement>(null);
  // Selects the old query, so that typing replaces it. The check is a function because the ref is
  // still empty while the panel first renders.
  useAction('app.search', () => field.current?.select(), {
    enabled: () => isInReach(field.current),
  });
  const zoneRef = useZoneRef({ zoneId: 'navigator', focusFirst: list.keyboard.focusActiveItem });
  // A drop needs folders to land on, and a search shows none. Rows are told of it as well, as a
  // press on them may be the start of a drag.
  const canDrag = groups !== undefined && !isCompact;

  // The menu is taken out so that it isn't spread onto the row. Props from getRowProps come later
  // and win over slots of the same name.
  const renderItem = (item: Item, _index: number, isFirst: boolean) => {
    const { menu, ...slots } = mapItem(item);
    const hasMenu = Boolean(menu) || filing.folders.length > 0;
    return (
      <EntityRow
        {...slots}
        {...list.getRowProps(item)}
        hasMenu={hasMenu}
        showSeparator={!isFirst}
        activatesOnRelease={canDrag}
      />
    );
  };
  const { isMultiSelectActive, selectedIds } = list.selection;
  /** A selected one stands for all that are selected. */
  const filedWith = (item: Item): readonly Item[] =>
    isMultiSelectActive && selectedIds.has(getId(item))
      ? list.items.filter((other) => selectedIds.has(getId(other)))
      : [item];
  // A null folder takes the items out of their folders; the drop handler turns an empty id into
  // null for that. With three items selected, dropping one of them files all three, but dropping a
  // fourth files only that one.
  const file = (item: Item, folderId: string | null) => filedWith(item).forEach((each) => filing.file(each, folderId));
  const nameDragged = (item: Item) => {
    const total = filedWith(item).length;
    return total > 1 ? t('multiSelect.items', { total }) : getLabel(item);
  };

  // The set reduces the items to their distinct folders, with null for none. Two items in the same
  // folder leave one entry, which is passed as the current place; one in a folder and one outside
  // leave two, and then no current place is passed.
  const renderMenu = (item: Item) => {
    const { menu } = mapItem(item);
    if (filing.folders.length === 0) return menu;
    const [current, ...others] = new Set(filedWith(item).map((each) => filing.folderIdOf.get(getId(each)) ?? null));
    return (
      <FilingMenu
        places={filing.folders}
        current={others.length > 0 ? undefined : current}
        onChoose={(id) => file(item, id)}
      >
        {menu}
      </FilingMenu>
    );
  };
  // Shown at the end of the search field, or in a bar of its own when the panel has no search.
  const actions = (
    <>
      {hasFolders && (
        <IconButton icon={<FolderPlus />} label={t('list.newFolder')} onClick={filing.editing.startCreating} />
      )}
      {addSlot}
    </>
  );
  // For a list that has items of which none match; the caller's emptyState is kept for a list with
  // no items at all.
  const noMatch = <EntityListEmptyScreen icon={<SearchX />} title={t('common.noResults')} />;
  return (
    <div ref={zoneRef} className={cn('flex h-full min-h-0 flex-1 flex-col', props.className)}>
      {props.searchable ? (
        <ListSearchField
          {...list.searchInputProps}
          ref={field}
          value={query}
          onChange={setQuery}
          placeholder={props.searchPlaceholder}
          closeLabel={t('common.clear')}
          onClose={() => setQuery('')}
          trailing={actions}
        />
      ) : (
        (hasFolders || addSlot) && <div className="flex items-center justify-end gap-1 px-2 pt-1.5">{actions}</div>
      )}
      <EntityList
        items={list.items}
        groups={groups}
        getKey={getId}
        renderItem={renderItem}
        renderMenu={renderMenu}
        activeKey={list.listProps.activeKey}
        containerProps={{ ...list.listProps.containerProps, ...props.containerProps }}
        collapsedGroups={filing.collapsed}
        onToggleCollapse={filing.toggle}
        dragging={canDrag ? { getLabel: nameDragged, onDrop: (item, id) => file(item, id || null) } : undefined}
        emptyState={props.items.length > 0 ? noMatch : props.emptyState}
        footer={props.footer}
        placeId={props.placeId}
      />
      {filing.editing.dialog}
    </div>
  );
}
