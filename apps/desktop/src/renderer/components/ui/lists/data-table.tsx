/*
 * Draws data as a table that can be sorted, filtered, resized by column, unfolded as a tree and
 * split into pages. `useTableModel` builds the model and feeds the caller's filters into it; the
 * head changes its column widths, the sortable header its order and the paging bar its page, and
 * the table is then drawn again from the resulting rows. The map of resized widths is handed down
 * to head and body alike, so both size a column by the same rule. Rows are cut into parts, and a
 * part far from the view is a mere placeholder.
 */
import { FlexRender, useTable } from '@tanstack/react-table';
import { cn, cutIntoListParts, useNearView } from '@velto/ui';
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, type CSSProperties, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useLatest } from '../../../lib/use-latest.ts';
import { Button } from '../button.tsx';
import { followDrag } from '../resize/follow-drag.ts';
import { TABLE_FEATURES, type Column, type ColumnDef, type Row, type RowData, type TableModel } from './table-model.ts';
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from './table.tsx';

export type { Column, ColumnDef, Row } from './table-model.ts';

export interface DataTableProps<Data extends RowData> {
  /** Like `data`, the same list from one drawing to the next: a new one sorts and filters everything again. */
  columns: ColumnDef<Data>[];
  data: Data[];
  /**
   * An empty string clears the search. Undefined leaves the model's search untouched, so going
   * from a text to undefined keeps the last one.
   */
  globalFilter?: string;
  /**
   * Id of the one column that `filterValue` is matched against. Setting it replaces every other
   * column filter.
   */
  filterColumn?: string;
  filterValue?: string;
  className?: string;
  emptyContent?: ReactNode;
  /**
   * Called in an effect after the first drawing and again whenever another function is passed, so
   * pass a stable one.
   */
  onTableReady?: (table: TableModel<Data>) => void;
  noBorder?: boolean;
  noWrapper?: boolean;
  pagination?: boolean;
  /**
   * Part of the model's initial state, so a later value doesn't resize the pages. Without
   * `pagination` it has no effect.
   */
  pageSize?: number;
  getSubRows?: (row: Data) => Data[] | undefined;
  defaultExpanded?: boolean;
}

/**
 * Estimated pixels of a row that isn't drawn yet: a part of 50 rows would hold 50 * 37 = 1850px
 * open. The further real rows are from this, the more the scroll height shifts when they appear.
 */
const ROW_HEIGHT = 37;
const ARIA_SORT = { asc: 'ascending', desc: 'descending' } as const;
/** With Shift, on a header's button. */
const KEY_STEPS: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 };

function useTableModel<Data extends RowData>(props: DataTableProps<Data>) {
  const { columns, data, getSubRows, pagination, pageSize = 50, defaultExpanded = true } = props;
  const { globalFilter, filterColumn, filterValue, onTableReady } = props;
  // `manualPagination` leaves the rows uncut, which is what a table without pages needs. For
  // `expanded`, `true` opens every row and `{}` none; what the user folds afterwards survives new
  // data, as the automatic reset is off. The default `minSize` of 0 replaces the library's own
  // minimum, so that `widthOf` finds one only where a column names it.
  const table = useTable({
    features: TABLE_FEATURES,
    columns,
    data,
    getSubRows,
    initialState: { pagination: { pageIndex: 0, pageSize }, expanded: defaultExpanded || {} },
    defaultColumn: { minSize: 0 },
    manualPagination: !pagination,
    autoResetExpanded: false,
    globalFilterFn: 'includesString',
    // Left alone, the search skips a column that is empty in the first row, and children of rows that don't match.
    getColumnCanGlobalFilter: () => true,
    filterFromLeafRows: true,
  });
  const latest = useLatest(table);
  // A layout effect runs before the browser paints, so the rows aren't seen unfiltered first. The
  // page goes back to 0 because a shorter result may not reach the old one.
  useLayoutEffect(() => {
    if (globalFilter === undefined) return;
    latest().setGlobalFilter(globalFilter);
    latest().setPageIndex(0);
  }, [latest, globalFilter]);
  // An empty value removes the filter. Without `filterColumn` the column filters are left to
  // whoever got the table through `onTableReady`.
  useLayoutEffect(() => {
    if (filterColumn) latest().setColumnFilters(filterValue ? [{ id: filterColumn, value: filterValue }] : []);
  }, [latest, filterColumn, filterValue]);
  useEffect(() => onTableReady?.(latest()), [latest, onTableReady]);
  return table;
}

