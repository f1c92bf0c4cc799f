/*
 * Lists chats by day, or as one flat run of hits while a search is on. The sessions pass through
 * useSessionSearch, then through usePaging, which cuts them to the pages drawn so far; grouping,
 * keyboard movement and commands work on that cut. Keys are handled once on the container, which
 * finds the chat through the focused row's data attribute. Renaming opens one dialog that the rows
 * share.
 */
import { useAtomValue } from 'jotai';
import { Spinner } from '@velto/ui';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../../shared/routes.ts';
import { focusedSessionIdAtom } from '../../../atoms/panel-stack.ts';
import { pendingPermissionsAtom } from '../../../atoms/session-requests.ts';
import type { SessionMeta } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigation } from '../../../context/NavigationContext.tsx';
import { useRovingTabIndex } from '../../../hooks/use-roving-tab-index.ts';
import { formatDay } from '../../../lib/dates.ts';
import { rendererPerf } from '../../../lib/diagnostics/perf.ts';
import { dispatchFocusInputEvent } from '../../../lib/focus-input.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { RenameDialog } from '../../ui/rename-dialog.tsx';
import { groupSessionsByDay } from './session-groups.ts';
import { SessionItem } from './SessionItem.tsx';
import { useSessionSearch } from './use-session-search.ts';

const PAGE_SIZE = 50;

