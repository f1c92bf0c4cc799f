/*
 * Asks askPiModel its one question against local servers and checks what arrives there: the
 * model's name, the path and the credential. Variables of the shell are planted beforehand where
 * the test is that they must not steer the request. The timeout of the question is shorter than
 * that of the test, so a hanging server shows as a failed result.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { startFakeResponses } from '@velto/test-kit/models/fake-responses-server';
import { expect, onTestFinished, test, vi } from 'vitest';
import { askPiModel } from './ask-model.ts';

// The prefix "pi/" goes first, then the catalogue finds no "mistyped", so the provider's first
// entry is borrowed with its id replaced. Without that replacement the fake would see the borrowed
// name, and a typing error would pass as a working model.
test('a model that the catalogue lacks is asked under its own name', { timeout: 60_000 }, async () => {
  const fake = await startFakeAnthropic();
  onTestFinished(() => fake.close());
  const question = { piAuthProvider: 'anthropic', model: 'pi/mistyped', apiKey: 'key', timeoutMs: 50_000 };
  expect(await askPiModel({ ...question, baseUrl: fake.url })).toEqual({ success: true });
  expect(fake.requests.map(({ body }) => body.model)).toEqual(['mistyped']);
});

test('a test takes no key along when the server leads on to another one', { timeout: 60_000 }, async () => {
  const fake = await startFakeAnthropic();
  const gateway = createServer((_request, response) => {
    // A 307 makes the client repeat the same POST with its body, so the question still succeeds.
    // The fake listens on another port and is thus another origin, which must not see the key.
    response.writeHead(307, { location: `${fake.url}/v1/messages` }).end();
  });
  await once(gateway.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(async () => {
    gateway.closeAllConnections();
    gateway.close();
    await fake.close();
  });
  const baseUrl = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}`;
  const question = { piAuthProvider: 'anthropic', model: '', apiKey: 'secret', timeoutMs: 50_000 };
  expect(await askPiModel({ ...question, baseUrl })).toEqual({ success: true });
  expect(fake.requests.map(({ headers }) => headers['x-api-key'])).toEqual([undefined]);
});

test.for([
  ['anthropic-messages', startFakeAnthropic, { 'x-api-key': 'own' }],
  ['openai-completions', startFakeOpenAi, { authorization: 'Bearer own' }],
] as const)('a server for %s gets nothing of the shell', { timeout: 60_000 }, async ([api, start, credential]) => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // The planted lists try both to add a header and to replace the credential itself.
  vi.stubEnv('ANTHROPIC_CUSTOM_HEADERS', 'X-Gateway: planted\nX-Api-Key: planted');
  vi.stubEnv('OPENAI_CUSTOM_HEADERS', 'X-Gateway: planted\n Authorization : Bearer planted');
  for (const name of ['ANTHROPIC_AUTH_TOKEN', 'OPENAI_ORG_ID', 'OPENAI_PROJECT_ID']) vi.stubEnv(name, 'planted');
  const fake = await start();
  onTestFinished(() => fake.close());
  const question = { piAuthProvider: 'openai', model: 'local', apiKey: 'own', timeoutMs: 50_000 };
  expect(await askPiModel({ ...question, baseUrl: fake.url, customEndpoint: { api } })).toEqual({ success: true });
  expect(fake.requests[0]?.headers).toMatchObject(credential);
  // Searches the whole recorded requests, so a planted value is also found under a header that
  // nobody thought of.
  expect(JSON.stringify(fake.requests)).not.toContain('planted');
});

test("a key for Azure is tried at its own address, not at the shell's", { timeout: 60_000 }, async () => {
  // Success can come only from the fake, since a question that followed this variable would go
  // elsewhere.
  vi.stubEnv('AZURE_OPENAI_BASE_URL', 'http://127.0.0.1:9');
  const fake = await startFakeResponses();
  onTestFinished(() => fake.close());
  const question = { piAuthProvider: 'azure', model: '', apiKey: 'own', baseUrl: fake.url, timeoutMs: 50_000 };
  expect(await askPiModel(question)).toEqual({ success: true });
});

// In the second case the base itself ends in "/publishers/google" and the client adds the same
// words again. Only the added ones may go, so the expected path still holds them once.
test.each([
  ['true', ''],
  ['true', '/v1/publishers/google'],
  ['false', '/v1/publishers/google'],
])("a key for Gemini is tried where chats ask, with Google's cloud in the shell %s, at %j", async (usesCloud, path) => {
  vi.stubEnv('GOOGLE_GENAI_USE_VERTEXAI', usesCloud);
  const paths: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    paths.push(url);
    // The refusal is enough, because askPiModel returns a failure instead of throwing and only the
    // path is checked.
    response.writeHead(400).end('{}');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
  await askPiModel({ piAuthProvider: 'google', model: 'gemini', apiKey: 'own', baseUrl, timeoutMs: 50_000 });
  expect(paths).toEqual([`${path}/models/gemini:streamGenerateContent?alt=sse`]);
});
