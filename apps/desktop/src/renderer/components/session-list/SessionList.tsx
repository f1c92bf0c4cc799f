/*
 * Draws the chats of the current view and answers the keys, menus, drags and search on them. The
 * search text sits in a shared atom, null while the search is closed; a deferred copy goes into
 * the search hook, its result shapes the groups and rows, and those rows feed the hook for
 * selection and keyboard. Typing can therefore run ahead of the rows, so Enter is held until both
 * agree and is then sent again. Row menus, drops and drag labels share one test for whether a row
 * acts alone or for the selection.
 */
import { takeFocus } from '@velto/ui/focus';
import { useAtom, useAtomValue } from 'jotai';
import { CloudOff, MessagesSquare, SearchX } from 'lucide-react';
import { useDeferredValue, useEffect, useRef, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import { useTranslation } from 'react-i18next';
import { getSessionFilterKey, type SessionFilter } from '../../../shared/navigation-state.ts';
import { CHAT_LIST_KEYS, findPlaceKey } from '../../actions/place-keys.ts';
import { useAction } from '../../actions/registry.tsx';
import { sessionSearchTextAtom } from '../../atoms/sessions/session-list.ts';
import { pendingPermissionsAtom } from '../../atoms/sessions/session-requests.ts';
import { sessionMetaMapAtom, type SessionMeta } from '../../atoms/sessions/sessions.ts';
import { scopedProjectIdAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useTransportConnectionState, getLinkProblemKey } from '../../hooks/desktop/use-transport-connection-state.ts';
import { isAimedByPointer } from '../../lib/focus/aim.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { isZoneInView, useZoneRef } from '../../lib/focus/focus-zones.ts';
import { goOnWriting } from '../../lib/focus/interrupted-message.ts';
import { hasEntries } from '../../lib/sessions/session-filter.ts';
import { getSessionTitle } from '../../lib/sessions/session-title.ts';
import { toQuery } from '../chat/search/use-settled-query.ts';
import { SessionMenu } from '../chat/session-menu/SessionMenu.tsx';
import { useRenaming } from '../chat/session-menu/use-renaming.tsx';
import { useSessionActions } from '../chat/session-menu/use-session-actions.ts';
import { useSessionPlaces } from '../chat/session-menu/use-session-places.ts';
import { Button } from '../ui/button.tsx';
import { EntityListEmptyScreen } from '../ui/entity/entity-list-empty.tsx';
import { EntityList } from '../ui/entity/entity-list.tsx';
import { useListFilters } from './filters/use-list-filters.tsx';
import { BatchSessionMenu } from './menus/BatchSessionMenu.tsx';
import { useSessionBatch } from './menus/use-session-batch.ts';
import { SessionItem } from './rows/SessionItem.tsx';
import { NO_PLACE } from './session-groups.ts';
import { SessionSearchHeader } from './SessionSearchHeader.tsx';
import { useSessionGroups, type SessionListSettings } from './use-session-groups.tsx';
import { getSessionId, useSessionInteractions } from './use-session-interactions.ts';
import { useSessionSearch } from './use-session-search.ts';

/**
 * Translation keys by kind of filter; a kind without an entry falls back to
 * sessionList.emptyFilter in EmptyList.
 */
const EMPTY_TEXTS: Partial<Record<SessionFilter['kind'], string>> = {
  flagged: 'sessionList.emptyFlagged',
  archived: 'sessionList.emptyArchived',
  allSessions: 'sessionList.empty',
};

/**
 * The first reason that applies wins: a link problem before anything was read, then a query
 * without hits, then filter entries, then the view itself.
 */
function EmptyList({ filter, filters, query }: SessionListSettings & { query: string }) {
  const { t } = useTranslation();
  const { clear } = useListFilters(filter);
  const problemKey = getLinkProblemKey(useTransportConnectionState());
  // An empty map is taken as nothing read yet. With even one chat in it, a link problem leaves the
  // usual texts in place.
  const isUnread = useAtomValue(sessionMetaMapAtom).size === 0;
  // "No chats" would look as if they were lost.
  if (problemKey && isUnread) return <EntityListEmptyScreen icon={<CloudOff />} title={t(problemKey)} />;
  if (query) return <EntityListEmptyScreen icon={<SearchX />} title={t('search.noResults', { query })} />;
  // Filter entries beat the text of the view: flagged chats narrowed to a label that matches none
  // show sessionList.emptyNarrowed and the button that clears the entries, not
  // sessionList.emptyFlagged.
  const isNarrowed = hasEntries(filters);
  const text = isNarrowed ? 'sessionList.emptyNarrowed' : (EMPTY_TEXTS[filter.kind] ?? 'sessionList.emptyFilter');
  return (
    <EntityListEmptyScreen icon={<MessagesSquare />} title={t('sessionList.noChats')} description={t(text)}>
      {isNarrowed && (
        <Button variant="outline" onClick={clear}>
          {t('filter.clearAll')}
        </Button>
      )}
    </EntityListEmptyScreen>
  );
}

/**
 * Looks at the target alone, not its ancestors, so a key pressed in a control inside a row is not
 * taken for one on the row.
 */
const isOnRow = ({ target }: KeyboardEvent): boolean => (target as Element).hasAttribute('data-session-id');

/**
 * Null means closed and an empty string means open with nothing typed, so a test for openness must
 * compare with null, not check truthiness.
 */
function useSearchField() {
  const [text, setText] = useAtom(sessionSearchTextAtom);
  const field = useRef<HTMLInputElement>(null);
  const isOpen = text !== null;
  // While the field is open the shortcut selects its text, so that the next letters replace it;
  // otherwise the empty string opens it.
  useAction('app.search', () => (isOpen ? field.current?.select() : setText('')), {
    enabled: () => isZoneInView('navigator'),
  });
  // The input exists only after the render that opens it, so taking focus has to wait for an
  // effect. It depends on openness and not on the text, or typing would take focus again.
  useEffect(() => {
    if (isOpen) takeFocus(field.current);
  }, [isOpen]);
  return [text, setText, field] as const;
}

/** Whoever types a word and Enter in one go means what that finds, and not what stood there for its first letters. */
function useEnterOnceSettled(field: RefObject<HTMLInputElement | null>, text: string | null, isSettled: boolean) {
  const heldFor = useRef<string | null>(null);
  // Enter pressed on "plan" is sent again if the field still says "plan" once the search has
  // settled, and dropped if it says "plans" by then. The held text is cleared first, so one press
  // is replayed once. The event must bubble to reach React's handler, which by now sees a settled
  // search and passes it to the list.
  useEffect(() => {
    if (!isSettled || heldFor.current === null) return;
    const isMeant = heldFor.current === text;
    heldFor.current = null;
    if (isMeant) field.current?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  }, [field, text, isSettled]);
  // Answers whether the key was taken, in which case the caller must not pass it on. An Enter that
  // confirms an input method's composition is not held.
  return (event: KeyboardEvent): boolean => {
    if (isSettled || event.key !== 'Enter' || event.nativeEvent.isComposing) return false;
    heldFor.current = text;
    return true;
  };
}

/** `toolbar` stands above the rows while the search is closed. */
export function SessionList({ toolbar, ...settings }: SessionListSettings & { toolbar?: ReactNode }) {
  const { t } = useTranslation();
  const { activeWorkspaceId, isCompactMode } = useAppShellContext();
  const { filter, filters, groupingMode } = settings;
  const [text, setText, field] = useSearchField();
  const search = useSessionSearch(activeWorkspaceId, useDeferredValue(text ?? ''));
  const { groups, rows, total, folding } = useSessionGroups(settings, search);
  // A string compares by value, so new but equal filter objects do not count as a change of view.
  // Grouping stays out of it and is added for the scroll and place keys.
  const viewKey = JSON.stringify([
    getSessionFilterKey(filter),
    filters,
    useAtomValue(scopedProjectIdAtom),
    search.query,
  ]);
  const list = useSessionInteractions(rows, viewKey, search.query);
  const { selectedIds, isMultiSelectActive } = list.selection;
  const zoneRef = useZoneRef({ zoneId: 'navigator', focusFirst: list.keyboard.focusActiveItem });
  const pending = useAtomValue(pendingPermissionsAtom);
  const { projects } = useSessionPlaces();
  const actions = useSessionActions();
  const batch = useSessionBatch();
  const [renameDialog, rename] = useRenaming();
  // A drop files the chat in the group it lands on, so the groups have to be folders. Compact mode
  // and a query in force switch dragging off.
  const canDrag = groupingMode === 'folder' && !isCompactMode && !search.query;

  // Focus leaves the field before null removes it, or it would be lost along with the input. The
  // active row takes it unless goOnWriting answers true.
  const closeSearch = () => {
    if (!goOnWriting()) list.keyboard.focusActiveItem();
    setText(null);
  };
  // Both halves are needed: right after a letter the deferred text may still lag, with
  // search.query at "pla" and no search running while the field says "plan".
  const isSettled = !search.isSearching && search.query === toQuery(text ?? '');
  const holdEnter = useEnterOnceSettled(field, text, isSettled);
  const handleSearchKey = (event: KeyboardEvent<HTMLElement>) => {
    if (event.key === 'Escape' && !event.nativeEvent.isComposing) closeSearch();
    else if (!holdEnter(event)) list.searchInputProps.onKeyDown(event);
  };
  const handleRowKey = (event: KeyboardEvent) => {
    if (findPlaceKey(CHAT_LIST_KEYS, event) !== 'rename' || isAimedByPointer() || !isOnRow(event)) return;
    event.preventDefault();
    // The row is taken by the keyboard's index, which counts in the same rows the list was given.
    rename(rows[list.keyboard.activeIndex]);
  };
  /** Who clicks on a chat to go on with its draft often begins with a space, which would only open the chat again. */
  const passSpaceToDraft = (event: KeyboardEvent) => {
    if (event.key !== ' ' || !isAimedByPointer() || !isOnRow(event) || isMultiSelectActive) return;
    // This runs in the capture phase, so stopping here keeps the key from the row's own handler
    // and from handleRowKey.
    event.stopPropagation();
    dispatchFocusInputEvent();
  };
  const renderItem = (session: SessionMeta, _index: number, isFirstInGroup: boolean) => (
    <SessionItem
      {...list.getRowProps(session)}
      session={session}
      showSeparator={!isFirstInGroup}
      query={search.query}
      hit={search.hits.get(session.id)}
      hasPendingPrompt={pending.has(session.id)}
      projectColor={projects.find(({ id }) => id === session.projectId)?.colorTheme}
      activatesOnRelease={canDrag}
    />
  );
  // A selected row speaks for the whole selection in its menu, its drop and its drag label. With
  // three chats selected, dragging a fourth moves just that one.
  const standsForAll = ({ id }: SessionMeta) => isMultiSelectActive && selectedIds.has(id);
  const renderMenu = (session: SessionMeta) =>
    standsForAll(session) ? <BatchSessionMenu /> : <SessionMenu session={session} onRename={rename} />;
  const file = (session: SessionMeta, dropId: string) => {
    const folderId = dropId === NO_PLACE ? null : dropId;
    // A single chat dropped where it already is causes no call: without a folder it counts as
    // NO_PLACE, which equals the drop id of that group.
    if (standsForAll(session)) batch.setFolder(folderId);
    else if (dropId !== (session.folderId ?? NO_PLACE)) actions.setFolder(session.id, folderId);
  };
  const nameDragged = (session: SessionMeta) =>
    standsForAll(session) ? t('multiSelect.selected.session', { total: selectedIds.size }) : getSessionTitle(session);
  // The order of props matters: handleSearchKey must follow the spread to replace the list's key
  // handler, which it calls itself for keys it does not take.
  const searchHeader = text !== null && (
    <SessionSearchHeader
      {...list.searchInputProps}
      ref={field}
      searchQuery={text}
      onSearchChange={setText}
      onSearchClose={closeSearch}
      onKeyDown={handleSearchKey}
      isSearching={search.isSearching}
      isUnavailable={search.isUnavailable}
      resultCount={total}
    />
  );
  return (
    <div ref={zoneRef} className="flex min-h-0 flex-1 flex-col">
      <EntityList
        {...folding}
        reusesRows
        items={rows}
        groups={groups}
        getKey={getSessionId}
        renderItem={renderItem}
        renderMenu={renderMenu}
        activeKey={list.listProps.activeKey}
        scrollKey={viewKey + groupingMode}
        placeId={`chats ${viewKey} ${groupingMode}`}
        containerProps={{
          ...list.listProps.containerProps,
          'aria-label': t('sidebar.chats'),
          'data-list-role': 'sessions',
          onKeyDown: handleRowKey,
          onKeyDownCapture: passSpaceToDraft,
        }}
        dragging={canDrag ? { getLabel: nameDragged, onDrop: file } : undefined}
        header={searchHeader || toolbar}
        emptyState={!search.isSearching && <EmptyList {...settings} query={search.query} />}
      />
      {renameDialog}
    </div>
  );
}
