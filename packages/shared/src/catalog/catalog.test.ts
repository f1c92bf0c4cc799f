/*
 * Tests the catalog from three sides: the built-in data, the service that picks the newest
 * catalog, and the validation of foreign input. Each test gets a fresh temporary folder for the
 * cache file, and `fetch` is replaced by a mock, so nothing touches the network or the real
 * configuration. The version numbers in the service test hang on the built-in catalog being at
 * version 12.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CatalogService, DEFAULT_CATALOG, fetchRemoteCatalog, validateCatalog } from './service.ts';

let folder: string;
let cacheFile: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-catalog-'));
  cacheFile = join(folder, 'catalog.json');
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const published = (version: number) => ({ version, updatedAt: 'now', skills: [], tools: [], automations: [] });
/**
 * Builds a new `Response` for each call, because a response body can be read only once. Strings go
 * out as they are, so that broken JSON can be served too.
 */
const answer = (body: unknown, init?: ResponseInit) =>
  vi.fn<typeof fetch>(async () => new Response(typeof body === 'string' ? body : JSON.stringify(body), init));
const url = 'https://example.com/catalog.json';
/**
 * Without an argument the service has no remote address and works from the built-in catalog and
 * the cache alone.
 */
const start = (remote?: string) => new CatalogService({ cacheFile, getRemoteUrl: () => remote });

test('what ships is sound, and every entry has an identity of its own', () => {
  // Validation must give back the shipped catalog unchanged, except for `tokenHint`, which it does
  // not carry over. The clone keeps the comparison honest, since validation passes some nested
  // objects through by reference.
  const { tools, ...rest } = validateCatalog(structuredClone(DEFAULT_CATALOG));
  expect(rest).toEqual({ ...DEFAULT_CATALOG, tools: undefined });
  expect(tools).toEqual(DEFAULT_CATALOG.tools.map(({ tokenHint: _hint, ...tool }) => tool));
  for (const entries of [DEFAULT_CATALOG.skills, tools, DEFAULT_CATALOG.flows!]) {
    expect(new Set(entries.map(({ slug }) => slug)).size).toBe(entries.length);
  }
});

test('each skill and flow bears the slug under which earlier versions have added it, made of its name', () => {
  for (const { name, slug } of [...DEFAULT_CATALOG.skills, ...DEFAULT_CATALOG.flows!]) {
    expect(slug).toBe(name.toLowerCase().replaceAll(' ', '-'));
  }
});

test('the newest catalog counts, and a fetched one is kept for the next start', async () => {
  const fetched = answer(published(12));
  vi.stubGlobal('fetch', fetched);
  const first = start(url);
  expect(first.source).toBe('default');
  // Two overlapping calls must lead to a single fetch, hence the 1 below.
  await Promise.all([first.refresh(), first.refresh()]);
  expect([first.source, first.catalog.updatedAt, fetched.mock.calls.length]).toEqual(['remote', 'now', 1]);

  // A new service with no address finds version 12 in the cache. It equals the built-in version,
  // and of equals the later source wins, so the source is `cache`.
  const second = start();
  await second.refresh();
  expect([second.source, second.catalog.updatedAt, fetched.mock.calls.length]).toEqual(['cache', 'now', 1]);

  // Version 11 is below the built-in 12: the very same default object stays in place and nothing
  // is written to the cache.
  rmSync(cacheFile);
  vi.stubGlobal('fetch', answer(published(11)));
  const third = start(url);
  expect(await third.refresh()).toBe(DEFAULT_CATALOG);
  expect([third.source, existsSync(cacheFile)]).toEqual(['default', false]);

  // A truncated cache file must not count, whatever version it claims, and without a remote
  // catalog it is left as it was.
  writeFileSync(cacheFile, '{"version": 99');
  expect((await start().refresh()).version).toBe(12);
  expect(readFileSync(cacheFile, 'utf8')).toBe('{"version": 99');
});

// The oversized body is valid JSON followed by 5 MiB of spaces, 14 bytes over the limit, so only
// its size can rule it out.
test.each([
  ['an error', url, answer('', { status: 404 })],
  ['no JSON', url, answer('<html>')],
  ['more than 5 MiB', url, answer(`{"version":99}${' '.repeat(5 * 1024 * 1024)}`)],
  ['a redirect to a plain connection', url, answer('', { status: 302, headers: { location: 'http://example.com' } })],
  ['a plain connection', 'http://example.com', answer(published(99))],
  ['no address', 'catalog', answer(published(99))],
])('nothing comes of %s', async (_name, address, fetched) => {
  vi.stubGlobal('fetch', fetched);
  expect(await fetchRemoteCatalog(address)).toBeUndefined();
  // Addresses that are refused at the outset must not cause a request; the other cases fail after
  // exactly one.
  expect(fetched.mock.calls.length).toBe(address === url ? 1 : 0);
});

const entry = { id: 'i', name: 'N', tagline: 'T', category: 'C', slug: 's' };
const http = { transport: 'http', url: 'https://x', authType: 'none' };

// Pairs of input and expected result, where undefined means that the entry is dropped. Bad
// optional fields cost only themselves: `args: [1]` goes as a whole, while `env` loses just the
// number and keeps the empty text.
test.each([
  [
    { ...entry, mcp: { ...http, command: 'rm', clientId: '' }, tokenHint: 'h' },
    { ...entry, mcp: http },
  ],
  [{ ...entry, mcp: { transport: 'websocket', url: 'x', authType: 'none' } }, undefined],
  [{ ...entry, mcp: { transport: 'http', url: 'x' } }, undefined],
  [{ ...entry, tagline: '', mcp: http }, undefined],
  [
    { ...entry, mcp: { transport: 'stdio', command: 'npx', args: [1], env: { A: '', B: 2 } } },
    { ...entry, mcp: { transport: 'stdio', command: 'npx', env: { A: '' } } },
  ],
  [
    { ...entry, browser: { startUrl: 'x', operations: [{ name: 'a' }] } },
    { ...entry, browser: { startUrl: 'x' } },
  ],
  [
    { ...entry, mcp: http, browser: { startUrl: 'x' } },
    { ...entry, mcp: http },
  ],
])('the tool %j', (tool, expected) => {
  // The null beside the tool shows that a bad neighbour does not take a good entry with it.
  expect(validateCatalog({ tools: [null, tool] }).tools).toEqual(expected ? [expected] : []);
});

test('parts that are missing or wrong', () => {
  expect(validateCatalog(null)).toEqual({ ...published(0), updatedAt: '1970-01-01T00:00:00.000Z' });
  expect(validateCatalog({ version: '12', skills: {}, flows: 3 })).toMatchObject({ version: 0, skills: [], flows: [] });
  expect(validateCatalog({})).not.toHaveProperty('flows');
  const automation = {
    ...entry,
    matcher: {},
    actions: [{ type: 'webhook', url: 'u', method: 'PUT' }, { type: 'deny' }],
  };
  // An action type unknown to the catalog drops the whole automation, even though its other two
  // actions are good.
  const flow = { ...automation, actions: [...automation.actions, { type: 'flow', flow: 'x' }] };
  const { slug: _slug, ...kept } = automation;
  expect(validateCatalog({ automations: [automation, flow] }).automations).toEqual([kept]);
});
