import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useLatest } from '../../lib/use-latest.ts';

const END_DISTANCE = 20;
/** On the way down: the end of a streamed answer moves on while the reader scrolls towards it. */
const CATCH_DISTANCE = 120;
const OLDER_DISTANCE = 1500;
/** What the reader unfolds grows within this time after the click. */
const UNFOLDING_MS = 200;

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

  const scrollToEnd = useCallback(() => {
    isSticking.current = true;
    const element = viewport.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);

  /** The view was moved for the reader, and stays there. */
  const release = useCallback(() => {
    const element = viewport.current;
    if (!element) return;
    distanceFromEnd.current = element.scrollHeight - element.scrollTop;
    isSticking.current = distanceFromEnd.current - element.clientHeight < END_DISTANCE;
  }, []);

  useLayoutEffect(scrollToEnd, [sessionId, content, scrollToEnd]);
  useLayoutEffect(() => {
    // Older turns came in above: what the reader looks at stays where it is.
    const element = viewport.current;
    if (!element) return;
    element.scrollTop = isSticking.current ? element.scrollHeight : element.scrollHeight - distanceFromEnd.current;
  }, [firstKey]);
  useEffect(() => {
    const element = viewport.current;
    if (!element || !content) return undefined;
    let unfoldedAt = -Infinity;
    const noteUnfolding = ({ target }: MouseEvent) => {
      if ((target as Element).closest('[aria-expanded]')) unfoldedAt = performance.now();
    };
    let lastHeight = element.clientHeight;
    /** A view that grows at its end is moved upwards, and not by the reader. */
    const excuseGrowth = () => {
      if (element.clientHeight > lastHeight) lastTop.current = Math.min(lastTop.current, element.scrollTop);
      lastHeight = element.clientHeight;
    };
    const follow = () => {
      excuseGrowth();
      // What was clicked stays under the pointer.
      if (performance.now() - unfoldedAt < UNFOLDING_MS) {
        isSticking.current = false;
        note();
      } else if (isSticking.current || !reach().isFocusedPanel) element.scrollTop = element.scrollHeight;
      else distanceFromEnd.current = element.scrollHeight - element.scrollTop;
    };
    const note = () => {
      excuseGrowth();
      const { scrollHeight, scrollTop, clientHeight } = element;
      distanceFromEnd.current = scrollHeight - scrollTop;
      const isMovingDown = scrollTop > lastTop.current;
      const isAtEnd = distanceFromEnd.current - clientHeight < (isMovingDown ? CATCH_DISTANCE : END_DISTANCE);
      // Only a move upwards is the reader's. Without one, the end has moved since this event was sent off.
      isSticking.current = isAtEnd || (isSticking.current && scrollTop >= lastTop.current);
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
      observer.disconnect();
      element.removeEventListener('scroll', note);
      element.removeEventListener('click', noteUnfolding);
    };
  }, [sessionId, content, reach]);
  return { viewport, content, setContent, scrollToEnd, release };
}
