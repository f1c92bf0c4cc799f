import { cn } from '@velto/ui';
import { useState, type ReactNode } from 'react';
import { ResizeHandle } from '../ResizeHandle.tsx';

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
  const [hasContent, setHasContent] = useState(isOpen);
  if (isOpen && !hasContent) setHasContent(true);
  const shownWidth = draggedWidth ?? width ?? '100%';
  const commit = (next: number) => {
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
