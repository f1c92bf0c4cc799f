import fuzzysort from 'fuzzysort';
import type { SessionMeta } from '../../../atoms/session-meta.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';

export const MAX_SEARCH_RESULTS = 100;
/** Below this the query's letters merely occur somewhere in the title, in the right order. */
const WEAKEST_TITLE_SCORE = 0.3;

export interface ContentSearchResult {
  matchCount: number;
  snippet?: string;
}
export type ContentHits = ReadonlyMap<string, ContentSearchResult>;

function scoreTitle(session: SessionMeta, query: string): number {
  const score = fuzzysort.single(query, getSessionTitle(session, ''))?.score ?? 0;
  return score < WEAKEST_TITLE_SCORE ? 0 : score;
}

/** Title matches first, then by matches in the content; what lies in the current view is never cut for the rest. */
export function rankSessions(
  sessions: readonly SessionMeta[],
  query: string,
  hits: ContentHits,
  isInView: (session: SessionMeta) => boolean,
) {
  const ranked = sessions
    .map((session) => ({ session, score: scoreTitle(session, query), count: hits.get(session.id)?.matchCount ?? 0 }))
    .filter(({ session, score }) => score > 0 || hits.has(session.id))
    .toSorted((a, b) => b.score - a.score || b.count - a.count)
    .map(({ session }) => session);
  const matching = ranked.filter(isInView).slice(0, MAX_SEARCH_RESULTS);
  const others = ranked.filter((session) => !isInView(session)).slice(0, MAX_SEARCH_RESULTS - matching.length);
  return { matching, others, total: ranked.length };
}
