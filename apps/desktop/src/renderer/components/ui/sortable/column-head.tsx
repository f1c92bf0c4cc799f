import { ChevronDown, ChevronUp } from 'lucide-react';
import { cycleSort, type Sorting } from '../../../lib/table-columns.ts';
import { followDrag } from '../resize/follow-drag.ts';
import { SortableHeaderCell } from './sortable-header-cell.tsx';

const MIN_WIDTH = 64;

interface ColumnHeadProps<Id extends string> {
  id: Id;
  title: string;
  width: number;
  sorting: Sorting<Id>;
  onSort: (sorting: Sorting<Id>) => void;
  onResize: (width: number) => void;
}

/** Moves, sorts and sizes its column. */
export function ColumnHead<Id extends string>(props: ColumnHeadProps<Id>) {
  const { id, title, width, sorting, onSort, onResize } = props;
  const sort = sorting.find((one) => one.id === id);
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
