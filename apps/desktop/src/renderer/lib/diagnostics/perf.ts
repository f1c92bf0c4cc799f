/*
 * Times one session switch at a time and keeps the latest finished ones for statistics. A start
 * fills `open`, marks add to it with the time since the start, and the end moves it into `recent`.
 * Marks and ends for another session, or while tracking is off, are ignored.
 */
import { scopedLogger } from './logger.ts';

const MAX_RECENT_METRICS = 50;

interface SessionSwitchMetric {
  sessionId: string;
  startTime: number;
  marks: { name: string; elapsed: number }[];
  endTime: number;
  duration: number;
}

const log = scopedLogger('perf');
let isEnabled = false;
let open: Omit<SessionSwitchMetric, 'endTime' | 'duration'> | undefined;
let recent: SessionSwitchMetric[] = [];

const logStep = (sessionId: string, name: string, elapsed: number): void =>
  log.info(`${sessionId.slice(0, 8)}... ${name}: ${elapsed.toFixed(1)}ms`);

/** In debug mode: how long it takes from the click on a row until its chat is drawn. */
export const rendererPerf = {
  init(isDebug: boolean): void {
    // Switching it off keeps what was recorded; only clear() empties it.
    isEnabled = isDebug;
    if (isDebug) log.info('Renderer performance tracking enabled');
  },

  isEnabled: (): boolean => isEnabled,

  /** Only the switch that began last can end. */
  startSessionSwitch(sessionId: string): void {
    if (!isEnabled) return;
    // Replaces a switch that hasn't ended, which then never reaches `recent`.
    open = { sessionId, startTime: performance.now(), marks: [] };
    logStep(sessionId, 'session-list.tap', 0);
  },

  markSessionSwitch(sessionId: string, name: string): void {
    if (!isEnabled || open?.sessionId !== sessionId) return;
    const elapsed = performance.now() - open.startTime;
    open.marks.push({ name, elapsed });
    logStep(sessionId, name, elapsed);
  },

  endSessionSwitch(sessionId: string): number | undefined {
    if (!isEnabled || open?.sessionId !== sessionId) return undefined;
    const endTime = performance.now();
    const duration = endTime - open.startTime;
    const steps = open.marks.map(({ name, elapsed }) => `${name}:${Math.round(elapsed)}ms`).join(' → ');
    // Builds a new array and cuts from the front, so the oldest metric goes once there are more
    // than 50.
    recent = [...recent, { ...open, endTime, duration }].slice(-MAX_RECENT_METRICS);
    open = undefined;
    log.info(`Session switch complete: ${duration.toFixed(1)}ms${steps && ` (${steps})`}`);
    return duration;
  },

  getRecentMetrics: (): SessionSwitchMetric[] => [...recent],

  getStats() {
    const durations = recent.map(({ duration }) => duration).toSorted((a, b) => a - b);
    const count = durations.length;
    if (count === 0) return undefined;
    // With 10 durations, 0.5 picks index 5 and 0.95 index 9. A share of 1 would give index 10,
    // past the end, hence the cap at `count - 1`.
    const at = (share: number) => durations[Math.min(count - 1, Math.floor(count * share))]!;
    // Without a start value, reduce throws on an empty array, so the return for a count of 0 must
    // come first.
    const avgMs = durations.reduce((sum, duration) => sum + duration) / count;
    return { count, avgMs, p50Ms: at(0.5), p95Ms: at(0.95), minMs: at(0), maxMs: at(1) };
  },

  clear(): void {
    open = undefined;
    recent = [];
  },
};
