import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLatest } from '../../lib/use-latest.ts';
import { isFollowing } from './follow-end.ts';
import { scrollFromEmptyMessage } from './read-by-keys.ts';
import { watchReader } from './watch-reader.ts';

const OLDER_DISTANCE = 1500;
/** What the reader unfolds grows within this time after the click. */
const UNFOLDING_MS = 200;
const PAUSE_MS = 200;

interface StickToEndOptions {
  sessionId: string;
  isFocusedPanel: boolean;
  /** Of the oldest turn that is drawn. */
  firstKey?: string;
  onReachStart: () => void;
  onReachEnd: () => void;
}

/**
 * Keeps a growing conversation at its end for as long as the reader is there, and leaves a reader alone who
 * scrolled up. Growth is followed at once: waiting for a pause would hide the newest lines of a steady stream.
 */
export function useStickToEnd(options: StickToEndOptions) {
  const { sessionId, firstKey } = options;
  const viewport = useRef<HTMLDivElement>(null);
  // State and not a reference: the conversation is drawn some time after its frame.
  const [content, setContent] = useState<HTMLDivElement | null>(null);
  const isSticking = useRef(true);
  const distanceFromEnd = useRef(0);
  const lastTop = useRef(0);
  const reach = useLatest(options);

  const moveTo = useCallback((element: HTMLElement, top: number) => {
    element.scrollTop = top;
    lastTop.current = element.scrollTop;
  }, []);
  const scrollToEnd = useCallback(() => {
    isSticking.current = true;
    const element = viewport.current;
    if (element) moveTo(element, element.scrollHeight);
  }, [moveTo]);

  /** The view was moved for the reader, and stays there. */
  const release = useCallback(() => {
    const element = viewport.current;
    if (!element) return;
    lastTop.current = element.scrollTop;
    distanceFromEnd.current = element.scrollHeight - element.scrollTop;
    const hiddenBelow = distanceFromEnd.current - element.clientHeight;
    isSticking.current = isFollowing(false, { by: 0, hiddenBelow, isByReader: false });
  }, []);

  useLayoutEffect(scrollToEnd, [sessionId, content, scrollToEnd]);
  useLayoutEffect(() => {
    // Older turns came in above: what the reader looks at stays where it is.
    const element = viewport.current;
    if (!element) return;
    moveTo(element, element.scrollHeight - (isSticking.current ? 0 : distanceFromEnd.current));
  }, [firstKey, moveTo]);
  useEffect(() => {
    const element = viewport.current;
    if (!element || !content) return undefined;
    const reader = watchReader(element);
    const endPaging = scrollFromEmptyMessage(element);
    let unfoldedAt = -Infinity;
    const noteUnfolding = ({ target }: MouseEvent) => {
      // Counted from the frame that shows it, which a busy window draws late. Menus grow elsewhere.
      if (!(target as Element).closest('[aria-expanded]:not([aria-haspopup])')) return;
      requestAnimationFrame(() => (unfoldedAt = performance.now()));
    };
    let later: ReturnType<typeof setTimeout> | undefined;
    const follow = () => {
      clearTimeout(later);
      // What was clicked stays under the pointer.
      if (performance.now() - unfoldedAt < UNFOLDING_MS) {
        isSticking.current = false;
        note();
      } else if (isSticking.current && reader.isMoving()) {
        // Pulled back by every new line, the view would never get away from a fast answer.
        later = setTimeout(follow, PAUSE_MS);
      } else if (isSticking.current || !reach().isFocusedPanel) scrollToEnd();
      distanceFromEnd.current = element.scrollHeight - element.scrollTop;
    };
    const note = () => {
      const { scrollHeight, scrollTop, clientHeight } = element;
      distanceFromEnd.current = scrollHeight - scrollTop;
      isSticking.current = isFollowing(isSticking.current, {
        by: scrollTop - lastTop.current,
        hiddenBelow: distanceFromEnd.current - clientHeight,
        isByReader: reader.isMoving(),
      });
      lastTop.current = scrollTop;
      // Pictures and diagrams above the reader get their height late.
      element.style.overflowAnchor = isSticking.current ? '' : 'auto';
      if (isSticking.current) reach().onReachEnd();
      else if (scrollTop < OLDER_DISTANCE) reach().onReachStart();
    };
    const observer = new ResizeObserver(follow);
    observer.observe(content);
    observer.observe(element);
    element.addEventListener('scroll', note, { passive: true });
    element.addEventListener('click', noteUnfolding);
    return () => {
      clearTimeout(later);
      reader.dispose();
      endPaging();
      observer.disconnect();
      element.removeEventListener('scroll', note);
      element.removeEventListener('click', noteUnfolding);
    };
  }, [sessionId, content, reach, scrollToEnd]);
  return { viewport, content, setContent, scrollToEnd, release };
}
