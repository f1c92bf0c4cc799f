import { createLogger } from '../../utils/debug.ts';

const log = createLogger('scheduler');

const MINUTE_MS = 60_000;
/** A clock that is set back by more than this was wrong before, and the schedules must not wait for it to catch up. */
const MAX_REPEATED_MINUTES = 180;
const MAX_REMEMBERED = 2 * MAX_REPEATED_MINUTES;

const minuteOf = (time: number) => Math.floor(time / MINUTE_MS);

const DAY_NAMES = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'] as const;

/** One reading of the clock; all but `timestamp` is local time. */
export interface TickInfo {
  /** ISO 8601, in UTC. */
  timestamp: string;
  /** As "09:05". */
  localTime: string;
  hour: number;
  minute: number;
  /** 0 is Sunday. */
  dayOfWeek: number;
  dayName: (typeof DAY_NAMES)[number];
}

const tickInfoOf = (now: Date): TickInfo => ({
  timestamp: now.toISOString(),
  localTime: now.toTimeString().slice(0, 5),
  hour: now.getHours(),
  minute: now.getMinutes(),
  dayOfWeek: now.getDay(),
  dayName: DAY_NAMES[now.getDay()]!,
});

/** Node reads the machine's time zone once. People travel, and a change of this variable has it read again. */
function catchUpWithTimeZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ;
}

/** Calls back once in every minute, at its start. */
export class SchedulerService {
  readonly #onTick: (tick: TickInfo) => void;
  #timer?: NodeJS.Timeout;
  /**
   * In the order of the calls. A clock that is set back comes by them once more; one that was ahead for a moment has
   * left out those between.
   */
  #called: number[] = [];

  constructor(onTick: (tick: TickInfo) => void) {
    this.#onTick = onTick;
  }

  start(): void {
    if (this.#timer) return;
    // An earlier run of the application may have handled the minute that has begun.
    this.#called = [minuteOf(Date.now())];
    this.#waitForNextMinute(Date.now());
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  /** An interval would keep the offset of a timer that came early, or of a machine that slept. */
  #waitForNextMinute(now: number): void {
    this.#timer = setTimeout(() => this.#wake(), MINUTE_MS - (now % MINUTE_MS)).unref();
  }

  #wake(): void {
    const now = Date.now();
    this.#waitForNextMinute(now);
    const minute = minuteOf(now);
    if (this.#called.at(-1)! - minute > MAX_REPEATED_MINUTES)
      this.#called = this.#called.filter((one) => one <= minute);
    if (this.#called.includes(minute)) return;
    this.#called = [...this.#called, minute].slice(-MAX_REMEMBERED);
    catchUpWithTimeZone();
    try {
      this.#onTick(tickInfoOf(new Date(now)));
    } catch (error) {
      log.error('[SchedulerService] Tick failed:', error);
    }
  }
}
