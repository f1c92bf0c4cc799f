import { matchesCron } from '@velto/shared/automations/matching/cron';
import { SchedulerService } from '@velto/shared/automations/system/scheduler';

const ZONES = ['Europe/Budapest', 'America/New_York', 'Australia/Sydney'];
const MINUTES = 365 * 24 * 60;

/**
 * Each with its runs in 2026, counted from the calendar. The clocks of all three zones change between 02:00 and 03:00.
 */
const RUNS_A_YEAR = {
  '0 9 * * 1-5': 261,
  '30 2 * * *': 365,
  '30 1 * * *': 365,
  '30 14 1 * *': 12,
  '0 */6 * * *': 365 * 4,
  '15 * * * *': 365 * 24,
};

/** A year on a simulated clock, whose timers come a millisecond early or late now and then. */
export default async function run(): Promise<string[]> {
  const schedules = ZONES.flatMap((zone) =>
    Object.entries(RUNS_A_YEAR).map(([cron, expected]) => ({ zone, cron, expected, runs: 0 })),
  );
  let ticks = 0;
  const scheduler = new SchedulerService(({ timestamp }) => {
    const now = Date.parse(timestamp);
    ticks++;
    for (const schedule of schedules) {
      // Each zone's own year: all of them are at their winter or summer time at both of its ends.
      if (matchesCron(schedule.cron, schedule.zone, now - offsetAtNewYear(schedule.zone))) schedule.runs++;
    }
  });
  simulateYear(scheduler);
  if (ticks !== MINUTES) throw new Error(`${ticks} ticks in ${MINUTES} minutes`);
  const wrong = schedules.filter(({ runs, expected }) => runs !== expected);
  if (wrong.length > 0) throw new Error(`Not once for each due minute: ${JSON.stringify(wrong)}`);
  return [`${schedules.length} schedules in ${ZONES.length} zones, ${ticks} minutes: each due minute fired once`];
}

const HOURS_AHEAD = [1, -5, 11];
const offsetAtNewYear = (zone: string) => HOURS_AHEAD[ZONES.indexOf(zone)]! * 3_600_000;

function simulateYear(scheduler: SchedulerService): void {
  let now = Date.parse('2025-12-31T23:59:30Z');
  let timer = { at: now, fire: () => {} };
  const realNow = Date.now;
  const realTimer = setTimeout;
  Date.now = () => now;
  const setTimer = (fire: () => void, delay: number) => ({ unref: () => void (timer = { at: now + delay, fire }) });
  globalThis.setTimeout = setTimer as unknown as typeof setTimeout;
  try {
    scheduler.start();
    for (let wake = 0; timer.at < Date.parse('2027-01-01T00:00Z'); wake++) {
      now = Math.max(now, timer.at + (wake % 3) - 1);
      timer.fire();
    }
  } finally {
    Date.now = realNow;
    globalThis.setTimeout = realTimer;
  }
}
