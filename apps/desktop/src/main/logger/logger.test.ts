import { existsSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { resolveDebugMode } from './debug-mode.ts';
import { formatConsoleLine } from './main-log.ts';
import { normalizeLogValue, normalizeMeta } from './normalize.ts';

beforeEach(() => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
});
afterEach(() => {
  vi.useRealTimers();
});

/** The mode is settled when the modules load. */
async function load(isPackaged: boolean) {
  vi.stubEnv('VELTO_IS_PACKAGED', String(isPackaged));
  vi.resetModules();
  const logger = await import('./index.ts');
  for (const path of [logger.getMessagingGatewayLogFilePath(), logger.getAutoUpdateLogFilePath()]) {
    rmSync(dirname(path), { recursive: true, force: true });
  }
  rmSync(logger.getLogFilePath() ?? '/nowhere', { force: true });
  return logger;
}
const linesOf = (path: string) =>
  readFileSync(path, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as Record<string, unknown>);

it.each([
  [['--debug'], 'true', true],
  [[], 'true', false],
  [['--debugging'], 'true', false],
  [[], '1', true],
  [[], undefined, true],
])('with %j and packaged %s, debug mode is %s', (argv, packaged, expected) => {
  expect(resolveDebugMode(argv, { VELTO_IS_PACKAGED: packaged })).toBe(expected);
});

it('makes data of anything, five levels deep', () => {
  const nest = (levels: number): unknown => (levels === 0 ? 'x' : { a: nest(levels - 1) });
  expect(normalizeLogValue(nest(4))).toEqual(nest(4));
  expect(JSON.stringify(normalizeLogValue(nest(5)))).toContain('[truncated]');
  const cause = Object.assign(new Error('disk'), { code: 'ENOSPC' });
  expect(normalizeLogValue(new Error('save', { cause }))).toMatchObject({
    name: 'Error',
    message: 'save',
    cause: { message: 'disk', code: 'ENOSPC' },
  });
  expect([undefined, '', 0, ['a'], 'b', { c: 1 }].map(normalizeMeta)).toEqual([
    {},
    {},
    {},
    { meta: ['a'] },
    { meta: 'b' },
    { c: 1 },
  ]);
});

describe('the main log', () => {
  const entry = { timestamp: '2025-03-01T09:30:00.000Z', level: 'info' as const, message: ['Loaded', 2, { a: null }] };

  it('reads well on the console', () => {
    expect(formatConsoleLine({ ...entry, scope: 'main' })).toBe(
      '2025-03-01T09:30:00.000Z INFO  [main] Loaded 2 {"a":null}\n',
    );
  });

  it('holds no key, neither on the console nor in its file', async () => {
    const { getLogFilePath, mainLog } = await load(false);
    mainLog.error('Connecting to https://ann:planted@host.test/?key=planted', { apiKey: 'planted', count: 1 });
    const [line] = linesOf(getLogFilePath()!).slice(-1);
    expect(line!.message).toEqual([expect.stringContaining('host.test'), { apiKey: '[REDACTED]', count: 1 }]);
    const printed = JSON.stringify([line, vi.mocked(process.stderr.write).mock.calls]);
    expect(printed).not.toContain('planted');
  });

  it('is a line of JSON for each call, and takes what can not be written', async () => {
    const { getLogFilePath, mainLog, unscopedLog } = await load(false);
    vi.setSystemTime(entry.timestamp);
    const self: Record<string, unknown> = {};
    self['self'] = self;
    const hostile = {
      get field() {
        throw new Error('no');
      },
    };
    mainLog.info('Loaded', 2, { a: null });
    mainLog.info(hostile);
    unscopedLog.info(self, 5n);
    const text = readFileSync(getLogFilePath()!, 'utf8');
    expect(text.split('\n')[0]).toBe(
      `{"timestamp":"${entry.timestamp}","level":"info","scope":"main","message":["Loaded",2,{"a":null}]}`,
    );
    expect(linesOf(getLogFilePath()!)).toHaveLength(2);
  });

  it('is not written by an installed application, unlike the two others', async () => {
    const { autoUpdateLog, getAutoUpdateLogFilePath, getLogFilePath, messagingGatewayLog, ...logger } =
      await load(true);
    expect(getLogFilePath()).toBeUndefined();
    messagingGatewayLog.child({ component: 'registry' }).info('skipped', { event: 'topic_skipped', message: 'x' });
    autoUpdateLog.warn('refused', null);
    autoUpdateLog.info('checked');
    const [first] = linesOf(logger.getMessagingGatewayLogFilePath());
    expect(Object.keys(first!)).toEqual(['timestamp', 'level', 'scope', 'component', 'event', 'message']);
    expect(first).toMatchObject({ component: 'registry', message: 'skipped' });
    expect(linesOf(getAutoUpdateLogFilePath())).toMatchObject([{ meta: null }, { message: 'checked' }]);
  });
});

it('starts a new file when the next line would pass the limit', async () => {
  const { autoUpdateLog, getAutoUpdateLogFilePath } = await load(true);
  const path = getAutoUpdateLogFilePath();
  vi.setSystemTime('2025-03-01T09:30:00.000Z');
  autoUpdateLog.info('x');
  const length = readFileSync(path).length;
  const fill = (size: number) => truncateSync(path, size);
  const limit = 2 * 1024 * 1024;
  fill(limit - length);
  autoUpdateLog.info('x');
  expect(existsSync(`${path}.1`)).toBe(false);
  writeFileSync(`${path}.1`, 'older');
  autoUpdateLog.info('x');
  expect([readFileSync(path).length, readFileSync(`${path}.1`).length]).toEqual([length, limit]);
});

it('tells nobody who logs that a log can not be written', async () => {
  const { autoUpdateLog, getAutoUpdateLogFilePath, getLogFilePath } = await load(false);
  const folder = dirname(getAutoUpdateLogFilePath());
  mkdirSync(dirname(folder), { recursive: true });
  writeFileSync(folder, 'a file where the folder should be');
  autoUpdateLog.info('lost');
  rmSync(folder);
  expect(JSON.stringify(linesOf(getLogFilePath()!))).toContain('[auto-update] failed to write dedicated log entry');
});

it('gets what the engines note for developers', async () => {
  const { getLogFilePath } = await load(false);
  const { debug, enableDebug } = await import('@velto/shared/utils/debug');
  enableDebug();
  debug('[config] Synced');
  expect(linesOf(getLogFilePath()!)).toMatchObject([
    { level: 'info', message: [expect.stringContaining('[config] Synced')] },
  ]);
  vi.resetModules();
});
