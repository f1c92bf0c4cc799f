import { useLayoutEffect, useState, type RefObject } from 'react';

/** The width inside the padding; 0 until it is measured. The element must be there from the first drawing on. */
export function useContainerWidth(ref: RefObject<Element | null>): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    if (!ref.current) return undefined;
    const observer = new ResizeObserver(([entry]) => entry && setWidth(entry.contentRect.width));
    observer.observe(ref.current);
    return () => observer.disconnect();
  }, [ref]);
  return width;
}
