/*
 * Runs the search within an open chat: it finds matches in the data of all turns, paints those in
 * the drawn turns and scrolls to the current one. Matches come from the Markdown, while ranges
 * come from the text on the page, so a match is carried over by its turn and its number within
 * that turn. Painting follows every change of the matches, but scrolling follows only the reader's
 * steps, a new query and the like.
 */
import type { Turn } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { useAction } from '../../../actions/registry.tsx';
import { activeChatMatchAtom } from '../../../atoms/sessions/session-list.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { keepPainted } from '../marks/paint.ts';
import { VisibleText } from '../marks/visible-text.ts';
import { findTurnElement } from '../turn-key.ts';
import type { TurnWindow } from '../use-turn-window.ts';
import { findMatches, findOccurrences, type SearchMatch } from './matches.ts';

const MAX_HIGHLIGHT_RANGES = 2000;

/**
 * Searches the marked part of a turn if it has one, and otherwise the whole turn.
 */
const visibleTextOf = (turn: Element) => new VisibleText(turn.querySelector('[data-search-root]') ?? turn);

/** From the newest turn up, until there are as many as a browser paints at once. */
function rangesIn(turns: Element[], query: string): Range[] {
  const ranges: Range[] = [];
  for (const turn of turns.toReversed()) {
    const visible = visibleTextOf(turn);
    // Takes no more than the room left: with 1990 ranges collected, ten from this turn.
    const passages = findOccurrences(visible.text, query).slice(0, MAX_HIGHLIGHT_RANGES - ranges.length);
    ranges.push(...passages.flatMap((passage) => visible.rangeOf(passage) ?? []));
    if (ranges.length >= MAX_HIGHLIGHT_RANGES) break;
  }
  return ranges;
}

function rangeOfMatch(turn: Element | undefined, query: string, match: SearchMatch): Range | undefined {
  // The page can show fewer occurrences than the Markdown has. The slice then ends early, and the
  // last one stands in: number 5 of 3 drawn gives the third. With none drawn, there is no range.
  const visible = turn && visibleTextOf(turn);
  const passage =
    visible &&
    findOccurrences(visible.text, query)
      .slice(0, match.matchIndexInTurn + 1)
      .at(-1);
  return passage && visible.rangeOf(passage);
}

/** Tells the chat's row in the list how many matches there are to step through. */
export function useReportedMatches(sessionId: string, count: number): void {
  const report = useSetAtom(activeChatMatchAtom);
  useEffect(() => {
    if (count === 0) return undefined;
    const info = { sessionId, count };
    report(info);
    // Clears the report only if it is still this one, so that a later report from another chat
    // survives this cleanup.
    return () => report((latest) => (latest === info ? null : latest));
  }, [sessionId, count, report]);
}

/** Marks what the session list searches for, and steps from match to match. An empty query is no search. */
export function useChatSearch(turns: Turn[], query: string, view: TurnWindow) {
  const { content, reveal } = view;
  const matches = useMemo(() => findMatches(turns, query), [turns, query]);
  const matchingTurns = useMemo(() => new Set(matches.map(({ turnId }) => turnId)), [matches]);
  const count = matches.length;
  // The newest match comes first: it is the nearest, and the oldest would have the whole chat drawn.
  const [position, setPosition] = useState({ query, fromEnd: 0 });
  // Set while rendering, so React renders again at once and no effect sees the old position with
  // the new query.
  if (position.query !== query) setPosition({ query, fromEnd: 0 });
  // Counted from the end, so fromEnd 0 of 5 matches is index 4. The lower bound holds when matches
  // vanish while the reader is far up.
  const index = Math.max(0, count - 1 - position.fromEnd);
  const current = matches[index];
  // Wraps at both ends: next from the newest of 5 gives (0 - 1 + 5) % 5 = 4 from the end, the
  // oldest. It sets a new object even when a sole match stays current, so the chat scrolls back to
  // it.
  const step = (by: number) => count > 0 && setPosition({ query, fromEnd: (position.fromEnd - by + count) % count });
  const [goToNextMatch, goToPrevMatch] = [() => void step(1), () => void step(-1)];
  useAction('chat.nextSearchMatch', goToNextMatch, { enabled: () => count > 0 });
  useAction('chat.prevSearchMatch', goToPrevMatch, { enabled: () => count > 0 });

  useEffect(() => {
    if (!content || !current) return undefined;
    return keepPainted(content, () => {
      const drawn = [...content.querySelectorAll<HTMLElement>('[data-turn-key]')];
      const found = drawn.filter(({ dataset }) => matchingTurns.has(dataset.turnKey!));
      const active = rangeOfMatch(findTurnElement(content, current.turnId), query, current);
      return {
        'search-passive': rangesIn(found, query),
        'search-active': active && [active],
      };
    });
  }, [content, query, matchingTurns, current]);

  // Read through a getter and left out of the dependencies, because a new array of matches, as
  // when a turn changes, must not pull the reader away from where they are.
  const currentNow = useLatest(current);
  const hasMatch = count > 0;
  useEffect(() => {
    const match = currentNow();
    if (match && content) reveal(match.turnId, (turn) => rangeOfMatch(turn, query, match));
  }, [position, hasMatch, content, query, currentNow, reveal]);

  return { count, index, currentTurn: current?.turnId, matchingTurns, goToNextMatch, goToPrevMatch };
}
