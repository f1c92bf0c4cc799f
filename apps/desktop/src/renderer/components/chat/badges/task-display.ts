/*
 * Turns elapsed seconds and task ids into short text and decides how long ended tasks stay listed.
 * The functions are pure; the caller passes in the current time.
 */
import type { BackgroundTask } from '../../../atoms/sessions/background-tasks.ts';
import { formatTime } from '../../../lib/figures.ts';

export const TERMINAL_LINGER_MS = 8000;
export const ORPHANED_LINGER_MS = 20_000;

export function formatElapsed(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  const [inSeconds, inMinutes] = [formatTime(seconds % 60, 'second'), formatTime(minutes % 60, 'minute')];
  if (minutes < 1) return inSeconds;
  // Two units at most: 3661 seconds are 61 minutes, hence 1h 1m with the last second dropped, and
  // 120 gives 2m without a zero.
  if (minutes < 60) return seconds % 60 ? `${inMinutes} ${inSeconds}` : inMinutes;
  const inHours = formatTime(Math.floor(minutes / 60), 'hour');
  return minutes % 60 ? `${inHours} ${inMinutes}` : inHours;
}

export const shortenId = (id: string): string => (id.length > 8 ? `${id.slice(0, 8)}...` : id);

/** The same list when nothing has expired, so that nothing is redrawn. */
export function withoutExpired(tasks: readonly BackgroundTask[], now: number): readonly BackgroundTask[] {
  // A missing completedAt counts as now, so the age is 0 and the task stays. The limit itself is
  // excluded: at 8000 ms a completed task goes.
  const kept = tasks.filter(
    ({ status, completedAt = now }) =>
      status === 'running' || now - completedAt < (status === 'orphaned' ? ORPHANED_LINGER_MS : TERMINAL_LINGER_MS),
  );
  return kept.length === tasks.length ? tasks : kept;
}
