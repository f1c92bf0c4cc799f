import { getDateLocale } from '@velto/shared/i18n/date-locale';
import { i18n } from '@velto/shared/i18n/instance';

const formats = new Map<string, Intl.NumberFormat>();

/** In the user's language. Formats are kept: making one takes a hundred times as long as using it. */
export function formatNumber(value: number, options: Intl.NumberFormatOptions): string {
  const locale = getDateLocale(i18n.language);
  const key = JSON.stringify([locale, options]);
  if (!formats.has(key)) formats.set(key, new Intl.NumberFormat(locale, { useGrouping: false, ...options }));
  return formats.get(key)!.format(value);
}

const digits = (decimals: number) => ({ minimumFractionDigits: decimals, maximumFractionDigits: decimals });

export const formatDecimal = (value: number, decimals: number): string => formatNumber(value, digits(decimals));

export const formatDollars = (usd: number, decimals: number): string =>
  formatNumber(usd, { style: 'currency', currency: 'USD', currencyDisplay: 'narrowSymbol', ...digits(decimals) });

/** "5s", "5 Sek.", "5 秒". The narrowest form of several languages is the English one. */
export function formatTime(value: number, unit: 'millisecond' | 'second' | 'minute' | 'hour', decimals = 0): string {
  const unitDisplay = getDateLocale(i18n.language).startsWith('en') ? 'narrow' : 'short';
  return formatNumber(value, { style: 'unit', unit, unitDisplay, ...digits(decimals) });
}

export const formatDuration = (ms: number): string =>
  ms < 1000 ? formatTime(ms, 'millisecond') : formatTime(ms / 1000, 'second', 1);
