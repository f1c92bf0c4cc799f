/*
 * Draws a node as a framed box with a one-line header, and puts the children below it. Width and
 * height are lengths on the plane, while padding, border and font size go through `screenSize`, so
 * they counter the zoom until the node's width limits them.
 */
import { Star } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../cn.ts';
import { escapeToLine } from '../foreign/hidden-text.ts';
import { screenSize } from './screen-size.ts';

interface AirNodeCardProps {
  title: string;
  width: number;
  height: number;
  /** The plane's zoom; the header keeps its size on screen. */
  scale: number;
  color?: string;
  /** As it is to be shown. */
  cost?: string;
  starred?: boolean;
  running?: boolean;
  className?: string;
  children?: ReactNode;
}

/** A node seen from afar: its frame and its name, above whatever stands for its content. */
export function AirNodeCard(props: AirNodeCardProps) {
  const { title, width, height, scale, color, cost, starred, running, className, children } = props;
  // With a width of 280 and a scale of 0.5, `size(8)` gives 16, which is 8 pixels on screen;
  // `size(13)` would be 26 but stops at 280 / 14 = 20.
  const size = (pixels: number) => screenSize(pixels, scale, width);
  return (
    <div
      aria-busy={running}
      className={cn(
        'bg-paper flex flex-col overflow-hidden',
        running ? 'border-accent' : 'border-line-strong',
        className,
      )}
      style={{ width, height, padding: size(8), gap: size(6), borderRadius: size(10), borderWidth: size(1) }}
    >
      <div
        className="text-accent-ink flex shrink-0 items-center gap-[0.4em] px-[0.15em] leading-[1.35]"
        style={{ fontSize: size(13), color }}
      >
        {running && <span className="size-[0.55em] shrink-0 rounded-full bg-current motion-safe:animate-pulse" />}
        {starred && <Star aria-hidden className="text-info size-[0.9em] shrink-0 fill-current" />}
        <span className="min-w-0 flex-1 truncate font-semibold">{escapeToLine(title)}</span>
        {cost && <span className="text-faint tabular shrink-0 text-[0.8em]">{cost}</span>}
      </div>
      {children}
    </div>
  );
}
