import { i18n } from '@velto/shared/i18n/instance';
import { useSyncExternalStore } from 'react';
import { dayKey, formatDay, formatShortAge } from '../lib/dates.ts';

const MINUTE_MS = 60_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

const tellAll = () => listeners.forEach((tell) => tell());

/** One timer and one listener for all rows. */
function subscribe(listener: () => void): () => void {
  if (listeners.size === 0) {
    timer = setInterval(tellAll, MINUTE_MS);
    i18n.on('languageChanged', tellAll);
  }
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    i18n.off('languageChanged', tellAll);
  };
}

const minuteAndLanguage = () => `${Math.floor(Date.now() / MINUTE_MS)} ${i18n.language}`;

/** A short age such as "7m" that keeps up with the clock and the language. */
export function useAge(time: number | undefined): string | undefined {
  useSyncExternalStore(subscribe, minuteAndLanguage);
  return time ? formatShortAge(time) : undefined;
}

const dayAndLanguage = () => `${dayKey(Date.now())} ${i18n.language}`;

/** "Today" stands over yesterday's chats in a window that was left open overnight, unless it keeps up with the clock. */
export function useDayName(time: number): string {
  useSyncExternalStore(subscribe, dayAndLanguage);
  return formatDay(time, i18n.language);
}
