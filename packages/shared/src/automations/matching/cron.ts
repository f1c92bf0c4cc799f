import { Cron } from 'croner';

const MINUTE_MS = 60_000;
const MAX_REMEMBERED = 1000;

/** Nothing is due from the minute `from` on until `next`. */
interface Outlook {
  from: number;
  next: number;
}

/** Finding a run in a time zone is slow, and every handler asks for every schedule in every minute. */
const outlooks = new Map<string, Outlook>();

/** Whether the schedule is due in the minute of `now`. One that can't be read never is. */
export function matchesCron(expression: string, timezone?: string, now = Date.now()): boolean {
  const minute = now - (now % MINUTE_MS);
  // The machine's own zone changes with its place.
  const key = `${timezone || new Date(now).getTimezoneOffset()} ${expression}`;
  let outlook = outlooks.get(key);
  if (!outlook || minute < outlook.from || minute > outlook.next) {
    outlook = { from: minute, next: findRun(expression, timezone, minute) };
    if (outlooks.size >= MAX_REMEMBERED) outlooks.clear();
    outlooks.set(key, outlook);
  }
  return outlook.next === minute;
}

function findRun(expression: string, timezone: string | undefined, minute: number): number {
  try {
    const schedule = new Cron(expression, { mode: '5-part', timezone: timezone || undefined });
    return schedule.nextRun(new Date(minute - 1000))?.getTime() ?? Infinity;
  } catch (error) {
    console.error('[matchesCron] Error:', error);
    return Infinity;
  }
}
