import { useEffect, useState } from 'react';
import type { SessionMeta } from '../../../atoms/sessions.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';

const MIN_QUERY_LENGTH = 2;
const SEARCH_DELAY_MS = 180;

export interface ContentHit {
  matchCount: number;
  snippet?: string;
}
type Hits = ReadonlyMap<string, ContentHit>;

const NO_HITS: Hits = new Map();

async function searchContent(workspaceId: string, query: string): Promise<Hits> {
  const results = await desktopApi()
    .searchSessionContent(workspaceId, query)
    .catch(() => []);
  return new Map(
    results.map(({ sessionId, matchCount, matches }) => [sessionId, { matchCount, snippet: matches[0]?.snippet }]),
  );
}

/** Titles match at once; what was said is searched on the server after a pause in typing. */
export function useSessionSearch(sessions: SessionMeta[], workspaceId: string, text: string) {
  const query = text.trim();
  const isSearching = query.length >= MIN_QUERY_LENGTH;
  const [found, setFound] = useState<{ query: string; hits: Hits }>();
  useEffect(() => {
    if (!isSearching) return undefined;
    let isCurrent = true;
    const timer = setTimeout(async () => {
      const hits = await searchContent(workspaceId, query);
      if (isCurrent) setFound({ query, hits });
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, query, isSearching]);

  if (!isSearching) return { query: '', results: sessions, hits: NO_HITS, isBusy: false };
  const isBusy = found?.query !== query;
  // What a shorter query found stays until the longer one has its answer, or the list would flicker at every key.
  const hits = found && query.startsWith(found.query) ? found.hits : NO_HITS;
  const inTitle = (session: SessionMeta) => getSessionTitle(session, '').toLowerCase().includes(query.toLowerCase());
  const results = [
    ...sessions.filter(inTitle),
    ...sessions.filter((session) => hits.has(session.id) && !inTitle(session)),
  ];
  return { query, results, hits, isBusy };
}
