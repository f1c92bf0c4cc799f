/*
 * Draws a table's column head, which can be dragged to another column, clicked to sort and pulled
 * to a new width. The cell is drag source and drop target at once but moves nothing itself: the
 * surrounding drag provider has to act on the drop. Sorting and width belong to the caller, who
 * gets each change through a callback and passes the new values back in.
 */
import { pointerIntersection } from '@dnd-kit/collision';
import { useDraggable, useDroppable } from '@dnd-kit/react';
import { cn } from '@velto/ui';
import { ChevronDown, ChevronUp, GripVertical } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cycleSort, type Sorting } from '../../../lib/table-columns.ts';
import { followDrag } from '../resize/follow-drag.ts';

/** The head of a column that is moved by its grip. The drag has the type "column" and the column's id. */
export function SortableHeaderCell({ id, className, children, ...cell }: ComponentProps<'div'> & { id: string }) {
  // The ref goes on the grip and not on the cell, so a press on the sort button or the resize edge
  // starts no column drag.
  const { ref: dragRef, isDragSource } = useDraggable({ id, type: 'column' });
  // Hits go by the pointer's position, since the dragged element is no more than the small grip.
  // Drags of other types are not accepted.
  const { ref: dropRef, isDropTarget } = useDroppable({ id, accept: 'column', collisionDetector: pointerIntersection });
  return (
    <div
      ref={dropRef}
      role="columnheader"
      {...cell}
      className={cn(
        'group/head relative flex h-full shrink-0 items-center',
        isDragSource && 'opacity-60',
        isDropTarget && 'bg-accent/10',
        className,
      )}
    >
      <span
        ref={dragRef}
        data-slot="column-grip"
        className="text-faint flex h-full cursor-grab items-center opacity-0 group-hover/head:opacity-100 pointer-coarse:opacity-100"
      >
        <GripVertical className="size-3" />
      </span>
      {children}
    </div>
  );
}

/**
 * Lower limit in pixels for resizing by hand; a smaller `width` from the caller is drawn as given.
 */
const MIN_WIDTH = 64;

interface ColumnHeadProps<Id extends string> {
  id: Id;
  title: string;
  width: number;
  /**
   * The order is the rank: the second entry's column shows a 2. With a single entry no number is
   * drawn.
   */
  sorting: Sorting<Id>;
  onSort: (sorting: Sorting<Id>) => void;
  onResize: (width: number) => void;
}

/** Moves, sorts and sizes its column. */
export function ColumnHead<Id extends string>(props: ColumnHeadProps<Id>) {
  const { id, title, width, sorting, onSort, onResize } = props;
  // Undefined when the column takes no part in the sorting; then arrow, number and `aria-sort` are
  // all left out.
  const sort = sorting.find((one) => one.id === id);
  // The resize edge further down adds to the `width` of the render in which the press began. At a
  // width of 100, an x of -50 gives 64 and not 50.
  const Arrow = sort?.desc ? ChevronDown : ChevronUp;
  return (
    <SortableHeaderCell id={id} style={{ width }} aria-sort={sort && (sort.desc ? 'descending' : 'ascending')}>
      <button
        type="button"
        className="hover:text-foreground flex h-full min-w-0 flex-1 items-center gap-1 [text-transform:inherit]"
        onClick={({ shiftKey }) => onSort(cycleSort(sorting, id, shiftKey))}
      >
        <span className="truncate">{title}</span>
        {sort && <Arrow className="size-3 shrink-0" />}
        {sort && sorting.length > 1 && (
          <span className="bg-fill-3 size-4 shrink-0 rounded-full text-xs">{sorting.indexOf(sort) + 1}</span>
        )}
      </button>
      <div
        aria-hidden
        className="border-line hover:border-accent h-4 w-1.5 cursor-col-resize touch-none border-r"
        onPointerDown={(press) => followDrag(press, (x) => onResize(Math.max(MIN_WIDTH, width + x)))}
      />
    </SortableHeaderCell>
  );
}
