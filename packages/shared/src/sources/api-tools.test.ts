import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { createApiTool, type ApiConfig, type ApiCredentialSource } from './api-tools.ts';

afterEach(() => vi.unstubAllGlobals());

async function run(auth: ApiConfig['auth'], key: ApiCredentialSource, call: object, ...responses: Response[]) {
  const sent: { url: string; headers: Record<string, string>; body?: unknown }[] = [];
  vi.stubGlobal('fetch', async (url: string, { headers, body }: RequestInit) => {
    sent.push({ url, headers: Object.fromEntries(new Headers(headers)), body });
    return responses.shift() ?? new Response('ok');
  });
  const { handler } = createApiTool({ name: 'shop', baseUrl: 'https://shop.test/v1/', auth }, key);
  const result = await handler({ path: 'items', method: 'GET', ...call });
  return { sent, result, text: result.content[0]!.text };
}

it.each<[ApiConfig['auth'], ApiCredentialSource, object, object]>([
  [
    { type: 'query', queryParam: 'key' },
    'a&b',
    { params: { n: 1, no: null, f: { a: 1 } } },
    { url: 'https://shop.test/v1/items?key=a%26b&n=1&f=%7B%22a%22%3A1%7D' },
  ],
  [{ type: 'bearer', authScheme: '' }, async () => 'k', {}, { headers: { authorization: 'k' } }],
  [{ type: 'basic' }, { username: 'a', password: '' }, {}, { headers: { authorization: 'Basic YTo=' } }],
  [{ type: 'header' }, { A: '1', B: '2' }, {}, { headers: { a: '1', b: '2' } }],
  [undefined, '', { method: 'DELETE', params: { id: 1 } }, { url: 'https://shop.test/v1/items', body: '{"id":1}' }],
  [
    undefined,
    '',
    { method: 'PUT', params: { _rawBody: 'a b' } },
    { body: 'a b', headers: { 'content-type': 'text/plain' } },
  ],
])('builds the request (%#)', async (auth, key, call, request) => {
  expect((await run(auth, key, call)).sent[0]).toMatchObject(request);
});

it('signs in with the login that stands in an address, on that host only', async () => {
  const { sent } = await run(
    undefined,
    '',
    { path: 'a' },
    Response.redirect('https://ann:5%25%3A@other.test/'),
    Response.redirect('https://shop.test/'),
  );
  const requests = sent.map(({ url, headers }) => [url, headers.authorization]);
  expect(requests).toEqual([
    ['https://shop.test/v1/a', undefined],
    ['https://other.test/', `Basic ${btoa('ann:5%:')}`],
    ['https://shop.test/', undefined],
  ]);
});

it('tells the model no password of an address', () => {
  const { description } = createApiTool({ name: 'shop', baseUrl: 'https://ann:pass-word@shop.test/v1' }, '');
  expect(description).toContain('(https://ann:***@shop.test/v1)');
});

it('takes no key along to another host', async () => {
  const redirects = ['https://shop.test/v2', 'https://other.test/'].map((url) => Response.redirect(url));
  const { sent } = await run({ type: 'header' }, 'secret-key', {}, ...redirects);
  expect(sent.map(({ headers }) => JSON.stringify(headers).includes('secret-key'))).toEqual([true, true, false]);
});

it.each([
  [new Response('bad secret-key', { status: 401 }), 'API Error 401: bad [REDACTED]'],
  [new Response('', { headers: { 'content-length': '524288001' } }), 'Response too large: 500.0 MB exceeds 500.0 MB'],
])('reports a failure (%#)', async (response, reason) => {
  const { result, text } = await run({ type: 'bearer' }, 'secret-key', {}, response);
  expect(result).toHaveProperty('isError', true);
  expect(text).toContain(reason);
});

it('tells where the next page is, and how long to wait, without the key', async () => {
  const auth = { type: 'query', queryParam: 'key' } as const;
  const link = (rel: string) => ({
    headers: { link: `<https://shop.test/v1/items?key=secret-key&page=2>; rel="${rel}"` },
  });
  const ask = async (response: Response) => (await run(auth, 'secret-key', {}, response)).text;
  const next = '[]\n\n[Link: <https://shop.test/v1/items?key=[REDACTED]&page=2>; rel="next"]';
  expect(await ask(new Response('[]', link('next')))).toBe(next);
  expect(await ask(new Response('[]', link('first')))).toBe('[]');
  const busy = new Response('Too many', { status: 429, headers: { 'retry-after': '30' } });
  expect(await ask(busy)).toBe('API Error 429: Too many\n\n[Retry-After: 30]');
});

it.each<[ApiConfig['auth'], ApiCredentialSource, string]>([
  [{ type: 'query', queryParam: 'key' }, 'secret-key', 'secret-key'],
  [{ type: 'basic' }, { username: 'secret-key', password: '' }, 'secret-key'],
  [{ type: 'basic' }, { username: 'ann', password: 'secret' }, btoa('ann:secret')],
])('neither saves nor has summarized a key that a long answer quotes (%#)', async (auth, key, quoted) => {
  const sessionPath = mkdtempSync(join(tmpdir(), 'api-tools-'));
  onTestFinished(() => rmSync(sessionPath, { recursive: true }));
  vi.stubGlobal('fetch', async () => new Response(`${'many words '.repeat(6_000)} next page: ?key=${quoted}`));
  const summarize = vi.fn(async (_prompt: string) => 'Many words');
  const { handler } = createApiTool({ name: 'shop', baseUrl: 'https://shop.test', auth }, key, sessionPath, summarize);
  const { text } = (await handler({ path: 'items', method: 'GET' })).content[0]!;
  const saved = readFileSync(/saved to: (.+)/.exec(text)![1]!, 'utf8');
  for (const copy of [saved, summarize.mock.lastCall![0]]) expect(copy.includes('?key=[REDACTED]')).toBe(true);
});

it('saves an office file as what it is', async () => {
  const sessionPath = mkdtempSync(join(tmpdir(), 'api-tools-'));
  onTestFinished(() => rmSync(sessionPath, { recursive: true }));
  const headers = { 'content-type': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document' };
  vi.stubGlobal('fetch', async () => new Response('PK\x03\x04\0\0 and more', { headers }));
  const { handler } = createApiTool({ name: 'shop', baseUrl: 'https://shop.test' }, '', sessionPath);
  expect((await handler({ path: 'letter', method: 'GET' })).content[0]!.text).toMatch(/File: .+\.docx$/m);
});
