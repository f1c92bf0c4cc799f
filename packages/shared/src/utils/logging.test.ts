/*
 * Checks what the debug logger and the timings write, without touching the real error stream or
 * the real clock. A spy on `process.stderr.write` collects the output in `lines`, and `load` gives
 * a test its own copies of both modules under a chosen environment. Durations come from a mocked
 * `performance.now`, so the expected figures are exact.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

// Both modules can only be switched on for the rest of a process, so each test loads its own.
async function load(environment: Record<string, string | undefined>) {
  // Without the reset, the imports below would return the modules of an earlier test, perhaps
  // switched on. The variables are set before the import, so that code which runs on loading sees
  // them.
  vi.resetModules();
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  return { ...(await import('./debug.ts')), ...(await import('./perf.ts')) };
}

let lines: string[];
beforeEach(() => {
  lines = [];
  // `push` returns the new length, so the comparison yields the `true` that a successful `write`
  // would.
  vi.spyOn(process.stderr, 'write').mockImplementation((text) => lines.push(String(text)) > 0);
});
afterEach(() => {
  // Done here and not in the test that fakes the time, as a failed expectation there would skip
  // it.
  vi.useRealTimers();
  // Test files share their modules: the next one must not find these switched on.
  vi.resetModules();
});

const TIME = '2025-03-01T09:30:00.000Z';

describe('the debug logger', () => {
  it('is silent unless the variable is exactly 1, or in JSON-only mode', async () => {
    // "true" is not "1", so the first message must stay silent.
    const logger = await load({ VELTO_DEBUG: 'true', VELTO_CLI_JSON_ONLY: undefined });
    logger.debug('silent');
    logger.enableDebug();
    // Set after loading and after `enableDebug`, and taken back below: the mode has to be read at
    // each call, and it silences even errors.
    vi.stubEnv('VELTO_CLI_JSON_ONLY', '1');
    logger.createLogger('x').error('silent');
    expect(lines).toEqual([]);
    vi.stubEnv('VELTO_CLI_JSON_ONLY', undefined);
    logger.debug('written');
    expect(lines).toHaveLength(1);
  });

  it('writes one line with scope, level and values', async () => {
    vi.useFakeTimers({ now: new Date(TIME) });
    const { createLogger, debug, connectMainLog } = await load({ VELTO_DEBUG: '1', VELTO_CLI_JSON_ONLY: undefined });
    const mainLog: string[] = [];
    connectMainLog((line) => mainLog.push(line));
    const circular: Record<string, unknown> = { a: 1 };
    // Plain `JSON.stringify` would throw on this, and a logger must not.
    circular.self = circular;
    createLogger('event-bus').warn('handler failed', 3, { count: 2 });
    createLogger('').info('ready', circular);
    debug('[config] failed:', new TypeError('no'), null, undefined);
    // Level names take up five characters, hence two blanks after WARN and INFO. An empty scope
    // leaves no brackets, and plain `debug` writes no level.
    expect(lines).toEqual([
      `${TIME} [event-bus] WARN  handler failed 3 {"count":2}\n`,
      `${TIME} INFO  ready {"a":1,"self":"[Circular]"}\n`,
      `${TIME} [config] failed: TypeError: no null undefined\n`,
    ]);
    // The main log gets the same lines without their line breaks.
    expect(mainLog).toEqual(lines.map((line) => line.trimEnd()));
  });
});

describe('timings', () => {
  it('are recorded only when switched on, and from the minimum duration', async () => {
    const { perf } = await load({ VELTO_DEBUG: undefined });
    const clock = vi.spyOn(performance, 'now');
    // Starting reads the clock once and stopping reads it again, so the two mocked values make the
    // duration.
    const take = (name: string, duration: number) => {
      clock.mockReturnValueOnce(10).mockReturnValueOnce(10 + duration);
      return perf.start(name)();
    };
    // The duration is returned even while recording is off.
    expect(take('off', 7)).toBe(7);
    perf.setEnabled(true);
    perf.configure({ minDurationMs: 5 });
    // One just below the minimum and one equal to it: the bound itself is included.
    take('short', 4.9);
    take('long', 5);
    expect(perf.getRecentMetrics().map((metric) => metric.name)).toEqual(['long']);
    expect(lines).toHaveLength(1);
  });

  it('give statistics over all samples and percentiles over the last hundred', async () => {
    const { perf, formatMetric } = await load({ VELTO_DEBUG: undefined });
    expect(perf.formatStatsSummary()).toBe('No performance metrics collected');
    perf.setEnabled(true);
    const clock = vi.spyOn(performance, 'now');
    // The durations 1 to 1001 add up to 1001 × 1002 / 2 = 501,501, an average of 501. The last
    // hundred are 902 to 1001, so the percentiles are 902 + 50 = 952 and 902 + 95 = 997.
    for (let duration = 1; duration <= 1001; duration++) {
      clock.mockReturnValueOnce(0).mockReturnValueOnce(duration);
      perf.start('op')();
    }
    // One sample more than the list keeps, while the statistics below still count all 1001.
    expect(perf.getRecentMetrics()).toHaveLength(1000);
    expect(perf.getStats().get('op')).toEqual({
      count: 1001,
      totalMs: 501_501,
      minMs: 1,
      maxMs: 1001,
      avgMs: 501,
      p50Ms: 952,
      p95Ms: 997,
    });
    expect(perf.formatStatsSummary().split('\n')[4]).toBe(`${'op'.padEnd(40)}    1001   501.0ms   952.0ms   997.0ms`);
    const marks = [
      { name: 'readdir', time: 0, elapsed: 1.2 },
      { name: 'parsed', time: 0, elapsed: 11.9 },
    ];
    // The total is rounded to two decimals, 12.346 to 12.35, and the marks are shown with one.
    const metric = { name: 'x', startTime: 0, endTime: 0, duration: 12.346, marks, metadata: { count: 42 } };
    expect(formatMetric(metric)).toMatch(/Z \[PERF\] x: 12\.35ms \(readdir:1\.2ms → parsed:11\.9ms\) \{"count":42\}$/);
  });
});
