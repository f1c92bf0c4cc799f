/*
 * Formats durations, token counts and dollar amounts, choosing unit and precision by size.
 */
import { formatDecimal, formatDollars, formatNumber, formatTime } from '../../../../lib/figures.ts';

/** `toFixed` alone rounds 1.005 down, since no double is exactly that. */
export const roundHalfUp = (value: number): number => Math.round(Number(value.toPrecision(12)));
/**
 * 1.005 at two decimals becomes 100.49999999999999, is cleaned to 100.5, rounds to 101 and gives
 * 1.01.
 */
const rounded = (value: number, decimals: number) => roundHalfUp(value * 10 ** decimals) / 10 ** decimals;

export function fmtMs(ms: number): string {
  if (ms < 1000) return formatTime(ms, 'millisecond');
  const decimals = ms < 10_000 ? 1 : 0;
  if (ms < 60_000) return formatTime(rounded(ms / 1000, decimals), 'second', decimals);
  // Rounds to whole seconds before splitting, so 119,600 ms becomes two minutes and not one minute
  // and 60 seconds.
  const seconds = Math.round(ms / 1000);
  const minutes = formatTime(Math.floor(seconds / 60), 'minute');
  return seconds % 60 === 0 ? minutes : `${minutes} ${formatTime(seconds % 60, 'second')}`;
}

const fixed = (value: number, decimals: number) => formatDecimal(rounded(value, decimals), decimals);

export function fmtTok(tokens: number): string {
  if (tokens < 1000) return String(tokens);
  if (tokens < 1_000_000) return `${fixed(tokens / 1000, tokens < 10_000 ? 1 : 0)}k`;
  return `${fixed(tokens / 1_000_000, 1)}M`;
}

export function fmtCost(usd: number): string {
  // Amounts under a cent get four decimals, so 0.0042 doesn't shrink to zero.
  const decimals = usd >= 0.01 ? 2 : 4;
  return usd > 0 ? formatDollars(rounded(usd, decimals), decimals) : formatDollars(0, 0);
}

export const grouped = (count: number): string => formatNumber(count, { useGrouping: true });

/** Empty while no time has passed. */
export function fmtElapsed(seconds = 0): string {
  if (seconds <= 0) return '';
  const whole = Math.floor(seconds);
  if (whole < 60) return formatTime(whole, 'second');
  // Pads a single digit: 65.9 seconds is cut to 65 and shown as one minute and `05`.
  const rest = formatTime(whole % 60, 'second').replace(/^\d(?!\d)/, '0$&');
  return `${formatTime(Math.floor(whole / 60), 'minute')} ${rest}`;
}