/** Only a column that the user has resized has a width of its own; the others follow their content. */
function widthOf<Data extends RowData>(column: Column<Data>, resized: Record<string, number>): CSSProperties {
  const { minSize, meta } = column.columnDef;
  // In an automatic table layout a width is only a wish; the equal minimum keeps the column from
  // being squeezed below it.
  if (column.id in resized) return { width: column.getSize(), minWidth: column.getSize(), maxWidth: meta?.maxWidth };
  // A table's cell clips only under a maximum; the smallest lets it take just the space that is left.
  const maxWidth = meta?.maxWidth ?? (meta?.fillWidth && meta.truncate ? 0 : undefined);
  // A `minSize` of 0 turns into no minimum at all. A width of 100% claims all the space, which
  // pushes the other columns down to their content.
  return { width: meta?.fillWidth ? '100%' : undefined, minWidth: minSize || undefined, maxWidth };
}

function Head<Data extends RowData>({ table, resized }: { table: TableModel<Data>; resized: Record<string, number> }) {
  return table.getHeaderGroups().map((group) => (
    <tr key={group.id}>
      {group.headers.map((header) => {
        const { column } = header;
        const sorted = column.getIsSorted();
        // The updater keeps the sizes of the other columns. Being listed in this map is what makes
        // a column count as resized, and no width goes below 0.
        const setWidth = (width: number) =>
          table.setColumnSizing((sizes) => ({ ...sizes, [column.id]: Math.max(0, width) }));
        // The model's own handler doesn't know the width of a column that its content has sized.
        const startResize = (press: React.PointerEvent<HTMLElement>) => {
          // The handle's parent is the `th`, so the drag starts from the width on screen: drawn at
          // 120px and moved by an `x` of 30, the column gets 150px.
          const width = press.currentTarget.parentElement!.offsetWidth;
          followDrag(press, (x) => setWidth(width + x));
        };
        const resizeByKey = (event: React.KeyboardEvent<HTMLElement>) => {
          // Without Shift this is `false`, and for a key that isn't listed undefined; both leave
          // the event alone. The key press bubbles up from the header's button to the `th`, whose
          // width is the base: 120px with ArrowLeft becomes 104px.
          const step = event.shiftKey && KEY_STEPS[event.key];
          if (!step || !column.getCanResize()) return;
          event.preventDefault();
          setWidth(event.currentTarget.offsetWidth + step);
        };
        return (
          <TableHead
            key={header.id}
            colSpan={header.colSpan}
            aria-sort={sorted ? ARIA_SORT[sorted] : undefined}
            style={widthOf(column, resized)}
            onKeyDown={resizeByKey}
          >
            {!header.isPlaceholder && <FlexRender header={header} />}
            {column.getCanResize() && (
              <div
                aria-hidden
                className="hover:bg-line-strong active:bg-accent absolute inset-y-0 right-0 w-1 cursor-col-resize touch-none transition-colors select-none pointer-coarse:w-4"
                onPointerDown={startResize}
              />
            )}
          </TableHead>
        );
      })}
    </tr>
  ));
}

interface BodyPartProps<Data extends RowData> {
  rows: readonly Row<Data>[];
  resized: Record<string, number>;
  isFirst: boolean;
}

