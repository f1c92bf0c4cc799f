import type { FileSearchResult } from '@velto/shared/protocol/host';
import { toSearched } from '@velto/shared/utils/searched-text';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';

const SEARCH_DELAY_MS = 150;
/** An answer of this length may have been cut off, so a longer query can find more. */
const SERVER_LIMIT = 50;

interface Answer {
  query: string;
  hits: FileSearchResult[];
}

export const filterCacheResults = (hits: FileSearchResult[], query: string): FileSearchResult[] =>
  hits.filter(({ relativePath }) => toSearched(relativePath).includes(toSearched(query)));

const covers = (answer: Answer | undefined, query: string): boolean =>
  answer !== undefined &&
  (answer.query === query || (query.startsWith(answer.query) && answer.hits.length < SERVER_LIMIT));

/** Files for a query that grows key by key: the server is asked only where its last answer can't tell. */
export function useFileSearch(basePath: string | undefined, query: string) {
  const [answer, setAnswer] = useState<Answer>();
  const isWanted = Boolean(basePath && query);
  if (!isWanted && answer) setAnswer(undefined);
  const isSearching = isWanted && !covers(answer, query);
  useEffect(() => {
    if (!isSearching || !basePath) return undefined;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const hits = await desktopApi()
        .searchFiles(basePath, query)
        .catch((error: unknown) => void console.warn('[mention] The file search failed:', error));
      if (isCurrent) setAnswer({ query, hits: hits ?? [] });
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [isSearching, basePath, query]);
  return { files: filterCacheResults(answer?.hits ?? [], query), isSearching };
}
