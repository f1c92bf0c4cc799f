import { useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import { formatShortAge } from '../../../../lib/dates.ts';

const MINUTE_MS = 60_000;
const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** One timer for all rows. */
function everyMinute(listener: () => void): () => void {
  if (listeners.size === 0) timer = setInterval(() => listeners.forEach((tell) => tell()), MINUTE_MS);
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

const currentMinute = () => Math.floor(Date.now() / MINUTE_MS);

/** A short age such as "7m" that keeps up with the clock and the language. */
export function useAge(time: number | undefined): string | undefined {
  useTranslation();
  useSyncExternalStore(everyMinute, currentMinute);
  return time ? formatShortAge(time) : undefined;
}
