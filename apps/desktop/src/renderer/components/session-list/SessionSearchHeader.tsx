/*
 * Puts the search field above the chats and, once the query is long enough, a status line under it
 * that says loading, unavailable or the number of results.
 */
import { Spinner } from '@velto/ui';
import type { ComponentProps, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { MIN_QUERY_LENGTH } from '../chat/search/use-settled-query.ts';
import { ListSearchField } from '../entities/ListSearchField.tsx';
import { MAX_SEARCH_RESULTS } from './session-ranking.ts';

interface SearchState {
  isSearching?: boolean;
  isUnavailable?: boolean;
  resultCount?: number;
}

/**
 * The input's own onChange and value are left out because here the text travels as a plain string.
 */
interface SessionSearchHeaderProps extends SearchState, Omit<ComponentProps<'input'>, 'onChange' | 'value'> {
  searchQuery: string;
  onSearchChange?: (query: string) => void;
  onSearchClose?: () => void;
  trailing?: ReactNode;
}

/**
 * Loading hides an earlier failure, and a failure hides the count.
 */
function SearchStatus({ isSearching, isUnavailable, resultCount = 0 }: SearchState) {
  const { t } = useTranslation();
  if (isSearching) {
    return (
      <>
        <Spinner className="size-3" />
        {t('common.loading')}
      </>
    );
  }
  if (isUnavailable) return <span className="text-destructive-ink">{t('session.searchUnavailable')}</span>;
  // The limit itself is shown plainly and more than it gets a plus: were it 100, then 100 hits
  // would read 100 and 101 would read 100+.
  return t('session.results', { number: resultCount > MAX_SEARCH_RESULTS ? `${MAX_SEARCH_RESULTS}+` : resultCount });
}

export function SessionSearchHeader(props: SessionSearchHeaderProps) {
  // What is not named here goes on to the field, where it can replace the default label and
  // placeholder but not the value or the handlers set after it.
  const { searchQuery, onSearchChange, onSearchClose, isSearching, isUnavailable, resultCount, ...field } = props;
  const { t } = useTranslation();
  return (
    <>
      <ListSearchField
        aria-label={t('search.searchChats')}
        placeholder={t('search.titlesAndContent')}
        {...field}
        value={searchQuery}
        onChange={onSearchChange}
        closeLabel={t('session.closeSearch')}
        onClose={onSearchClose}
      />
      {searchQuery.length >= MIN_QUERY_LENGTH && (
        <p role="status" className="text-faint flex items-center gap-1.5 px-4.5 pt-2 text-sm">
          <SearchStatus {...{ isSearching, isUnavailable, resultCount }} />
        </p>
      )}
    </>
  );
}
