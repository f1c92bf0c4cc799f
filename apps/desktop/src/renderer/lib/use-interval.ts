import { useEffect, useState } from 'react';
import { useLatest } from './use-latest.ts';

/** Rests while no pace is given. */
export function useInterval(act: () => void, everyMs: number | undefined): void {
  const latest = useLatest(act);
  useEffect(() => {
    if (everyMs === undefined) return undefined;
    const timer = setInterval(() => latest()(), everyMs);
    return () => clearInterval(timer);
  }, [latest, everyMs]);
}

/** The time as of the last tick. */
export function useNow(everyMs: number | undefined): number {
  const [now, setNow] = useState(Date.now);
  useInterval(() => setNow(Date.now()), everyMs);
  return now;
}
