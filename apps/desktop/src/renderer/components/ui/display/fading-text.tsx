/*
 * Keeps text on a single line and masks its end when the line is too narrow for it.
 */
import { cn } from '@velto/ui';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';

interface FadingTextProps {
  children: ReactNode;
  className?: string;
  fadeWidth?: number;
}

/** One line that fades out at its end, but only when it doesn't fit. */
export function FadingText({ children, className, fadeWidth = 24 }: FadingTextProps) {
  const line = useRef<HTMLSpanElement>(null);
  const [isOverflowing, setOverflowing] = useState(false);
  // A layout effect measures before the browser paints, so the fade doesn't appear a moment late.
  // The observer measures again whenever the width changes.
  useLayoutEffect(() => {
    const element = line.current;
    if (!element || !children) return undefined;
    const measure = () => setOverflowing(element.scrollWidth > element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [children]);
  // At a width of 120 px and a fade of 24, the text is solid up to 96 px.
  const maskImage = isOverflowing
    ? `linear-gradient(to right, black calc(100% - ${fadeWidth}px), transparent)`
    : undefined;
  return (
    <span ref={line} className={cn('block min-w-0 overflow-hidden whitespace-nowrap', className)} style={{ maskImage }}>
      {children}
    </span>
  );
}
