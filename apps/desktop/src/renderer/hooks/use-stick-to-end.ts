import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

const END_DISTANCE = 20;
const OLDER_DISTANCE = 100;

/**
 * Keeps a growing conversation at its end for as long as the reader is there, and leaves a reader alone who
 * scrolled up. Growth is followed at once: waiting for a pause would hide the newest lines of a steady stream.
 */
export function useStickToEnd(sessionId: string, isFocusedPanel: boolean, onReachStart: () => void) {
  const viewport = useRef<HTMLDivElement>(null);
  // State and not a reference: the conversation is drawn some time after its frame.
  const [content, setContent] = useState<HTMLDivElement | null>(null);
  const isSticking = useRef(true);
  const reachStart = useRef(onReachStart);
  reachStart.current = onReachStart;

  const scrollToEnd = useCallback(() => {
    isSticking.current = true;
    const element = viewport.current;
    if (element) element.scrollTop = element.scrollHeight;
  }, []);

  useLayoutEffect(scrollToEnd, [sessionId, content, scrollToEnd]);
  useEffect(() => {
    const element = viewport.current;
    if (!element || !content) return undefined;
    const follow = () => {
      if (isSticking.current || !isFocusedPanel) element.scrollTop = element.scrollHeight;
    };
    const note = () => {
      isSticking.current = element.scrollHeight - element.scrollTop - element.clientHeight < END_DISTANCE;
      if (element.scrollTop >= OLDER_DISTANCE) return;
      // At the very top the browser does not hold the view in place when older turns appear above it.
      if (element.scrollTop === 0) element.scrollTop = 1;
      reachStart.current();
    };
    const observer = new ResizeObserver(follow);
    observer.observe(content);
    observer.observe(element);
    element.addEventListener('scroll', note, { passive: true });
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', note);
    };
  }, [sessionId, content, isFocusedPanel]);
  return { viewport, setContent, scrollToEnd };
}