/** Rows come in pages: most users look at the newest ones, and a group of them is cheap to draw. */
function usePaging(total: number, resetKey: string) {
  const [count, setCount] = useState(PAGE_SIZE);
  const sentinel = useRef<HTMLDivElement>(null);
  const [knownKey, setKnownKey] = useState(resetKey);
  // Setting state while rendering makes React start this render over before it draws the children.
  // A list grown to 150 rows is back at 50 for a new query, without first showing 150 hits.
  if (knownKey !== resetKey) {
    setKnownKey(resetKey);
    setCount(PAGE_SIZE);
  }
  // Runs again after each page. A new observer reports the sentinel's state at once, so a tall
  // window in which it is still visible gets the next page without scrolling. With 120 chats the
  // count goes 50, 100, 150 and then stops.
  useEffect(() => {
    const element = sentinel.current;
    if (!element || count >= total) return undefined;
    const observer = new IntersectionObserver(
      ([entry]) => entry?.isIntersecting && setCount((shown) => shown + PAGE_SIZE),
      { rootMargin: '200px' },
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [count, total]);
  return { count, sentinel };
}

const hasModifier = ({ ctrlKey, metaKey, altKey, shiftKey }: React.KeyboardEvent): boolean =>
  ctrlKey || metaKey || altKey || shiftKey;

interface SessionListProps {
  sessions: SessionMeta[];
  searchText: string;
  emptyText: string;
}

export function SessionList({ sessions, searchText, emptyText }: SessionListProps) {
  const { t, i18n } = useTranslation();
  const { activeWorkspaceId, onRenameSession, onDeleteSession } = useAppShellContext();
  const { navigate, navigateToSession } = useNavigation();
  const selectedId = useAtomValue(focusedSessionIdAtom);
  const pending = useAtomValue(pendingPermissionsAtom);
  const { query, results, hits, isBusy } = useSessionSearch(sessions, activeWorkspaceId, searchText);
  const { count, sentinel } = usePaging(results.length, query);
  // The same array is kept while results and count are unchanged, which keeps the memos below from
  // running again.
  const shown = useMemo(() => results.slice(0, count), [results, count]);
  // Hits stay in the order of the search, so no groups are made for them.
  const groups = useMemo(() => (query ? [] : groupSessionsByDay(shown)), [shown, query]);
  const [renamed, setRenamed] = useState<SessionMeta | null>(null);
  const [name, setName] = useState('');
  const roving = useRovingTabIndex({ items: shown, getId: ({ id }) => id, wrap: false });
  // A row needs its place in the whole drawn list, not within its day, or arrow keys would go
  // wrong from the second group on.
  const positions = useMemo(() => new Map(shown.map(({ id }, index) => [id, index])), [shown]);
  // Undefined when the selected chat is filtered out or lies on a page that is not drawn yet.
  const selectedIndex = positions.get(selectedId ?? '');
  useEffect(() => {
    // While focus is on a row, the user may be moving through the list by keyboard, and following
    // the selection would pull the active row back.
    if (selectedIndex !== undefined && !document.activeElement?.matches('[data-session-id]'))
      roving.setActiveIndex(selectedIndex);
  }, [roving, selectedIndex]);

  // Read at the time of the click, so select need not change with the navigation functions and the
  // memoised rows are spared a redraw.
  const latest = useLatest({ navigate, navigateToSession });
  const select = useCallback(
    (sessionId: string, inNewPanel: boolean) => {
      // The timing covers a switch within the panel; a new panel is not measured.
      if (!inNewPanel) rendererPerf.startSessionSwitch(sessionId);
      if (inNewPanel) latest().navigate(routes.view.allSessions(sessionId), { newPanel: true });
      else latest().navigateToSession(sessionId);
    },
    [latest],
  );
  const startRenaming = useCallback((session: SessionMeta) => {
    // The field starts with the stored name, and empty for a chat that has none, even if its row
    // shows a derived title.
    setName(session.name ?? '');
    setRenamed(session);
  }, []);
  const handleKey = (event: React.KeyboardEvent<HTMLElement>) => {
    const sessionId = (document.activeElement as HTMLElement | null)?.dataset.sessionId;
    // Key presses in the rename dialog bubble up to this handler too. Focus is then on an element
    // without a session id, so typing "r" there does nothing here.
    const session = sessionId && !hasModifier(event) && shown.find(({ id }) => id === sessionId);
    if (!session) return;
    const commands: Record<string, () => void> = {
      Enter: () => {
        navigateToSession(session.id);
        dispatchFocusInputEvent({ sessionId: session.id });
      },
      Delete: () => void onDeleteSession(session.id),
      r: () => startRenaming(session),
    };
    const command = commands[event.key];
    if (!command) return;
    // Without this, Enter would also click the focused row button and select the chat a second
    // time. Keys without a command have returned above and keep their default.
    event.preventDefault();
    command();
  };
  // Used for hits and for day groups alike. A chat without a hit gets no snippet and shows its
  // usual preview.
  const row = (session: SessionMeta) => (
    <SessionItem
      key={session.id}
      session={session}
      isSelected={session.id === selectedId}
      {...roving.getItemProps(session, positions.get(session.id) ?? 0)}
      hasPendingPrompt={pending.has(session.id)}
      query={query}
      snippet={hits.get(session.id)?.snippet}
      onSelect={select}
      onRename={startRenaming}
    />
  );

  return (
    <div
      role="listbox"
      aria-label={t('sidebar.chats')}
      data-focus-zone="navigator"
      data-list-role="sessions"
      className="min-h-0 flex-1 overflow-y-auto pt-1 pb-3"
      onKeyDown={handleKey}
    >
      {query
        ? shown.map(row)
        : groups.map(({ key, time, sessions: members }) => (
            <div key={key} role="group" aria-label={formatDay(time, i18n.language)}>
              <h3 className="text-faint px-4.5 pt-3 pb-1.5 text-xs font-medium select-none">
                {formatDay(time, i18n.language)}
              </h3>
              {members.map(row)}
            </div>
          ))}
      {shown.length === 0 && (
        <p className="text-faint px-8 pt-16 text-center text-balance">
          {isBusy ? <Spinner className="mx-auto" /> : query ? t('search.noResults', { query }) : emptyText}
        </p>
      )}
      <div ref={sentinel} className="h-px" />
      <RenameDialog
        open={renamed !== null}
        onOpenChange={(open) => !open && setRenamed(null)}
        title={t('session.renameSession')}
        placeholder={t('session.enterSessionName')}
        value={name}
        onValueChange={setName}
        onSubmit={() => {
          if (renamed) onRenameSession(renamed.id, name.trim());
          // The dialog's open state follows from renamed, so this closes it.
          setRenamed(null);
        }}
      />
    </div>
  );
}
