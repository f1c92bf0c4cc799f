import type { LabelValueType } from './types.ts';

/** A session stores an applied label as its id, or as id, separator and value ("priority::3"). */
export const VALUE_SEPARATOR = '::';

export type LabelValue = string | number | Date;

interface ParsedLabelEntry {
  id: string;
  rawValue?: string;
  value?: LabelValue;
}

const DECIMAL_NUMBER_REGEX = /^-?\d+(?:\.\d+)?$/;
const ISO_DATE_REGEX = /^\d{4}-\d{2}-\d{2}$/;
const ISO_DATETIME_REGEX = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2})$/;

export function parseLabelEntry(entry: string): ParsedLabelEntry {
  const at = entry.indexOf(VALUE_SEPARATOR);
  if (at < 0) return { id: entry };
  const rawValue = entry.slice(at + VALUE_SEPARATOR.length);
  return { id: entry.slice(0, at), rawValue, value: inferTypedValue(rawValue) };
}

export function extractLabelId(entry: string): string {
  return parseLabelEntry(entry).id;
}

export function inferTypedValue(raw: string): LabelValue {
  return parseInstant(raw) ?? (DECIMAL_NUMBER_REGEX.test(raw) ? Number(raw) : raw);
}

/** Dates are written in UTC, and without a time when it is midnight. */
export function formatLabelEntry(id: string, value?: LabelValue | null): string {
  if (value == null) return id;
  return `${id}${VALUE_SEPARATOR}${value instanceof Date ? formatInstant(value) : value}`;
}

export function validateLabelValue(rawValue: string, valueType: LabelValueType): boolean {
  switch (valueType) {
    case 'string':
    case 'link':
      return true;
    case 'number':
      return DECIMAL_NUMBER_REGEX.test(rawValue);
    case 'date':
      return parseInstant(rawValue) !== undefined;
    default:
      return false;
  }
}

/** The text shown for a stored value; `locale` is the reader's own when absent. */
export function formatDisplayValue(rawValue: string, valueType?: LabelValueType, locale?: string): string {
  if (valueType === 'link') return rawValue.replace(/^https?:\/\/(?:www\.)?/i, '').replace(/\/$/, '');
  const value = valueType === 'string' ? rawValue : inferTypedValue(rawValue);
  if (!(value instanceof Date)) return rawValue;
  const time = ISO_DATETIME_REGEX.test(rawValue) ? ({ hour: '2-digit', minute: '2-digit' } as const) : {};
  const form = { year: 'numeric', month: 'short', day: 'numeric', timeZone: 'UTC', ...time } as const;
  return new Intl.DateTimeFormat(locale, form).format(value);
}

function formatInstant(value: Date): string {
  const text = value.toISOString();
  const time = text.slice(11, 16);
  return time === '00:00' ? text.slice(0, 10) : `${text.slice(0, 10)}T${time}`;
}

function parseInstant(raw: string): Date | undefined {
  const parts = ISO_DATETIME_REGEX.exec(raw)?.slice(1).map(Number);
  if (parts) return parseDateTime(parts);
  if (!ISO_DATE_REGEX.test(raw)) return undefined;
  const date = new Date(`${raw}T00:00:00Z`);
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(raw) ? date : undefined;
}

/** A day past the end of its month carries into the next one, and 24:00 is the next midnight. */
function parseDateTime(parts: number[]): Date | undefined {
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0] = parts;
  const realDay = month >= 1 && month <= 12 && day >= 1 && day <= 31;
  const realTime = minute <= 59 && (hour <= 23 || (hour === 24 && minute === 0));
  if (!realDay || !realTime) return undefined;
  const date = new Date(0);
  // `Date.UTC` would read the years 0 to 99 as 1900 to 1999.
  date.setUTCFullYear(year, month - 1, day);
  date.setUTCHours(hour, minute);
  return date;
}
