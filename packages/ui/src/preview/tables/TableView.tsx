/*
 * Draws table data as a grid of plain boxes with table roles. TableView limits the columns, puts
 * the rows in the order of the chosen heading and works out which row indexes to draw: all of them
 * in a small table, only those near the view in a large one. Empty spacer rows stand in for the
 * rest, so the scrollbar keeps its proportions. Each value passes through formatCell for its
 * wording and then forCell for its length. The sort lives in TableView's state, and headings only
 * ask for the next one.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../cn.ts';
import { isSlowToLayOut } from '../../foreign/slow-scripts.ts';
import {
  formatCell,
  isNumeric,
  MAX_COLUMNS,
  sortRows,
  type TableColumn,
  type TableData,
  type TableSort,
} from './table-data.ts';

/**
 * A sheet has no sort buttons, so its row numbers stay true to the order in which the rows were
 * given.
 */
interface TableViewProps extends TableData {
  /** With row numbers and grid lines, in the order that the rows have. */
  isSheet?: boolean;
  className?: string;
}

/**
 * In pixels, and the same height as h-8 in CELL at the usual root font size of 16. The
 * virtualizer's estimate and both spacers rely on it, so the two must change together or the rows
 * drift from their scroll position.
 */
const ROW_HEIGHT = 32;
const MAX_DRAWN_ROWS = 100;
/**
 * Either limit is enough to draw only a part: 90 rows of 30 columns stay below the row limit but
 * make 2700 cells.
 */
const MAX_DRAWN_CELLS = 2000;
const LONGEST_TITLE = 5000;
const LONGEST_CELL = 1000;
/** No cell is so wide that it shows more. */
const LONGEST_SLOW_CELL = 120;
const CELL = 'border-line h-8 max-w-96 truncate border-b px-3';
const ROW_NUMBER = 'text-faint bg-fill-1 w-10 text-center text-sm select-none';

/**
 * Clicks on one heading go from ascending to descending to no sort, which brings back the given
 * order. Another heading starts at ascending again.
 */
function nextSort(sort: TableSort | undefined, key: string): TableSort | undefined {
  if (sort?.key !== key) return { key, direction: 'ascending' };
  return sort.direction === 'ascending' ? { key, direction: 'descending' } : undefined;
}

const shorten = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}…` : text);

/**
 * The first cut comes before the script check, so that the check has at most 1001 characters to
 * look at. A slow text of 3000 characters ends up with 120 and the ellipsis.
 */
function forCell(whole: string): string {
  const text = shorten(whole, LONGEST_CELL);
  return isSlowToLayOut(text) ? shorten(text, LONGEST_SLOW_CELL) : text;
}

function Heading({ column, sort, onSort }: { column: TableColumn; sort?: TableSort; onSort?: () => void }) {
  // Undefined for a column that is not sorted by, which leaves out both the aria-sort attribute
  // and the arrow.
  const direction = sort?.key === column.key ? sort.direction : undefined;
  const Arrow = direction === 'ascending' ? ArrowUp : ArrowDown;
  const label = forCell(column.label);
  return (
    <div
      role="columnheader"
      aria-sort={direction}
      className={cn(CELL, 'text-muted table-cell align-middle font-medium', isNumeric(column) && 'text-right')}
    >
      {onSort ? (
        <button type="button" className="hover:text-foreground inline-flex items-center gap-1" onClick={onSort}>
          {label}
          {direction && <Arrow className="size-3" />}
        </button>
      ) : (
        label
      )}
    </div>
  );
}

function Cell({ value, column }: { value: unknown; column: TableColumn }) {
  // The whole text is kept beside the shortened one, because the tooltip may show far more than
  // the cell. Texts of up to 40 characters get no tooltip.
  const whole = formatCell(value, column, useTranslation().i18n.language);
  const text = forCell(whole);
  return (
    <div
      role="cell"
      title={whole.length > 40 ? shorten(whole, LONGEST_TITLE) : undefined}
      className={cn(CELL, 'table-cell align-middle', isNumeric(column) && 'text-right tabular-nums')}
    >
      {column.type === 'badge' && text ? (
        <span className="bg-fill-2 rounded-full px-2 py-0.5 text-sm">{text}</span>
      ) : (
        text
      )}
    </div>
  );
}

/** Made of plain boxes: inside an answer, table elements would get the look of a Markdown table. */
export function TableView({ columns: allColumns, rows, isSheet, className }: TableViewProps) {
  const { t } = useTranslation();
  const columns = allColumns.slice(0, MAX_COLUMNS);
  const [sort, setSort] = useState<TableSort>();
  // Scrolling renders this component again and again, so the sorted rows are kept until the rows
  // or the sort change. Without a sort, the given array itself is used.
  const sorted = useMemo(() => (sort ? sortRows(rows, sort) : rows), [rows, sort]);
  const scroller = useRef<HTMLDivElement>(null);
  // Counts the columns that are left after the cut, not all that were given.
  const isLong = rows.length > MAX_DRAWN_ROWS || rows.length * columns.length > MAX_DRAWN_CELLS;
  // oxlint-disable-next-line react/incompatible-library -- nothing of it is handed to a memoised child
  const virtualizer = useVirtualizer({
    enabled: isLong,
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: columns.length > 50 ? 3 : 15,
  });
  // Holds indexes into the sorted rows, not into the given ones. They start at 0, while
  // aria-rowindex starts at 1 with the header, hence the 2 that is added to it below.
  const drawn = isLong ? virtualizer.getVirtualItems().map(({ index }) => index) : [...rows.keys()];
  // The drawn indexes are consecutive, so the first and their count give both spacers. With 1000
  // rows and 40 to 79 drawn, 1280 pixels stand above and 920 rows, or 29440 pixels, below. While
  // nothing is drawn yet, the lower spacer takes the full height.
  const above = drawn[0] ?? 0;
  return (
    <div
      ref={scroller}
      tabIndex={0}
      className={cn('overflow-auto text-base outline-none [overflow-anchor:none]', className)}
    >
      {allColumns.length > MAX_COLUMNS && (
        <div className="text-info-ink px-3 py-1.5 text-sm">{t('preview.sheetCut')}</div>
      )}
      <div
        role="table"
        aria-rowcount={rows.length + 1}
        className={cn('table min-w-full', isSheet && '[&_[role=row]>*]:border-r')}
      >
        <div role="row" className="bg-popover sticky top-0 table-row">
          {isSheet && <div className={cn(CELL, ROW_NUMBER, 'table-cell')} />}
          {columns.map((column, index) => (
            <Heading
              key={index}
              column={column}
              sort={sort}
              onSort={isSheet ? undefined : () => setSort(nextSort(sort, column.key))}
            />
          ))}
        </div>
        <div className="table-row" style={{ height: above * ROW_HEIGHT }} />
        {drawn.map((row) => (
          <div key={row} role="row" aria-rowindex={row + 2} className="hover:bg-fill-1 table-row">
            {isSheet && (
              <div role="rowheader" className={cn(CELL, ROW_NUMBER, 'table-cell align-middle')}>
                {row + 1}
              </div>
            )}
            {columns.map((column, index) => (
              <Cell key={index} value={sorted[row]![column.key]} column={column} />
            ))}
          </div>
        ))}
        <div className="table-row" style={{ height: (rows.length - above - drawn.length) * ROW_HEIGHT }} />
      </div>
      {rows.length === 0 && <div className="text-faint p-4 text-center">{t('common.noResults')}</div>}
    </div>
  );
}
