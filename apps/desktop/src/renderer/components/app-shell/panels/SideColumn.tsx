/*
 * Draws a column that opens and closes by its width, and can be resized by a handle at its right
 * edge. While the user drags, the width lives in the column's own state and overrides the one from
 * the parent. Letting go clears it and hands the final number to the parent, whose width counts
 * from then on. The children are mounted on opening and taken out after the closing transition.
 */
import { cn } from '@velto/ui';
import { useCallback, useState, type ReactNode } from 'react';
import { followDrag } from '../../ui/resize/follow-drag.ts';
import { ResizeGlow } from '../../ui/resize/resize-glow.tsx';

interface ResizeHandleProps {
  label: string;
  width: number;
  min: number;
  max: number;
  onResize: (width: number) => void;
  /** Called once, when the user lets go. */
  onCommit: (width: number) => void;
}

const STEP = 16;

function ResizeHandle({ label, width, min, max, onResize, onCommit }: ResizeHandleProps) {
  // Rounds to whole pixels as well. If min were above max, max would win, as it is applied last.
  const clamp = useCallback((value: number) => Math.round(Math.min(max, Math.max(min, value))), [min, max]);
  const start = (event: React.PointerEvent<HTMLDivElement>) => {
    // The end of the drag reads the width from here, since the width prop in this closure stays
    // that of the press. Without a move it commits that same width.
    let latest = width;
    const move = (distance: number) => {
      latest = clamp(width + distance);
      onResize(latest);
    };
    followDrag(event, move, () => onCommit(latest));
  };
  const nudge = (event: React.KeyboardEvent) => {
    const steps = { ArrowLeft: -STEP, ArrowRight: STEP }[event.key];
    if (!steps) return;
    event.preventDefault();
    // A key press is a whole resize of its own, so it reports and commits the same number. At
    // width 300, ArrowRight gives 316 if max allows it.
    onResize(clamp(width + steps));
    onCommit(clamp(width + steps));
  };
  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      className="absolute inset-y-0 right-[-4px] z-20 w-2 cursor-col-resize touch-none outline-none"
      onPointerDown={start}
      onKeyDown={nudge}
    >
      <ResizeGlow />
    </div>
  );
}

interface SideColumnProps {
  panelRole: 'sidebar' | 'navigator';
  isOpen: boolean;
  /** Absent for a column that fills the window. */
  width?: number;
  maxWidth?: string;
  /** Absent for a column of a fixed width. */
  resize?: { label: string; min: number; max: number; onCommit: (width: number) => void };
  className?: string;
  children: ReactNode;
}

/** A column left of the panels. It is covered and uncovered, so that its content never reflows on the way. */
export function SideColumn({ panelRole, isOpen, width, maxWidth, resize, className, children }: SideColumnProps) {
  const [draggedWidth, setDraggedWidth] = useState<number>();
  // Outlasts isOpen on closing, so that the content stays visible until the column's own
  // transition has ended.
  const [hasContent, setHasContent] = useState(isOpen);
  // Set while rendering, so the content is already there in the first frame of the opening.
  if (isOpen && !hasContent) setHasContent(true);
  // Without any width this is a string, and the handle, which calculates with numbers, is left
  // out.
  const shownWidth = draggedWidth ?? width ?? '100%';
  const commit = (next: number) => {
    // An undefined dragged width also brings back the width transition, which is off during a drag
    // so that the column keeps up with the pointer.
    setDraggedWidth(undefined);
    resize?.onCommit(next);
  };
  return (
    <div
      data-panel-role={panelRole}
      inert={!isOpen}
      className={cn(
        'relative shrink-0',
        width !== undefined && draggedWidth === undefined && 'transition-[width,opacity] duration-200 ease-out',
        !isOpen && 'opacity-0',
      )}
      style={{ width: isOpen ? shownWidth : 0, maxWidth }}
      onTransitionEnd={(event) => event.target === event.currentTarget && setHasContent(isOpen)}
    >
      <div className={cn('h-full overflow-clip', hasContent && className)}>
        <div className={cn('h-full', isOpen && 'max-w-full')} style={{ width: shownWidth }}>
          {hasContent && children}
        </div>
      </div>
      {isOpen && resize && shownWidth !== '100%' && (
        <ResizeHandle {...resize} width={shownWidth} onResize={setDraggedWidth} onCommit={commit} />
      )}
    </div>
  );
}
