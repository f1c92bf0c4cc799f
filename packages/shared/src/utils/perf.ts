/*
 * Times operations and keeps the results in memory for the life of the process. A timer from start
 * or span ends in record, which works out the duration and passes it to logMetric; that drops it
 * or adds it to the recent list, the statistics by name, the callback and the diagnostic output.
 * Whether tracking is on is asked when a timer ends, not when it starts, and callers get their
 * duration either way.
 */
import { isDebugEnabled, safeStringify, writeDiagnostic } from './debug.ts';

export interface PerfMark {
  name: string;
  time: number;
  elapsed: number;
}

type PerfMetadata = Record<string, unknown>;

/**
 * Times are in milliseconds on the clock of performance.now, which does not count from a calendar
 * date.
 */
export interface PerfMetric {
  name: string;
  startTime: number;
  endTime: number;
  duration?: number;
  marks: PerfMark[];
  metadata?: PerfMetadata;
}

export interface PerfStats {
  count: number;
  totalMs: number;
  minMs: number;
  maxMs: number;
  avgMs: number;
  p50Ms: number;
  p95Ms: number;
}

interface PerfSettings {
  enabled: boolean;
  minDurationMs: number;
  onMetric?: (metric: PerfMetric) => void;
}

export interface PerfSpan {
  mark(name: string): void;
  setMetadata(key: string, value: unknown): void;
  elapsed(): number;
  end(): number;
}

export const MAX_RECENT_METRICS = 1000;
/**
 * Percentiles look at this many of the latest durations of a name; count, total, minimum, maximum
 * and average cover all since the last clearing.
 */
const STATS_WINDOW = 100;

const settings: PerfSettings = { enabled: false, minDurationMs: 0 };
const recent: PerfMetric[] = [];
const statistics = new Map<string, PerfStats & { durations: number[] }>();

const now = () => performance.now();

export function start(name: string, metadata?: PerfMetadata): () => number {
  const startTime = now();
  // Each call of the returned function records once more, always from the same start. The metadata
  // is passed on as it is, not copied as in span.
  return () => record({ name, startTime, endTime: now(), marks: [], metadata });
}

export function span(name: string, metadata?: PerfMetadata): PerfSpan {
  const startTime = now();
  const marks: PerfMark[] = [];
  // A copy, so that setMetadata does not write into the caller's object.
  const own: PerfMetadata = { ...metadata };
  const elapsed = () => now() - startTime;
  return {
    mark(markName) {
      const time = now();
      marks.push({ name: markName, time, elapsed: time - startTime });
    },
    setMetadata(key, value) {
      own[key] = value;
    },
    elapsed,
    end() {
      // Marks and metadata are copied at the end, so a span that is used further does not change
      // what was recorded.
      const metadataOrNone = Object.keys(own).length > 0 ? { ...own } : undefined;
      return record({ name, startTime, endTime: now(), marks: [...marks], metadata: metadataOrNone });
    },
  };
}

/** A failed operation is recorded too: how long a failure takes is often what one looks for. */
export async function measure<T>(name: string, operation: () => Promise<T>, metadata?: PerfMetadata): Promise<T> {
  const stop = start(name, metadata);
  try {
    return await operation();
  } finally {
    stop();
  }
}

export function measureSync<T>(name: string, operation: () => T, metadata?: PerfMetadata): T {
  const stop = start(name, metadata);
  try {
    return operation();
  } finally {
    stop();
  }
}

export function configurePerfTracking(changes: Partial<PerfSettings>): void {
  Object.assign(settings, changes);
}

export function setPerfEnabled(enabled: boolean): void {
  settings.enabled = enabled;
}

/**
 * Debug mode switches tracking on by itself, even after setPerfEnabled(false).
 */
export function isPerfEnabled(): boolean {
  return settings.enabled || isDebugEnabled();
}

/**
 * The list is a copy, but the metrics in it are the stored ones.
 */
export function getRecentMetrics(): PerfMetric[] {
  return [...recent];
}