/** Of thousands of rows, those far from the view are drawn when it comes near them. */
function BodyPart<Data extends RowData>({ rows, resized, isFirst }: BodyPartProps<Data>) {
  const place = useRef<HTMLTableRowElement>(null);
  const isNear = useNearView(place, isFirst);
  // One empty row as tall as the whole part keeps the scroll height, and is the element whose
  // nearness is watched.
  if (!isNear) return <tr ref={place} style={{ height: rows.length * ROW_HEIGHT }} />;
  return rows.map((row) => (
    <TableRow key={row.id} data-state={row.getIsSelected() ? 'selected' : undefined}>
      {row.getAllCells().map((cell) => (
        <TableCell
          key={cell.id}
          style={widthOf(cell.column, resized)}
          className={cn(cell.column.columnDef.meta?.truncate && 'truncate')}
        >
          <FlexRender cell={cell} />
        </TableCell>
      ))}
    </TableRow>
  ));
}

/**
 * The total counts the rows that pass the filter on all pages together; children in a tree aren't
 * counted, since `rows` holds the top level only.
 */
function PagingBar<Data extends RowData>({ table, page }: { table: TableModel<Data>; page: number }) {
  const { t } = useTranslation();
  return (
    <div className="border-line text-muted tabular flex flex-wrap items-center gap-3 border-t px-3 py-2 text-sm">
      <span className="mr-auto">{t('table.total', { total: table.getFilteredRowModel().rows.length })}</span>
      <Button
        type="button"
        variant="outline"
        size="sm"
        disabled={!table.getCanPreviousPage()}
        onClick={() => table.previousPage()}
      >
        {t('table.previous')}
      </Button>
      <span aria-live="polite">{t('table.page', { page, pages: table.getPageCount() })}</span>
      <Button
        type="button"
        variant="outline"
        size="sm"
        disabled={!table.getCanNextPage()}
        onClick={() => table.nextPage()}
      >
        {t('table.next')}
      </Button>
    </div>
  );
}

export function DataTable<Data extends RowData>(props: DataTableProps<Data>) {
  const { className, emptyContent, noBorder, noWrapper, pagination } = props;
  const { t } = useTranslation();
  const table = useTableModel(props);
  // What is left after filtering, sorting, unfolding and paging, in the order of drawing.
  const { rows } = table.getRowModel();
  const resized = table.state.columnSizing;
  // `overflow-clip` rounds the corners without making a scroll container, so with `noWrapper` the
  // head can still stick to an outer one. The model counts pages from 0 and the bar from 1.
  return (
    <div className={cn('w-full', !noBorder && 'border-line-strong overflow-clip rounded-lg border', className)}>
      <Table noWrapper={noWrapper}>
        <TableHeader>
          <Head<Data> table={table} resized={resized} />
        </TableHeader>
        <TableBody>
          {cutIntoListParts(rows).map((part, index) => (
            <BodyPart<Data> key={index} rows={part} resized={resized} isFirst={index === 0} />
          ))}
          {rows.length === 0 && (
            <tr>
              <TableCell colSpan={table.getAllLeafColumns().length} className="text-faint h-[90px] text-center">
                {emptyContent ?? t('common.noResults')}
              </TableCell>
            </tr>
          )}
        </TableBody>
      </Table>
      {pagination && table.getPageCount() > 1 && (
        <PagingBar<Data> table={table} page={table.state.pagination.pageIndex + 1} />
      )}
    </div>
  );
}

interface SortableHeaderProps<Data extends RowData> {
  column: Column<Data>;
  title: string;
  className?: string;
}

/**
 * `toggleSorting` is told whether to sort down: from unsorted or down it goes up, from up it goes
 * down, so a click never leads back to unsorted. The arrow is hidden but keeps its space then, so
 * the header doesn't change its width.
 */
export function SortableHeader<Data extends RowData>({ column, title, className }: SortableHeaderProps<Data>) {
  const sorted = column.getIsSorted();
  const Arrow = sorted === 'desc' ? ArrowDown : ArrowUp;
  return (
    <Button
      type="button"
      variant="ghost"
      className={cn('-mx-1.5 h-6 w-[calc(100%+12px)] justify-start gap-1 rounded-sm px-1.5 [&_svg]:size-3', className)}
      onClick={() => column.toggleSorting(sorted === 'asc')}
    >
      {title}
      <Arrow className={cn(!sorted && 'invisible')} />
    </Button>
  );
}
