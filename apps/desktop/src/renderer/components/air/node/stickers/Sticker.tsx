/*
 * Draws one tile with a name that slides out on hover and a short line that ties it to the node.
 * With a `fix` the tile is a button that starts it; otherwise it is an image with an accessible
 * name. Both forms share the same face and picture, so a tile keeps its size when it changes from
 * one to the other.
 */
import { cn, escapeToLine } from '@velto/ui';
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';

interface StickerProps {
  name: string;
  /** The tool is being used right now. */
  isLit: boolean;
  /** For what can't be used yet. */
  fix?: { label: string; isUnderWay: boolean; start: () => void };
  children: ReactNode;
}

/** One thing that a node can reach, tied to its left edge. */
export function Sticker({ name, isLit, fix, children }: StickerProps) {
  // `relative` is needed here: the warning badge and the glow are positioned against this face.
  const face = cn(
    'bg-paper border-line-strong relative grid size-10 place-items-center rounded-lg border shadow-xs transition-transform group-hover/sticker:-translate-x-0.5',
    isLit && 'border-accent ring-accent ring-[1.5px]',
    fix && 'border-info cursor-pointer opacity-70',
    fix?.isUnderWay && 'animate-pulse',
  );
  const picture = <span className="grid size-[26px] place-items-center *:max-h-[26px]">{children}</span>;
  // The `group/sticker` name on the item drives the hover styles of its parts. The sliding name is
  // hidden from screen readers, because the tile already carries a label. `data-lit` is left off
  // entirely when the sticker isn't lit.
  return (
    <li data-lit={isLit || undefined} className="group/sticker pointer-events-auto flex shrink-0 items-center">
      <span
        aria-hidden
        className="bg-popover max-w-0 truncate rounded-md py-1 text-sm opacity-0 shadow-sm transition-all duration-200 ease-out group-hover/sticker:mr-2 group-hover/sticker:max-w-[220px] group-hover/sticker:px-2 group-hover/sticker:opacity-100"
      >
        {escapeToLine(name)}
      </span>
      {fix ? (
        <button
          type="button"
          title={fix.label}
          aria-label={fix.label}
          disabled={fix.isUnderWay}
          className={face}
          onClick={fix.start}
        >
          {picture}
          <TriangleAlert className="bg-info text-background absolute -top-1.5 -right-1.5 size-4 rounded-full p-[3px]" />
        </button>
      ) : (
        <span role="img" aria-label={name} className={face}>
          {isLit && (
            <span className="ring-accent absolute inset-0 rounded-lg opacity-80 ring-3 blur-[4px] motion-safe:animate-[pulse_2.4s_steps(8)_infinite]" />
          )}
          {picture}
        </span>
      )}
      <span className={cn('h-px w-3 shrink-0', isLit ? 'bg-accent' : 'bg-line-strong')} />
    </li>
  );
}
