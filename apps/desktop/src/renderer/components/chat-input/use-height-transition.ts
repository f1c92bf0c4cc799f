import { useLayoutEffect, useRef } from 'react';
import { useLatest } from '../../lib/use-latest.ts';

const TRANSITION = { duration: 250, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' };

/** Were its old room free even for a measurement, a conversation above would fill it and be scrolled off its end. */
function measureInPlace(box: HTMLElement, room: number): number {
  box.style.marginBottom = `${room}px`;
  const { offsetHeight } = box;
  box.style.marginBottom = '';
  return offsetHeight;
}

/** Lets a box glide to its new height when its kind of content changes, and reports every change of that height. */
export function useHeightTransition(contentKey: string, onHeightChange?: (delta: number) => void) {
  const box = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  const listener = useLatest(onHeightChange);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      const before = height.current;
      height.current = box.current?.offsetHeight ?? 0;
      if (before > 0 && height.current !== before) listener()?.(height.current - before);
    });
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, [listener]);
  useLayoutEffect(() => {
    if (!box.current || height.current === 0 || matchMedia('(prefers-reduced-motion: reduce)').matches)
      return undefined;
    const animation = box.current.animate(
      { height: [`${height.current}px`, `${measureInPlace(box.current, height.current)}px`] },
      TRANSITION,
    );
    return () => animation.cancel();
  }, [contentKey]);
  return box;
}
