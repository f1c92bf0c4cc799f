/*
 * Draws one column header of the task table, which can be dragged, dropped on, clicked to sort and
 * pulled wider. Sorting and width are read from the layout and go back as patches through
 * onChange. A column drop is only registered here, not handled: this cell merely highlights itself
 * as the target.
 */
import { useDraggable, useDroppable } from '@dnd-kit/react';
import { cn } from '@velto/ui';
import { ChevronDown, ChevronUp, GripVertical } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { TASK_COLUMNS, widthOf, type ColumnId, type TableLayout } from './table-model.ts';
import { cycleSort } from '../../../../lib/table-columns.ts';

export interface LayoutProps {
  layout: TableLayout;
  onChange: (patch: Partial<TableLayout>) => void;
}

/**
 * The narrowest width, in pixels, that dragging can give a column.
 */
const MIN_WIDTH = 72;

function WidthHandle({ id, layout, onChange }: LayoutProps & { id: ColumnId }) {
  const leftEdge = useRef(0);
  return (
    <span
      aria-hidden
      className="border-line hover:border-accent absolute inset-y-1.5 right-0 w-2 cursor-col-resize touch-none border-r"
      onPointerDown={({ currentTarget, pointerId, clientX }) => {
        // Remembers where the column's left edge lies on the screen, so a move needs only the
        // pointer's position. Pressed at 500 on a column 120 wide, the edge is 380; a move to 530
        // gives 150, and one to 400 gives 20, which is raised to 72.
        leftEdge.current = clientX - widthOf(layout, id);
        currentTarget.setPointerCapture(pointerId);
      }}
      onPointerMove={({ currentTarget, pointerId, clientX }) => {
        // Without the capture taken on press, the pointer is merely passing over the handle.
        if (!currentTarget.hasPointerCapture(pointerId)) return;
        onChange({ columnSizing: { ...layout.columnSizing, [id]: Math.max(MIN_WIDTH, clientX - leftEdge.current) } });
      }}
    />
  );
}

export function HeaderCell(props: LayoutProps & { id: ColumnId }) {
  const { id, layout, onChange } = props;
  const { t } = useTranslation();
  // Only the grip starts a drag, which leaves the title free for clicks and the right edge for
  // resizing.
  const { ref: gripRef } = useDraggable({ id, type: 'column' });
  const { ref, isDropTarget } = useDroppable({ id, accept: 'column' });
  // For an unsorted column this is -1, so sort is undefined, and the arrow, the number and
  // aria-sort are all left out. The number is place + 1, shown only when several columns sort.
  const place = layout.sorting.findIndex((entry) => entry.id === id);
  const sort = layout.sorting[place];
  const Arrow = sort?.desc ? ChevronDown : ChevronUp;
  return (
    <div
      ref={ref}
      role="columnheader"
      aria-sort={sort && (sort.desc ? 'descending' : 'ascending')}
      className={cn('group relative flex h-8 shrink-0 items-center', isDropTarget && 'bg-accent/10')}
      style={{ width: widthOf(layout, id) }}
    >
      <span
        ref={gripRef}
        className="text-ghost flex h-full w-4 shrink-0 cursor-grab items-center justify-center opacity-0 group-hover:opacity-100 pointer-coarse:opacity-100"
      >
        <GripVertical className="size-3" />
      </span>
      <button
        type="button"
        className="text-muted hover:text-foreground flex min-w-0 items-center gap-1 text-sm font-medium"
        onClick={({ shiftKey }) => onChange({ sorting: cycleSort(layout.sorting, id, shiftKey) })}
      >
        <span className="truncate">{t(TASK_COLUMNS[id].labelKey)}</span>
        {sort && <Arrow className="size-3.5 shrink-0" />}
        {sort && layout.sorting.length > 1 && <span className="bg-fill-2 rounded-full px-1 text-xs">{place + 1}</span>}
      </button>
      <WidthHandle {...props} />
    </div>
  );
}
