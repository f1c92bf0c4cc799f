/*
 * Filters a list of sessions by a typed text, joining title matches made while rendering with
 * content hits fetched by a delayed effect. Title matches come first.
 */
import { useEffect, useState } from 'react';
import type { SessionMeta } from '../atoms/sessions.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { getSessionTitle } from '../lib/session-title.ts';

const MIN_QUERY_LENGTH = 2;
const SEARCH_DELAY_MS = 180;

interface ContentHit {
  matchCount: number;
  snippet?: string;
}

/** Titles match at once; what was said is searched on the server after a pause in typing. */
export function useSessionSearch(sessions: SessionMeta[], workspaceId: string, text: string) {
  const query = text.trim();
  const isSearching = query.length >= MIN_QUERY_LENGTH;
  const [hits, setHits] = useState<ReadonlyMap<string, ContentHit>>(new Map());
  const [isBusy, setBusy] = useState(false);
  useEffect(() => {
    // Hits of the previous query go at once, and the busy state begins with the typing, not with
    // the request.
    setHits(new Map());
    setBusy(isSearching);
    if (!isSearching) return undefined;
    // Clearing the timer stops a search that has not begun; this flag drops the answer of one
    // already under way, which could otherwise overwrite newer hits.
    let isCurrent = true;
    const timer = setTimeout(async () => {
      // A failed search counts as one without hits, so the title matches stay and the busy state
      // still ends.
      const results = await desktopApi()
        .searchSessionContent(workspaceId, query)
        .catch(() => []);
      if (!isCurrent) return;
      const found = results.map(
        ({ sessionId, matchCount, matches }) => [sessionId, { matchCount, snippet: matches[0]?.snippet }] as const,
      );
      setHits(new Map(found));
      setBusy(false);
    }, SEARCH_DELAY_MS);
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, query, isSearching]);
  if (!isSearching) return { query: '', results: sessions, hits, isBusy: false };
  const inTitle = (session: SessionMeta) => getSessionTitle(session, '').toLowerCase().includes(query.toLowerCase());
  // The second filter leaves out title matches, so a session that matches both ways is listed
  // once.
  const results = [
    ...sessions.filter(inTitle),
    ...sessions.filter((session) => hits.has(session.id) && !inTitle(session)),
  ];
  return { query, results, hits, isBusy };
}
