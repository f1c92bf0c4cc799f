/*
 * Shows the sessions of one filter under a header that is either the view's title or a search
 * field. A single state, searchText, decides which: null means the search is closed, and a string,
 * even an empty one, means it is open. Sessions are picked from two atoms, the ordered ids and the
 * map of their data, narrowed by the filter and handed to the list along with the search text.
 * Closing the search drops the text and brings the title back.
 */
import { DropdownMenuRadioGroup, IconButton, StyledDropdownMenuRadioItem } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Search, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionFilter } from '../../../../shared/navigation-state.ts';
import { useAction, useHotkeyLabel } from '../../../actions/registry.tsx';
import { sessionIdsAtom, sessionMetaMapAtom } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { focusSessionList } from '../../../lib/focus-zones.ts';
import { matchesSessionFilter } from '../../../lib/sessions/session-filter.ts';
import { TitleMenu } from '../panels/TitleMenu.tsx';
import { SessionList } from './SessionList.tsx';
import { useSessionViews, type SessionView } from './use-session-views.tsx';

/**
 * Holds only the filters with a text of their own; for another kind the lookup gives undefined and
 * the general sessionList.emptyFilter is used.
 */
const EMPTY_TEXTS: Partial<Record<SessionFilter['kind'], string>> = {
  flagged: 'sessionList.emptyFlagged',
  archived: 'sessionList.emptyArchived',
  allSessions: 'sessionList.empty',
};

/** In a narrow window, which has no sidebar, the title leads to the other views. */
function ViewTitle({ title, views }: { title: string; views: SessionView[] }) {
  const { isCompactMode } = useAppShellContext();
  const heading = <h2 className="truncate font-semibold">{title}</h2>;
  if (!isCompactMode) return heading;
  return (
    <TitleMenu title={heading}>
      <DropdownMenuRadioGroup
        value={views.find(({ isActive }) => isActive)?.key}
        onValueChange={(chosen) => views.find(({ key }) => key === chosen)?.open()}
      >
        {views.map(({ key, icon, title: name }) => (
          <StyledDropdownMenuRadioItem key={key} value={key} icon={icon}>
            {name}
          </StyledDropdownMenuRadioItem>
        ))}
      </DropdownMenuRadioGroup>
    </TitleMenu>
  );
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
  // The field is mounted when the search opens, so the empty dependency list puts the cursor in it
  // once per opening.
  useEffect(() => field.current?.focus(), []);
  const handleKey = (event: React.KeyboardEvent) => {
    // While an input method is composing, Enter and the arrows belong to its suggestions and must
    // not leave the field.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      // Focus moves first, while the field still exists. onClose removes it, and focus left in a
      // removed element would be lost to the page body.
      focusSessionList();
      onClose();
    } else if (event.key === 'ArrowDown' || event.key === 'Enter') {
      // Otherwise the browser would go on with the key after the focus has moved, and Enter could
      // press the focused row a second time.
      event.preventDefault();
      focusSessionList();
      // Depends on the line above having moved the focus already: the click goes to whatever
      // element holds it now.
      if (event.key === 'Enter') (document.activeElement as HTMLElement).click();
    }
  };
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
        onKeyDown={handleKey}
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
  const [searchText, setSearchText] = useState<string | null>(null);
  const { general, byStatus } = useSessionViews();
  const views = [...general, ...byStatus];
  const title = views.find(({ isActive }) => isActive)?.title ?? t('sidebar.allSessions');
  const hotkey = useHotkeyLabel('app.search') ?? undefined;
  // The shortcut keeps the text of a search that is already open; only a closed one, null, becomes
  // an empty string.
  useAction('app.search', () => setSearchText((text) => text ?? ''));
  // An id without data yields an empty array, which flatMap drops: ids a, b, c with data for a and
  // c leave a and c, in that order.
  const sessions = useMemo(
    () => ids.flatMap((id) => metas.get(id) ?? []).filter((session) => matchesSessionFilter(session, filter)),
    [ids, metas, filter],
  );
  return (
    <section aria-label={title} className="flex h-full flex-col">
      <header className="border-line flex h-[42px] shrink-0 items-center justify-between gap-2 border-b pr-2 pl-4.5">
        {searchText === null ? (
          <>
            <ViewTitle title={title} views={views} />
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
