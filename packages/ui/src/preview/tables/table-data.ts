/*
 * Holds the shape of a table and the pure functions on it: building one from loosely typed
 * records, formatting cells, sorting, filtering and writing Markdown. Columns refer to row fields
 * by key, and a row may lack some of them. Sorting and filtering work on the raw values through
 * cellText, not on the localised text that formatCell makes for display.
 */
import { isRecord } from '@velto/shared/utils/is-record';

export interface TableColumn {
  key: string;
  label: string;
  type?: string;
}
export type TableRow = Record<string, unknown>;
export interface TableData {
  columns: TableColumn[];
  rows: TableRow[];
}

/**
 * Only null and undefined become empty: 0 gives "0" and false gives "false".
 */
export function cellText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

/** Every cell of a row in view is drawn, also the empty ones, which cost their author nothing. */
export const MAX_COLUMNS = 200;

/** Fields of the block go before those of its file, which may hold the rows alone. */
export function toTableData(block: Record<string, unknown>, file?: unknown): TableData | undefined {
  // A file that is no record is taken as the rows themselves, unless the block brings its own.
  const fields: Record<string, unknown> = { ...(isRecord(file) ? file : { rows: file }), ...block };
  if (!Array.isArray(fields.rows)) return undefined;
  const rows = fields.rows.filter(isRecord);
  // A single row that is no record rejects the whole table, rather than dropping out unnoticed.
  if (rows.length < fields.rows.length) return undefined;
  // Without given columns, the keys of all rows are collected in the order of their first
  // appearance: rows with a, b and then b, c give a, b, c. A column given as a bare name becomes
  // its key.
  const given: Record<string, unknown>[] = Array.isArray(fields.columns)
    ? fields.columns.map((column: unknown) => (isRecord(column) ? column : { key: column }))
    : [...new Set(rows.flatMap(Object.keys))].map((key) => ({ key }));
  const columns = given.map(({ key, label, type }) => ({
    key: cellText(key),
    label: cellText(label ?? key),
    type: cellText(type),
  }));
  return { columns, rows };
}

/**
 * A bare pipe in a value would end its cell and a line break its row, so the one is escaped and
 * the other becomes a space.
 */
export function tableToMarkdown({ columns, rows }: TableData): string {
  const toCell = (value: unknown) => cellText(value).replaceAll('|', '\\|').replaceAll(/\r?\n/g, ' ');
  const lines = [
    columns.map(({ label }) => label),
    columns.map(() => '---'),
    ...rows.map((row) => columns.map(({ key }) => toCell(row[key]))),
  ];
  return lines.map((cells) => `| ${cells.join(' | ')} |`).join('\n');
}

/** A table names no currency, so amounts show none. */
const NUMBER_FORMATS: Record<string, Intl.NumberFormatOptions> = {
  number: { maximumFractionDigits: 10 },
  currency: { minimumFractionDigits: 2, maximumFractionDigits: 2 },
  percent: { style: 'percent', maximumFractionDigits: 2 },
};

/**
 * Looks at own properties only, since a type such as "toString" would otherwise be found on the
 * prototype.
 */
export const isNumeric = ({ type = '' }: TableColumn): boolean => Object.hasOwn(NUMBER_FORMATS, type);

/**
 * Formats a value only if it fits the column's type: 0.256 in a percent column is shown as 25.6
 * percent, while the string "0.256" stays as it is.
 */
export function formatCell(value: unknown, column: TableColumn, locale: string): string {
  if (typeof value === 'number' && isNumeric(column)) return value.toLocaleString(locale, NUMBER_FORMATS[column.type!]);
  if (typeof value === 'boolean' && column.type === 'boolean') return value ? '✓' : '✗';
  const text = cellText(value);
  const isDay = column.type === 'date' && /^\d{4}-\d\d-\d\d$/.test(text) && !Number.isNaN(Date.parse(text));
  // A day is read as midnight in UTC, which west of Greenwich is the day before.
  return isDay ? new Date(text).toLocaleDateString(locale, { dateStyle: 'medium', timeZone: 'UTC' }) : text;
}

export interface TableSort {
  key: string;
  direction: 'ascending' | 'descending';
}

/**
 * Compares digits within text by their value, so "item 2" comes before "item 10".
 */
const collator = new Intl.Collator(undefined, { numeric: true });
const compare = (a: unknown, b: unknown): number =>
  typeof a === 'number' && typeof b === 'number' ? a - b : collator.compare(cellText(a), cellText(b));

/** Empty cells stand last in both directions. */
export function sortRows(rows: TableRow[], { key, direction }: TableSort): TableRow[] {
  // The sign applies to the comparison alone. Emptiness is compared before it and is never
  // reversed.
  const sign = direction === 'ascending' ? 1 : -1;
  const emptiness = (row: TableRow) => Number((row[key] ?? '') === '');
  return rows.toSorted((a, b) => emptiness(a) - emptiness(b) || sign * compare(a[key], b[key]));
}

/**
 * A blank query returns the given array itself, not a copy.
 */
export function filterRows({ columns, rows }: TableData, query: string): TableRow[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return rows;
  return rows.filter((row) => columns.some(({ key }) => cellText(row[key]).toLowerCase().includes(wanted)));
}
