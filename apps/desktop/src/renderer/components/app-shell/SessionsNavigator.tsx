/*
 * Shows the chats that match a filter, below a header that holds either the title or a search
 * field. The filter narrows the list here, while the search text is only handed on to SessionList.
 * One state value, searchText, decides which header stands: null means that search is closed, and
 * an empty string means that it is open with nothing typed yet.
 */
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Search, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { useAction, useHotkeyLabel } from '../../actions/registry.tsx';
import { sessionIdsAtom, sessionMetaMapAtom } from '../../atoms/sessions.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { matchesSessionFilter } from '../../lib/session-filter.ts';
import { SessionList } from './SessionList.tsx';
import { useStatusLabel } from './SessionMenu.tsx';

/**
 * Kinds without an entry, such as a single status, fall back to the general text for an empty
 * filter.
 */
const EMPTY_TEXTS: Partial<Record<SessionFilter['kind'], string>> = {
  flagged: 'sessionList.emptyFlagged',
  archived: 'sessionList.emptyArchived',
  allSessions: 'sessionList.empty',
};

/**
 * Names the list after its filter. A status that is no longer among the workspace's statuses gets
 * the title of all chats, as does any other kind not handled above it.
 */
function useFilterTitle(filter: SessionFilter): string {
  const { t } = useTranslation();
  const { sessionStatuses } = useAppShellContext();
  const labelOf = useStatusLabel();
  if (filter.kind === 'flagged') return t('sidebar.flagged');
  if (filter.kind === 'archived') return t('sidebar.archived');
  const status = filter.kind === 'state' && sessionStatuses.find(({ id }) => id === filter.stateId);
  return status ? labelOf(status) : t('sidebar.allSessions');
}

function SearchField({
  value,
  onChange,
  onClose,
}: {
  value: string;
  onChange: (text: string) => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  // The field is mounted anew each time search opens, so an effect that runs once is enough to
  // focus it.
  useEffect(() => field.current?.focus(), []);
  return (
    <div className="flex min-w-0 flex-1 items-center gap-2">
      <Search className="text-faint size-4 shrink-0" />
      <input
        ref={field}
        type="search"
        value={value}
        aria-label={t('search.searchChats')}
        placeholder={t('search.searchChats')}
        className="placeholder:text-ghost h-8 min-w-0 flex-1 outline-none [&::-webkit-search-cancel-button]:hidden"
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => event.key === 'Escape' && onClose()}
      />
      <IconButton label={t('common.close')} onClick={onClose}>
        <X />
      </IconButton>
    </div>
  );
}

export function SessionsNavigator({ filter }: { filter: SessionFilter }) {
  const { t } = useTranslation();
  const metas = useAtomValue(sessionMetaMapAtom);
  const ids = useAtomValue(sessionIdsAtom);
  // Null and the empty string differ here, so test for null and not for a falsy value: otherwise
  // clearing the field would close it.
  const [searchText, setSearchText] = useState<string | null>(null);
  const title = useFilterTitle(filter);
  const hotkey = useHotkeyLabel('app.search') ?? undefined;
  // Pressing the hotkey while search is open keeps the text already typed.
  useAction('app.search', () => setSearchText((text) => text ?? ''));
  // Keeps the order of the ids. An id that has no entry in the map yet yields an empty array,
  // which flatMap drops, so the filter never sees undefined.
  const sessions = useMemo(
    () => ids.flatMap((id) => metas.get(id) ?? []).filter((session) => matchesSessionFilter(session, filter)),
    [ids, metas, filter],
  );
  return (
    <section aria-label={title} className="flex h-full flex-col">
      <header className="border-line flex h-[42px] shrink-0 items-center justify-between gap-2 border-b pr-2 pl-4.5">
        {searchText === null ? (
          <>
            <h2 className="truncate font-semibold">{title}</h2>
            <IconButton label={t('search.searchChats')} hotkey={hotkey} side="bottom" onClick={() => setSearchText('')}>
              <Search />
            </IconButton>
          </>
        ) : (
          <SearchField value={searchText} onChange={setSearchText} onClose={() => setSearchText(null)} />
        )}
      </header>
      <SessionList
        sessions={sessions}
        searchText={searchText ?? ''}
        emptyText={t(EMPTY_TEXTS[filter.kind] ?? 'sessionList.emptyFilter')}
      />
    </section>
  );
}
