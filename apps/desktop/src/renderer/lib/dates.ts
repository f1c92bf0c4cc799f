import { getDateLocale } from '@velto/shared/i18n/date-locale';
import { i18n } from '@velto/shared/i18n/instance';
import { formatTime } from './figures.ts';

const startOfDay = (time: number): number => new Date(time).setHours(0, 0, 0, 0);
const DAY_MS = 86_400_000;

/** Groups sessions by local day; the text is stable, since it names a collapsed group in the store. */
export const dayKey = (time = 0): string => new Date(startOfDay(time)).toISOString();

const dateFormats = new Map<string, Intl.DateTimeFormat>();

/** Making a format takes a hundred times as long as using it. */
export function dateFormat(locale: string, options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify([locale, options, new Date().getTimezoneOffset()]);
  if (!dateFormats.has(key)) dateFormats.set(key, new Intl.DateTimeFormat(locale, options));
  return dateFormats.get(key)!;
}

/** "Today", "Yesterday", a weekday of the last days, else the date. */
export function formatDay(time: number, language: string, now = Date.now()): string {
  const locale = getDateLocale(language);
  // The day stands as a heading, where languages that write weekdays small still begin large.
  const asHeading = (text: string) => text.charAt(0).toLocaleUpperCase(locale) + text.slice(1);
  const days = Math.round((startOfDay(now) - startOfDay(time)) / DAY_MS);
  if (days < 2) return asHeading(new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(-days, 'day'));
  if (days < 7) return asHeading(dateFormat(locale, { weekday: 'long' }).format(time));
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear();
  const year = isThisYear ? {} : ({ year: 'numeric' } as const);
  return dateFormat(locale, { day: 'numeric', month: 'long', ...year }).format(time);
}

const UNITS: readonly [key: string, seconds: number][] = [
  ['years', 31_536_000],
  ['months', 2_592_000],
  ['weeks', 604_800],
  ['days', 86_400],
  ['hours', 3600],
  ['minutes', 60],
];

/** The translation key and the count of a short age such as "7m". */
function shortAge(time: number, now = Date.now()): { key: string; count: number } {
  const seconds = Math.max(0, Math.floor((now - time) / 1000));
  const unit = UNITS.find(([, size]) => seconds >= size);
  return unit
    ? { key: `time.compact.${unit[0]}`, count: Math.floor(seconds / unit[1]) }
    : { key: 'time.compact.seconds', count: seconds };
}

/** A scrolling list asks for the same few ages again and again, and a plural is slow to translate. */
const shortAges = new Map<string, string>();

export function formatShortAge(time: number, now = Date.now()): string {
  const { key, count } = shortAge(time, now);
  const name = `${i18n.language} ${key} ${count}`;
  if (!shortAges.has(name)) shortAges.set(name, i18n.t(key, { count }));
  return shortAges.get(name)!;
}

/** "45s", "1:02"; minutes are not folded into hours. */
export function formatElapsed(seconds: number): string {
  if (seconds < 60) return formatTime(seconds, 'second');
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** "5 minutes ago"; days are the largest unit. */
export function formatRelativeTime(time: number | undefined, now = Date.now()): string {
  if (!time) return i18n.t('common.never');
  const minutes = Math.floor((now - time) / 60_000);
  if (minutes < 1) return i18n.t('common.justNow');
  const words = new Intl.RelativeTimeFormat(getDateLocale(i18n.language));
  if (minutes < 60) return words.format(-minutes, 'minute');
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? words.format(-hours, 'hour') : words.format(-Math.floor(hours / 24), 'day');
}