/**
 * Leaves out the raw durations, which serve only to work out the percentiles.
 */
export function getStats(): Map<string, PerfStats> {
  return new Map([...statistics].map(([name, { durations: _durations, ...stats }]) => [name, stats]));
}

export function clearMetrics(): void {
  recent.length = 0;
  statistics.clear();
}

export function formatMetric(metric: PerfMetric): string {
  const { name, duration, marks, metadata } = metric;
  const time = duration === undefined ? 'N/A' : `${duration.toFixed(2)}ms`;
  const steps = marks.map((mark) => `${mark.name}:${mark.elapsed.toFixed(1)}ms`).join(' → ');
  const details = metadata && Object.keys(metadata).length > 0 ? ` ${safeStringify(metadata)}` : '';
  return `${new Date().toISOString()} [PERF] ${name}: ${time}${steps && ` (${steps})`}${details}`;
}

export function formatStatsSummary(): string {
  if (statistics.size === 0) return 'No performance metrics collected';
  const row = (name: string, count: string, times: string[]) =>
    name.padEnd(40) + count.padStart(8) + times.map((time) => time.padStart(10)).join('');
  // The names that took the most time in total come first, so a quick operation that runs often
  // can stand above a slow one.
  const rows = [...statistics]
    .toSorted(([, a], [, b]) => b.totalMs - a.totalMs)
    .map(([name, stats]) =>
      row(
        name,
        String(stats.count),
        [stats.avgMs, stats.p50Ms, stats.p95Ms].map((time) => `${time.toFixed(1)}ms`),
      ),
    );
  const rule = '─'.repeat(80);
  return ['Performance Summary:', rule, row('Operation', 'Count', ['Avg', 'P50', 'P95']), rule, ...rows, rule].join(
    '\n',
  );
}

export const perf = {
  start,
  span,
  measure,
  measureSync,
  getStats,
  getRecentMetrics,
  clearMetrics,
  formatStatsSummary,
  configure: configurePerfTracking,
  setEnabled: setPerfEnabled,
  isEnabled: isPerfEnabled,
};

function record(metric: PerfMetric): number {
  const duration = metric.endTime - metric.startTime;
  logMetric({ ...metric, duration });
  return duration;
}

function logMetric(metric: PerfMetric): void {
  if (!isPerfEnabled()) return;
  const { duration } = metric;
  // Short operations leave no trace at all, so the statistics describe only those that reached the
  // minimum.
  if (duration !== undefined && duration < settings.minDurationMs) return;
  recent.push(metric);
  if (recent.length > MAX_RECENT_METRICS) recent.shift();
  if (duration !== undefined) updateAggregatedStats(metric.name, duration);
  // Runs within the call that ends the timer, so a slow callback holds up the measured code's
  // caller.
  settings.onMetric?.(metric);
  if (duration !== undefined) writeDiagnostic(`${formatMetric(metric)}\n`);
}

function updateAggregatedStats(name: string, duration: number): void {
  const before = statistics.get(name);
  const count = (before?.count ?? 0) + 1;
  const totalMs = (before?.totalMs ?? 0) + duration;
  // The new duration goes last and the oldest falls out at the front, so the list must stay in
  // order of arrival; sorting is done on a copy.
  const durations = [...(before?.durations ?? []), duration].slice(-STATS_WINDOW);
  const sorted = durations.toSorted((a, b) => a - b);
  // With 100 durations the share 0.95 picks index 95, the 96th smallest; with two, 0.5 picks index
  // 1, the larger one.
  const percentile = (share: number) => sorted[Math.floor(sorted.length * share)] ?? duration;
  statistics.set(name, {
    count,
    totalMs,
    minMs: Math.min(before?.minMs ?? Infinity, duration),
    maxMs: Math.max(before?.maxMs ?? 0, duration),
    avgMs: totalMs / count,
    p50Ms: percentile(0.5),
    p95Ms: percentile(0.95),
    durations,
  });
}
