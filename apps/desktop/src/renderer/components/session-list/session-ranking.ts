import fuzzysort from 'fuzzysort';
import type { SessionMeta } from '../../atoms/sessions/session-meta.ts';
import { getSessionTitle } from '../../lib/sessions/session-title.ts';

export const MAX_SEARCH_RESULTS = 100;
/** Below this the query's letters merely occur somewhere in the title, in the right order. */
const WEAKEST_TITLE_SCORE = 0.3;

export interface ContentSearchResult {
  matchCount: number;
  snippet?: string;
}
export type ContentHits = ReadonlyMap<string, ContentSearchResult>;

const NOT_ASCII = /[^ -~]/;

/** Finds the letters of a word in their order, whatever stands between them. */
function patternOf(word: string): string {
  const letters = word.match(/[a-z\d]/gi) ?? [];
  return letters.map((letter) => `[^${letter}]*${letter}`).join('');
}

/** Above every fuzzy score. Titles that hold the query alike score alike, so that the newest of them comes first. */
function scoreLiteral(title: string, query: string): number {
  const place = title.toLowerCase().indexOf(query);
  if (place < 0) return 0;
  if (title.length === query.length) return 4;
  return place === 0 || title[place - 1] === ' ' ? 3 : 2;
}

/** Fuzzy scoring is slow, and most titles can't match. Accents are left to it, since it ignores them. */
function createTitleScorer(text: string): (title: string) => number {
  const query = text.toLowerCase();
  const words = NOT_ASCII.test(query) ? [] : query.split(' ');
  const mayMatch = new RegExp(`^${words.map((word) => `(?=${patternOf(word)})`).join('')}`, 'i');
  return (title) => {
    if (!mayMatch.test(title) && !NOT_ASCII.test(title)) return 0;
    const score = scoreLiteral(title, query) || (fuzzysort.single(query, title)?.score ?? 0);
    return score < WEAKEST_TITLE_SCORE ? 0 : score;
  };
}

/** Title matches first, then by matches in the content; what lies in the current view is never cut for the rest. */
export function rankSessions(
  sessions: readonly SessionMeta[],
  query: string,
  hits: ContentHits,
  isInView: (session: SessionMeta) => boolean,
) {
  const scoreOf = createTitleScorer(query);
  const found: { session: SessionMeta; score: number; count: number }[] = [];
  for (const session of sessions) {
    const score = scoreOf(getSessionTitle(session, ''));
    const hit = hits.get(session.id);
    if (score > 0 || hit) found.push({ session, score, count: hit?.matchCount ?? 0 });
  }
  const ranked = found.toSorted((a, b) => b.score - a.score || b.count - a.count).map(({ session }) => session);
  const matching = ranked.filter(isInView).slice(0, MAX_SEARCH_RESULTS);
  const others = ranked.filter((session) => !isInView(session)).slice(0, MAX_SEARCH_RESULTS - matching.length);
  return { matching, others, total: ranked.length };
}
