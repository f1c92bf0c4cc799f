/*
 * Fixes which table features a data table has and derives the column, row and table types from
 * that one object. A feature added or removed here therefore changes both what a model does at run
 * time and which options and methods the types allow.
 */
import * as Table from '@tanstack/react-table';

interface ColumnLook {
  /** Takes the width that the other columns leave. */
  fillWidth?: boolean;
  /**
   * Clips the cell's text. With `fillWidth` and no `maxWidth`, the cell also gets a maximum width
   * of 0.
   */
  truncate?: boolean;
  /**
   * A CSS length, which still limits the column after the user has resized it.
   */
  maxWidth?: string;
}

export const TABLE_FEATURES = Table.tableFeatures({
  columnFilteringFeature: Table.columnFilteringFeature,
  globalFilteringFeature: Table.globalFilteringFeature,
  rowSortingFeature: Table.rowSortingFeature,
  rowExpandingFeature: Table.rowExpandingFeature,
  rowPaginationFeature: Table.rowPaginationFeature,
  rowSelectionFeature: Table.rowSelectionFeature,
  columnSizingFeature: Table.columnSizingFeature,
  columnResizingFeature: Table.columnResizingFeature,
  filteredRowModel: Table.createFilteredRowModel(),
  sortedRowModel: Table.createSortedRowModel(),
  expandedRowModel: Table.createExpandedRowModel(),
  paginatedRowModel: Table.createPaginatedRowModel(),
  // A filter that is named but not listed here would let every row pass.
  filterFns: Table.filterFns,
  sortFns: Table.sortFns,
  columnMeta: Table.metaHelper<ColumnLook>(),
});

type Features = typeof TABLE_FEATURES;
export type RowData = Table.RowData;
export type ColumnDef<Data extends RowData> = Table.ColumnDef<Features, Data>;
export type Column<Data extends RowData> = Table.Column<Features, Data>;
export type Row<Data extends RowData> = Table.Row<Features, Data>;
export type TableModel<Data extends RowData> = Table.Table<Features, Data>;
