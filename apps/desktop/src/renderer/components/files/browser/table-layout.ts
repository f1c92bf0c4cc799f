/* oxlint-disable velto-agent/no-localstorage -- the key of a stored layout has another form than those of lib/storage.ts */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { isRecord } from '@velto/shared/utils/is-record';
import { sortRows, type Sorting } from '../../../lib/table-columns.ts';
import { byExtension, byOrigin, kindLabel, ownName } from '../../../lib/workspace-files.ts';

/**
 * The one list of columns: the type of their ids, the check of stored ids and the sort values in
 * `sortFiles` all follow from its keys. A column added here fails to compile until `sortFiles` has
 * a value for it.
 */
export const COLUMNS = {
  name: { titleKey: 'common.name', width: 320 },
  kind: { titleKey: 'common.type', width: 120 },
  origin: { titleKey: 'files.groupOrigin', width: 120 },
  size: { titleKey: 'files.colSize', width: 100 },
  date: { titleKey: 'sidebar.groupByDate', width: 130 },
};
export type ColumnId = keyof typeof COLUMNS;

export const COLUMN_IDS = Object.keys(COLUMNS) as ColumnId[];

export interface TableLayout {
  sorting: Sorting<ColumnId>;
  columnVisibility: Partial<Record<ColumnId, boolean>>;
  columnOrder: ColumnId[];
  columnSizing: Partial<Record<ColumnId, number>>;
}

export const isColumnId = (id: unknown): id is ColumnId => COLUMN_IDS.includes(id as ColumnId);

/**
 * A sort entry counts only if it names a column that still exists, so a stored sort by a removed
 * column is dropped.
 */
const isSort = (sort: unknown): sort is Sorting<ColumnId>[number] =>
  isRecord(sort) && isColumnId(sort.id) && typeof sort.desc === 'boolean';
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';
/**
 * Zero, negative numbers and NaN all fail the comparison.
 */
const isWidth = (value: unknown): value is number => typeof value === 'number' && value > 0;

/**
 * Bad items are dropped one by one and the good ones keep their order; anything but an array gives
 * an empty list.
 */
const listOf = <Item>(list: unknown, isItem: (item: unknown) => item is Item): Item[] =>
  Array.isArray(list) ? list.filter(isItem) : [];

/**
 * Keeps the entries whose value passes: widths of { name: 200, size: -5 } become { name: 200 }.
 */
function byColumn<Value>(record: unknown, isValue: (value: unknown) => value is Value) {
  const entries = Object.entries(isRecord(record) ? record : {});
  return Object.fromEntries(entries.filter(([, value]) => isValue(value))) as Partial<Record<ColumnId, Value>>;
}

/** By hand, since loading a schema library for this would delay the first screen. */
function toLayout(stored: Record<string, unknown>): TableLayout {
  return {
    sorting: listOf(stored.sorting, isSort),
    columnVisibility: byColumn(stored.columnVisibility, isFlag),
    columnOrder: listOf(stored.columnOrder, isColumnId),
    columnSizing: byColumn(stored.columnSizing, isWidth),
  };
}

/**
 * Nothing stored reads as an empty object and so as an empty layout.
 */
export function readLayout(storageKey: string): TableLayout {
  try {
    return toLayout(JSON.parse(localStorage.getItem(`velto.filesTable.${storageKey}`) ?? '{}'));
  } catch {
    // Reached by text that is no JSON, by a storage that throws, and by a stored null, whose
    // fields can't be read.
    return toLayout({});
  }
}

export function writeLayout(storageKey: string, layout: TableLayout): void {
  try {
    localStorage.setItem(`velto.filesTable.${storageKey}`, JSON.stringify(layout));
  } catch {
    // The table goes on with what it holds.
  }
}

export function sortFiles(files: WorkspaceFile[], sorting: Sorting<ColumnId>): WorkspaceFile[] {
  // Hands back the same array, not a copy, so the caller must not change it in place.
  if (sorting.length === 0) return files;
  const valueOf: Record<ColumnId, (file: WorkspaceFile) => string | number> = {
    name: ownName,
    kind: byExtension(kindLabel),
    origin: byOrigin(),
    size: ({ size }) => size,
    // A file without a time sorts as the oldest.
    date: ({ mtime }) => mtime ?? 0,
  };
  return sortRows(files, sorting, (file, id) => valueOf[id](file));
}
