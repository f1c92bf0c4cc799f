import { useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { ContentHits } from './session-ranking.ts';

export const MIN_QUERY_LENGTH = 2;
const SEARCH_DELAY_MS = 100;
const NO_HITS: ContentHits = new Map();

async function searchContent(workspaceId: string, query: string) {
  try {
    const results = await desktopApi().searchSessionContent(workspaceId, query, Date.now().toString(36));
    const hits = new Map(
      results.map(({ sessionId, matchCount, matches }) => [sessionId, { matchCount, snippet: matches[0]?.snippet }]),
    );
    return { query, hits, hasFailed: false };
  } catch (error) {
    console.warn('Searching the chats failed:', error);
    return { query, hits: NO_HITS, hasFailed: true };
  }
}

/** What was said is searched on the server after a pause in typing. `query` is empty while the text is too short. */
export function useSessionSearch(workspaceId: string, text: string) {
  const query = text.length >= MIN_QUERY_LENGTH ? text.trim() : '';
  const [found, setFound] = useState<Awaited<ReturnType<typeof searchContent>>>();
  useEffect(() => {
    if (!query) return undefined;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const answer = await searchContent(workspaceId, query);
      if (isCurrent) setFound(answer);
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, query]);
  return {
    query,
    // What a shorter query found stays until the longer one has its answer, or the list would flicker at every key.
    hits: found && query.startsWith(found.query) ? found.hits : NO_HITS,
    isSearching: query !== '' && found?.query !== query,
    isUnavailable: found?.query === query && found.hasFailed,
  };
}
