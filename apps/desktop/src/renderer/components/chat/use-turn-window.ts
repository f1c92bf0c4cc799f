import type { Turn } from '@velto/ui';
import { startTransition, useCallback, useEffect, useLayoutEffect, useState } from 'react';
import { createReadingPlaces } from '../../lib/navigation/reading-places.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { findTurnElement, getTurnKey } from './turn-key.ts';
import { useStickToEnd } from './use-stick-to-end.ts';

/** By a turn and not in pixels: other turns are drawn when the reader returns, and the chat may have grown. */
interface TurnPlace {
  key: string;
  /** From the top of the view to the turn's. */
  offset: number;
}

const END_DISTANCE = 20;
const places = createReadingPlaces<TurnPlace>();

/** None for a reader at the end, who returns to the end. */
function findPlace(viewport: Element): TurnPlace | undefined {
  if (viewport.scrollHeight - viewport.scrollTop - viewport.clientHeight < END_DISTANCE) return undefined;
  const { top } = viewport.getBoundingClientRect();
  const turns = [...viewport.querySelectorAll<HTMLElement>('[data-turn-key]')];
  const first = turns.find((turn) => turn.getBoundingClientRect().bottom > top);
  return first && { key: first.dataset['turnKey']!, offset: first.getBoundingClientRect().top - top };
}

/** Back and Forward find a chat where it was left. */
function useTurnPlace(sessionId: string, content: Element | null, returnTo: (place: TurnPlace) => void): void {
  useLayoutEffect(() => {
    const viewport = content?.parentElement;
    if (!viewport) return undefined;
    const place = places.recall(sessionId);
    if (place) returnTo(place);
    return () => places.leave(sessionId, findPlace(viewport));
  }, [sessionId, content, returnTo]);
}

const SCREENFUL = 4;
const TURNS_PER_PAGE = 20;
const MORE_TURNS = 10;
const IDLE_MS = 150;
/** Drawn above a turn that is looked for, so that it doesn't stand at the very top. */
const TURNS_ABOVE = 5;
const EDGE = 128;
/** More of them at once would stall the window. */
const MOST_PASSED = 40;

/** The keys of turns that were passed on the way to an old one. */
interface Passed {
  /** Turns that are drawn one by one. */
  inTurn: ReadonlySet<string>;
  /** But for these around the old one, which are drawn at once. */
  wanted: ReadonlySet<string>;
}

const NONE_PASSED: Passed = { inTurn: new Set(), wanted: new Set() };

interface TurnWindowOptions {
  sessionId: string;
  turns: Turn[];
  isFocusedPanel: boolean;
  /** While a search or a selection is on, no turn that was drawn may go. */
  isHeld: boolean;
}

/** Hears that the turn is drawn, and may name the place in it to show. */
type FindPlace = (turn: HTMLElement) => Range | undefined;

interface Wanted {
  key: string;
  findPlace?: FindPlace;
  /** Where the turn has to stand, from the top of the view. */
  offset?: number;
}

function bringIntoView(viewport: HTMLElement, place: Range | HTMLElement): void {
  // Code blocks and tables scroll by themselves.
  const holder = place instanceof Range ? place.startContainer.parentElement : undefined;
  if (holder?.closest('pre, table')) holder.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  const [box, frame] = [place.getBoundingClientRect(), viewport.getBoundingClientRect()];
  if (box.top >= frame.top + EDGE && box.bottom <= frame.bottom - EDGE) return;
  viewport.scrollTop += box.top - frame.top - Math.max(0, frame.height - box.height) / 2;
}

function standAt(viewport: HTMLElement, turn: HTMLElement, offset: number): void {
  viewport.scrollTop += turn.getBoundingClientRect().top - viewport.getBoundingClientRect().top - offset;
}

/** How many turns reach up to the one that was drawn first. Were it dropped, all that is read would move up. */
export function countFromSameStart(before: Turn[], after: Turn[], count: number): number {
  const first = before[Math.max(0, before.length - count)];
  const key = first && getTurnKey(first);
  const index = key ? after.findLastIndex((turn) => getTurnKey(turn) === key) : -1;
  return index < 0 ? count : Math.max(count, after.length - index);
}

