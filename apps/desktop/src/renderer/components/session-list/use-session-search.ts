/*
 * Searches the contents of chats for the typed text and reports hits by session id. A settled
 * query starts a request, its answer is stored along with the query it belongs to, and the
 * returned flags come from comparing that query with the current one.
 */
import { useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { searchLog } from '../../lib/diagnostics/logger.ts';
import { SEARCH_DELAY_MS, toQuery } from '../chat/search/use-settled-query.ts';
import type { ContentHits } from './session-ranking.ts';

const MISSING_TOOL = /SearchUnavailableError|ripgrep/;
const NO_HITS: ContentHits = new Map();

/**
 * A failure is returned as an answer, not thrown, so the caller can store it and the search counts
 * as finished.
 */
async function searchContent(workspaceId: string, query: string, searchId: string) {
  const start = performance.now();
  searchLog.info('ipc:call', { searchId });
  try {
    const results = await desktopApi().searchSessionContent(workspaceId, query, searchId);
    const durationMs = Math.round(performance.now() - start);
    searchLog.info('ipc:received', { searchId, durationMs, resultCount: results.length });
    const hits = new Map(
      results.map(({ sessionId, matchCount, matches }) => [sessionId, { matchCount, snippet: matches[0]?.snippet }]),
    );
    return { query, searchId, hits, hasFailed: false };
  } catch (error) {
    if (MISSING_TOOL.test(String(error))) searchLog.warn('[useSessionSearch] Search unavailable:', error);
    else searchLog.error('[useSessionSearch] Content search error:', error);
    return { query, searchId, hits: NO_HITS, hasFailed: true };
  }
}

/** What was said is searched on the server after a pause in typing. `query` is empty while the text is too short. */
export function useSessionSearch(workspaceId: string, text: string) {
  const query = toQuery(text);
  const [found, setFound] = useState<Awaited<ReturnType<typeof searchContent>>>();
  useEffect(() => {
    if (!query) return undefined;
    const searchId = Date.now().toString(36);
    searchLog.info('query:change', { searchId, query });
    // Clearing the timer cannot recall a request that has already left; this flag keeps its late
    // answer from replacing a newer one.
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const answer = await searchContent(workspaceId, query, searchId);
      if (isCurrent) setFound(answer);
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, query]);
  useEffect(() => {
    if (!found || found.hasFailed) return undefined;
    const record = { searchId: found.searchId, sessionsDisplayed: found.hits.size };
    const frame = requestAnimationFrame(() => searchLog.info('render:complete', record));
    return () => cancelAnimationFrame(frame);
  }, [found]);
  // With an answer for "inv" and the query now "invoice", the old hits stay and `isSearching` is
  // true. Changing to "inbox" drops them at once. An empty query gives no hits, though `found` is
  // still held.
  return {
    query,
    // What a shorter query found stays until the longer one has its answer, or the list would flicker at every key.
    hits: found && query.startsWith(found.query) ? found.hits : NO_HITS,
    isSearching: query !== '' && found?.query !== query,
    isUnavailable: found?.query === query && found.hasFailed,
  };
}
