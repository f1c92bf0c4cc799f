/*
 * Sends real requests through `interceptedFetch` to a local HTTP server and checks what arrives
 * there and what the caller gets back. The server notes each request in `received` and replies
 * with whatever `answer` holds at that moment; both are reset before each test. Tests that need
 * streaming, a redirect target or a broken connection start a second server of their own. Covered
 * are rewriting, passing on unchanged, refusal, redirects, the proxy and failures on the way.
 */
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { zstdCompressSync } from 'node:zlib';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { openAiAdapter } from './adapters/openai-chat.ts';
import { interceptedFetch } from './intercepted-fetch.ts';

interface Received {
  method?: string;
  path?: string;
  headers: IncomingHttpHeaders;
  body: Buffer;
}

let server: Server;
let url: string;
let received: Received[] = [];
/**
 * Read only once a request has arrived in full, so a test can change it at any time before it
 * sends.
 */
let answer: { status?: number; type?: string; location?: string; body: string };

beforeAll(async () => {
  server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    const { method, url: path, headers } = request;
    received.push({ method, path, headers, body: Buffer.concat(chunks) });
    const { status = 200, type = 'application/json', location, body } = answer;
    response.writeHead(status, { 'content-type': type, ...(location && { location }) }).end(body);
  });
  // Port 0 lets the system pick a free one, so the address is known only after the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/chat/completions`;
});

afterAll(() => {
  // Ends the connections that fetch keeps alive, so that `close` has none to wait for.
  server.closeAllConnections();
  server.close();
});

beforeEach(() => {
  received = [];
  answer = { body: '{"ok":true}' };
});

/**
 * The `mcp__` prefix matters: unless rich tool descriptions are enabled, only tools with such
 * names get the two fields.
 */
const tool = { type: 'function', function: { name: 'mcp__a__b', parameters: { type: 'object', properties: {} } } };
const plain = JSON.stringify({ tools: [tool], messages: [] });
const post = (body: RequestInit['body'], more: RequestInit = {}) =>
  interceptedFetch(url, { method: 'POST', body, ...more });

describe('requests that are rewritten', () => {
  // The added fields make the body longer than the one the caller made, so in the second case a
  // `Content-Length` left in place would no longer fit.
  it.each<[string, () => Promise<Response>]>([
    ['a text body', () => post(plain)],
    ['a body whose caller counted it', () => post(plain, { headers: { 'Content-Length': String(plain.length) } })],
    ['a request object', () => interceptedFetch(new Request(url, { method: 'POST', body: plain }))],
    [
      'a compressed body',
      () => post(new Uint8Array(zstdCompressSync(plain)), { headers: new Headers({ 'content-encoding': 'zstd' }) }),
    ],
  ])('%s', async (_name, send) => {
    expect(await (await send()).json()).toEqual({ ok: true });
    // Exactly one request shows that the rewritten body went out instead of the caller's, not in
    // addition to it.
    expect(received).toHaveLength(1);
    expect(JSON.parse(String(received[0]!.body))).toMatchObject({
      tools: [{ function: { parameters: { required: ['_displayName', '_intent'] } } }],
    });
  });

  it('answers with the two fields taken out of whole replies', async () => {
    // One match covers both members along with the comma on either side, and a single comma
    // replaces it. The last `"_intent"` is a value with no colon after it, so it stays.
    answer.body = '{"a": 1, "_intent": "x, \\"y\\"", "_displayName":"z","b": "_intent"}';
    expect(await (await post(plain)).text()).toBe('{"a": 1,"b": "_intent"}');
  });
});

describe('requests that go as they are', () => {
  // The four cases leave at different points: the method rules out an adapter, while `{oops` makes
  // the parser throw. `null` does parse, and is turned away only because it is no record.
  it.each<[string, RequestInit]>([
    ['other methods', { method: 'PUT', body: plain }],
    ['raw bytes', { method: 'POST', body: new TextEncoder().encode(plain) }],
    ['a body that is no JSON', { method: 'POST', body: '{oops' }],
    ['a body that is no record', { method: 'POST', body: 'null' }],
  ])('%s', async (_name, options) => {
    await interceptedFetch(url, options);
    // `Buffer.from` takes the strings as well as the byte array, despite the cast.
    expect(received.map(({ body }) => String(body))).toEqual([Buffer.from(options.body as string).toString()]);
  });

  it('a request whose rewriting fails', async () => {
    // This step runs after the tool schemas have already been changed, so the test also shows that
    // a half rewritten body is dropped and the caller's own text is sent.
    vi.spyOn(openAiAdapter, 'injectMetadataIntoHistory').mockImplementation(() => {
      throw new Error('Broken');
    });
    await post(plain);
    expect(received.map(({ body }) => String(body))).toEqual([plain]);
  });

  it('a request that its caller stops', async () => {
    await expect(post(plain, { signal: AbortSignal.abort() })).rejects.toThrow(/abort/i);
    expect(received).toEqual([]);
  });
});

