let last = 0;

/** Milliseconds since the epoch that never go backwards, so that messages keep their order when the clock is set. */
export function monotonic(): number {
  last = Math.max(last, Date.now());
  return last;
}
