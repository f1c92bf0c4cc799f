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

const NOT_ASCII = /[^ -~]/;

function holdsInOrder(text: string, letters: string): boolean {
  let from = 0;
  for (const letter of letters) if ((from = text.indexOf(letter, from) + 1) === 0) return false;
  return true;
}

/** Preparing a title for scoring is slow, and most can't match. Accents are left to the scoring, which ignores them. */
function mayMatch(title: string, query: string): boolean {
  if (NOT_ASCII.test(title) || NOT_ASCII.test(query)) return true;
  const text = title.toLowerCase();
  return query
    .toLowerCase()
    .split(' ')
    .every((word) => holdsInOrder(text, word));
}

function scoreTitle(session: SessionMeta, query: string): number {
  const title = getSessionTitle(session, '');
  const score = mayMatch(title, query) ? (fuzzysort.single(query, title)?.score ?? 0) : 0;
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