it('refuses a history that the service would refuse, and sends nothing', async () => {
  // No assistant message before it made a call named `lost`, so this result belongs to nothing.
  const result = { role: 'tool', tool_call_id: 'lost', content: '' };
  const response = await post(JSON.stringify({ messages: [result] }));
  expect(response.status).toBe(400);
  expect(await response.json()).toMatchObject({
    error: { code: 'orphaned_function_call_output', param: 'tool_calls' },
  });
  expect(received).toEqual([]);
});

it.each([
  ['rewritten', '/v1/chat/completions'],
  ['plain', '/v1/models/one:generate'],
])('takes no key of a %s request along when the service leads on to another one', async (_kind, path) => {
  const model = await startFakeOpenAi();
  // A 307 keeps method and body, so the second server gets a complete POST. It listens on another
  // port and thus counts as another origin.
  answer = { status: 307, location: `${model.url}/chat/completions`, body: '' };
  const request = { method: 'POST', body: plain, headers: { 'X-Api-Key': 'secret' } };
  expect((await interceptedFetch(new URL(path, url), request)).status).toBe(200);
  expect(received[0]!.headers).toMatchObject({ 'x-api-key': 'secret' });
  // The list has one entry, so this also proves that the redirect was followed exactly once.
  expect(model.requests.map(({ headers }) => headers['x-api-key'])).toEqual([undefined]);
  await model.close();
});

it('goes by the hint of the agent before the address', async () => {
  // The address is one of chat completions, yet the `ttl` that is gone below shows that the
  // Anthropic adapter did the work. The blanks around the hint check that it is trimmed.
  vi.stubEnv('VELTO_PI_MODEL_API', ' anthropic-messages ');
  const system = [{ type: 'text', text: 'Hi', cache_control: { type: 'ephemeral', ttl: '1h' } }];
  await post(JSON.stringify({ system }));
  const cache = [{ type: 'text', text: 'Hi', cache_control: { type: 'ephemeral' } }];
  expect(JSON.parse(String(received[0]!.body))).toEqual({ system: cache });
});

it('sends requests through the proxy, but for exempt hosts', async () => {
  // The local server plays the proxy here. A proxy gets the full address in the request line,
  // which is why `path` holds all of it, and a host under `.invalid` can't be resolved directly.
  vi.stubEnv('http_proxy', `http://user:pass@${new URL(url).host}`);
  await interceptedFetch('http://models.invalid/v1/chat/completions', { method: 'POST', body: plain });
  // What a file before this one left running would go through the proxy, too.
  expect(received.map(({ path }) => path)).toContain('http://models.invalid/v1/chat/completions');
  vi.stubEnv('http_proxy', 'http://127.0.0.1:1');
  vi.stubEnv('no_proxy', 'example.com, 127.0.0.1');
  expect((await post(plain)).status).toBe(200);
});

it('sends a request once whose connection breaks', async () => {
  // The rejection alone would not reveal a silent second attempt, so the server counts what
  // reaches it.
  let times = 0;
  const broken = createServer((request) => {
    times++;
    request.destroy();
  });
  await new Promise<void>((resolve) => broken.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(broken.address() as AddressInfo).port}/v1/chat/completions`;
  await expect(interceptedFetch(address, { method: 'POST', body: plain })).rejects.toThrow();
  broken.close();
  expect(times).toBe(1);
});

it('hands text on while the answer still runs, and a cut connection as such', async () => {
  const model = await startFakeOpenAi(() => ({ text: 'Hello there', pieceSize: 5, pace: 30, cutAfter: 3 }));
  const options = { method: 'POST', body: JSON.stringify({ stream: true, messages: [] }) };
  const response = await interceptedFetch(`${model.url}/chat/completions`, options);
  let text = '';
  // Collecting piece by piece keeps what came before the break; `response.text()` would reject and
  // lose it.
  const reading = response.body!.pipeThrough(new TextDecoderStream()).pipeTo(
    new WritableStream({
      write(piece) {
        text += piece;
      },
    }),
  );
  await expect(reading).rejects.toThrow('terminated');
  expect(text).toContain('Hello');
  expect(model.requests).toHaveLength(1);
  await model.close();
});