/** On the way from the first turn that is drawn to an older one. */
export function passTurns({ inTurn }: Passed, turns: Turn[], firstDrawn: number, index: number): Passed {
  const first = Math.max(0, index - TURNS_ABOVE);
  const passed = turns.slice(first, Math.max(first, firstDrawn)).map(getTurnKey);
  return {
    inTurn: passed.length > MOST_PASSED ? new Set([...inTurn, ...passed]) : inTurn,
    wanted: new Set(turns.slice(first, index + TURNS_ABOVE).map(getTurnKey)),
  };
}

export type TurnWindow = ReturnType<typeof useTurnWindow>;

/** Which of a chat's turns are drawn: one screenful at once, a page when idle, more as the reader goes back. */
export function useTurnWindow({ sessionId, turns, isFocusedPanel, isHeld }: TurnWindowOptions) {
  const [visibleCount, setVisibleCount] = useState(SCREENFUL);
  const [passed, setPassed] = useState(NONE_PASSED);
  const [wanted, setWanted] = useState<Wanted>();
  const [counted, setCounted] = useState(turns);
  if (counted.length !== turns.length) {
    setCounted(turns);
    setVisibleCount(countFromSameStart(counted, turns, visibleCount));
  }
  const first = turns[Math.max(0, turns.length - visibleCount)];
  const hasOlder = visibleCount < turns.length;
  const { viewport, content, setContent, scrollToEnd, release } = useStickToEnd({
    sessionId,
    isFocusedPanel,
    firstKey: first && getTurnKey(first),
    // Old turns are drawn between frames, so that scrolling towards them stays smooth.
    onReachStart: () => hasOlder && startTransition(() => setVisibleCount(visibleCount + MORE_TURNS)),
    // Back at the end nobody looks at the old turns, which every streamed word would lay out again.
    onReachEnd: () => !isHeld && setVisibleCount((count) => Math.min(count, TURNS_PER_PAGE)),
  });

  useLayoutEffect(() => {
    const frame = viewport.current;
    if (!content || !frame || visibleCount >= TURNS_PER_PAGE) return undefined;
    // Before the paint: short turns must not leave half the screen empty for a frame.
    // eslint-disable-next-line react/set-state-in-effect
    if (hasOlder && content.offsetHeight < frame.clientHeight) return setVisibleCount(visibleCount + 2);
    const fillPage = () => setVisibleCount((count) => Math.max(count, TURNS_PER_PAGE));
    const timer = setTimeout(() => startTransition(fillPage), IDLE_MS);
    return () => clearTimeout(timer);
  }, [content, viewport, visibleCount, hasOlder]);

  const turnsNow = useLatest(turns);
  const firstDrawn = useLatest(turns.length - visibleCount);
  const show = useCallback(
    (next: Wanted) => {
      const index = turnsNow().findLastIndex((turn) => getTurnKey(turn) === next.key);
      if (index < 0) return;
      setPassed((before) => passTurns(before, turnsNow(), firstDrawn(), index));
      setVisibleCount((count) => Math.max(count, turnsNow().length - index + TURNS_ABOVE));
      setWanted(next);
    },
    [turnsNow, firstDrawn],
  );
  const reveal = useCallback((key: string, findPlace?: FindPlace) => show({ key, findPlace }), [show]);
  useTurnPlace(sessionId, content, show);
  useEffect(() => {
    const turn = wanted && findTurnElement(content, wanted.key);
    if (!turn || !viewport.current) return;
    if (wanted.offset === undefined) bringIntoView(viewport.current, wanted.findPlace?.(turn) ?? turn);
    else standAt(viewport.current, turn, wanted.offset);
    release();
  }, [wanted, content, viewport, release]);

  return { viewport, content, setContent, visibleCount, passed, scrollToEnd, reveal };
}
