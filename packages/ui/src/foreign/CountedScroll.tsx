import { ArrowDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';

interface CountedScrollProps {
  children: ReactNode;
  /** Gives it its greatest height, unless a flex parent does. */
  className?: string;
  contentClassName?: string;
}

const LINE_HEIGHT = 18;

const countLinesBelow = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number =>
  Math.max(0, Math.round((scrollHeight - scrollTop - clientHeight) / LINE_HEIGHT));

/**
 * Scrolls, and says in words how much is still below: a scroll bar is easily missed by someone about to say yes.
 * Made of spans, so that it may stand in a dialog's description.
 */
export function CountedScroll({ children, className, contentClassName }: CountedScrollProps) {
  const { t } = useTranslation();
  const viewport = useRef<HTMLSpanElement>(null);
  const [linesBelow, setLinesBelow] = useState(0);
  useLayoutEffect(() => {
    const element = viewport.current!;
    const count = () => setLinesBelow(countLinesBelow(element));
    const observer = new ResizeObserver(count);
    for (const observed of [element, ...element.children]) observer.observe(observed);
    count();
    return () => observer.disconnect();
  }, []);
  return (
    <span className={cn('relative flex min-h-0 flex-col', className)}>
      <span
        ref={viewport}
        className="block min-h-0 overflow-y-auto [scrollbar-gutter:stable]"
        onScroll={({ currentTarget }) => setLinesBelow(countLinesBelow(currentTarget))}
      >
        <span className={cn('block', contentClassName)}>{children}</span>
      </span>
      {linesBelow > 0 && (
        <button
          type="button"
          // Late: while a new card grows to its height, everything is below for a moment.
          className="bg-foreground text-background absolute bottom-1.5 left-1/2 z-20 flex h-6 -translate-x-1/2 items-center gap-1 rounded-full px-2.5 text-sm font-medium whitespace-nowrap transition-opacity delay-300 starting:opacity-0"
          onClick={() => viewport.current?.scrollBy({ top: viewport.current.clientHeight - 2 * LINE_HEIGHT })}
        >
          <ArrowDown className="size-3" />
          {t('foreign.linesBelow', { count: linesBelow })}
        </button>
      )}
    </span>
  );
}
