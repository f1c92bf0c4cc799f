/*
 * Drives real agents, built mostly by one shared fixture, against fake model servers on this
 * machine, and checks what reaches those servers: which key, which model, which host. A test
 * stores a credential under a slug, starts a fake, hands its address to an agent as the
 * connection's baseUrl and then chats or asks for a short completion. The credential store and the
 * process environment are shared by the tests, so slugs differ and the cleanup is registered
 * before the first expectation, where it also runs after a failure.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { startFakeResponses } from '@velto/test-kit/models/fake-responses-server';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getCredentialManager } from '../../credentials/manager.ts';
import { createBackendFromResolvedContext } from '../backend/create-backend.ts';
import { contextOf } from '../backend/factory.ts';
import { readEvents } from '../claude/claude-fixture.ts';
import { startPiFixture, type PiFixture } from './pi-fixture.ts';
import { REFRESH_AHEAD_MS } from './process/credentials.ts';
import { BEAT_MS } from './process/watchdog.ts';

/**
 * The secret has the three dot-separated parts of a JWT with these claims in the middle, so a
 * client that looks for an account id in its token finds one.
 */
const claims = { 'https://api.openai.com/auth': { chatgpt_account_id: 'account' } };
const SECRET = `head.${btoa(JSON.stringify(claims))}.signature`;

let pi: PiFixture;
// The void keeps the fixture from being the hook's result, since vitest calls a function returned
// from beforeAll as a teardown.
beforeAll(async () => void (pi = await startPiFixture()));
afterAll(() => pi.dispose());

// The last column is the fake that speaks the API expected of the provider, so a client that
// picked another API would get no usable answer.
test.each([
  ['openai', 'api_key', '', startFakeResponses],
  ['azure', 'api_key', '', startFakeResponses],
  ['anthropic', 'api_key', '', startFakeAnthropic],
  ['openrouter', 'api_key', 'pi/vendor/not-in-the-catalogue', startFakeOpenAi],
  ['openai-codex', 'oauth', '', startFakeResponses],
  ['xai', 'oauth', '', startFakeResponses],
  ['kimi-coding', 'oauth', '', startFakeOpenAi],
])('%s answers with its %s at the address of its connection', async (piAuthProvider, authType, model, startFake) => {
  const fake = await startFake();
  const store = getCredentialManager();
  const slug = `pi-${piAuthProvider}`;
  // Both kinds of credential carry the same secret, so the check of the headers at the end fits
  // every row.
  if (authType === 'oauth') await store.setLlmOAuth(slug, { accessToken: SECRET });
  else await store.setLlmApiKey(slug, SECRET);
  const runtime = { piAuthProvider, baseUrl: fake.url, customEndpoint: undefined };
  // The connection's address has to win over the environment's. A client that followed this one
  // would not reach the fake, and the expected text would not come.
  vi.stubEnv('AZURE_OPENAI_BASE_URL', 'http://127.0.0.1:9');
  const agent = pi.createAgent({ id: slug }, { connectionSlug: slug, authType, model, miniModel: model, runtime });
  onTestFinished(async () => {
    await Promise.all([agent.disposeForRestart(), store.deleteLlmCredentials(slug), fake.close()]);
  });
  const text = 'Hello from the fake model.';
  expect(await readEvents(agent.chat('Hello'))).toContainEqual(
    expect.objectContaining({ type: 'text_complete', text }),
  );
  // The chat and the short completion are separate paths to the model, so both have to find the
  // key and the address.
  expect(await agent.runMiniCompletion('A title')).toBe(text);
  // Providers carry the key in different headers, such as authorization or x-api-key, so the
  // secret is looked for in all of them at once. That there are requests to look at follows from
  // the two answers above.
  for (const { headers } of fake.requests) expect(JSON.stringify(headers)).toContain(SECRET);
});

test("the small model answers also where it speaks another API than the chat's model", async () => {
  const fake = await startFakeOpenAi();
  const store = getCredentialManager();
  await store.setLlmApiKey('two-apis', SECRET);
  const runtime = { piAuthProvider: 'openrouter', baseUrl: fake.url, customEndpoint: undefined };
  // Both models belong to one provider and one address. The chat's model isn't asked here, so the
  // fake has to speak just the API of the small one.
  const models = { model: 'pi/anthropic/claude-sonnet-5', miniModel: 'pi/vendor/not-in-the-catalogue' };
  const config = { connectionSlug: 'two-apis', authType: 'api_key', ...models, runtime } as const;
  const agent = pi.createAgent({ id: 'two-apis' }, config);
  onTestFinished(async () => {
    await Promise.all([agent.disposeForRestart(), store.deleteLlmCredentials('two-apis'), fake.close()]);
  });
  expect(await agent.runMiniCompletion('A title')).toBe('Hello from the fake model.');
});

test('a small model that always thinks is asked to think little', async () => {
  const fake = await startFakeResponses();
  const store = getCredentialManager();
  await store.setLlmApiKey('thinking', SECRET);
  const runtime = { piAuthProvider: 'openai', baseUrl: fake.url, customEndpoint: undefined };
  // The prefix belongs to this program's names: "pi/gpt-5-mini" has to arrive at the server as
  // "gpt-5-mini".
  const models = { model: 'pi/gpt-5.6-sol', miniModel: 'pi/gpt-5-mini' };
  const agent = pi.createAgent(
    { id: 'thinking' },
    { connectionSlug: 'thinking', authType: 'api_key', ...models, runtime },
  );
  onTestFinished(async () => {
    await Promise.all([agent.disposeForRestart(), store.deleteLlmCredentials('thinking'), fake.close()]);
  });
  await agent.runMiniCompletion('A title');
  expect(fake.requests.at(-1)?.body).toMatchObject({ model: 'gpt-5-mini', reasoning: { effort: 'minimal' } });
});

test('a chat goes on with a sign-in that was renewed elsewhere, also within a turn', async () => {
  const fake = await startFakeOpenAi();
  const store = getCredentialManager();
  // Each call replaces the token under the same slug, as a renewal outside the agent would.
  const signIn = (accessToken: string) => store.setLlmOAuth('renewed', { accessToken });
  await signIn('first');
  const runtime = { piAuthProvider: 'kimi-coding', baseUrl: fake.url, customEndpoint: undefined };
  const config = { connectionSlug: 'renewed', authType: 'oauth', model: '', runtime } as const;
  // With allow-all the bash calls of the long turn run without a question, which nobody here would
  // answer.
  const agent = pi.createAgent({ id: 'renewed', permissionMode: 'allow-all' }, config);
  onTestFinished(async () => {
    // Real time comes back first, so that nothing in the disposal waits on a clock that stands
    // still.
    vi.useRealTimers();
    await Promise.all([agent.disposeForRestart(), store.deleteLlmCredentials('renewed'), fake.close()]);
  });
  await readEvents(agent.chat('Hello'));
  await signIn('second');
  // The fake asks for one more no-op command until a request carries the third token. The turn can
  // therefore end only if the renewed sign-in is taken up while it runs.
  fake.respond(({ headers }) =>
    headers.authorization === 'Bearer third'
      ? { text: 'Done' }
      : { tools: [{ name: 'bash', input: { command: ':' } }] },
  );
  // Timeouts stay real, so waiting that relies on them goes on, while the test moves the date and
  // the intervals itself.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  let isRenewed = false;
  await readEvents(agent.chat('Work for long'), ({ type }) => {
    // The turn starts several tools, but the renewal may happen just once, or the clock would be
    // moved again for each.
    if (type !== 'tool_start' || isRenewed) return;
    isRenewed = true;
    void signIn('third');
    // Setting the time fires no timer, so the date jumps first and the beat after it runs the due
    // intervals with the new date in force.
    vi.setSystemTime(Date.now() + REFRESH_AHEAD_MS);
    vi.advanceTimersByTime(BEAT_MS);
  });
  // A set keeps the order of first use and drops repeats, so this proves both that the three
  // tokens were used and in which order.
  const used = new Set(fake.requests.map(({ headers }) => headers.authorization));
  expect([...used]).toEqual(['Bearer first', 'Bearer second', 'Bearer third']);
});

test("a connection without its own credential doesn't take the shell's", async () => {
  const fake = await startFakeResponses();
  // The key lies in the shell alone: nothing is stored for the slug "keyless", which is also why
  // the cleanup deletes no credential.
  vi.stubEnv('OPENAI_API_KEY', SECRET);
  const runtime = { piAuthProvider: 'openai', baseUrl: fake.url, customEndpoint: undefined };
  const agent = pi.createAgent(
    { id: 'keyless' },
    { connectionSlug: 'keyless', authType: 'api_key', model: '', runtime },
  );
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([agent.disposeForRestart(), fake.close()]);
  });
  const error = expect.objectContaining({ code: 'invalid_api_key' });
  expect(await readEvents(agent.chat('Hello'))).toContainEqual(expect.objectContaining({ error }));
  // The refusal has to come before a request leaves. An error sent back by the server would not
  // do.
  expect(fake.requests).toEqual([]);
});

test("a connection that signs in through the environment uses the shell's key", async () => {
  const fake = await startFakeAnthropic();
  vi.stubEnv('ANTHROPIC_API_KEY', SECRET);
  const connection = { slug: 'shell', name: 'Shell', piAuthProvider: 'anthropic', baseUrl: fake.url, createdAt: 0 };
  const workspace = { id: 'ws_test', name: 'Test', slug: 'test', rootPath: pi.root, createdAt: 0 };
  // This agent comes from the factory instead of the fixture, so the connection's authType passes
  // through contextOf as well. The app's root is five folders above this one.
  const agent = createBackendFromResolvedContext({
    context: contextOf({ ...connection, providerType: 'pi', authType: 'environment' }),
    coreConfig: { workspace, isHeadless: true },
    hostRuntime: { appRootPath: join(import.meta.dirname, '../../../../..'), isPackaged: false },
  });
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([agent.disposeForRestart?.(), fake.close()]);
  });
  expect(await agent.runMiniCompletion('A title')).toBe('Hello from the fake model.');
  // No credential is stored for this slug, so the key in the header can have come only from the
  // stubbed variable.
  expect(fake.requests[0]?.headers['x-api-key']).toBe(SECRET);
});

test.each([
  ['iam_credentials', 'bedrock-runtime.eu-west-1.amazonaws.com:443'],
  ['environment', 'shell.test'],
] as const)("with %s, a Bedrock connection asks %s where the user's shell and profile name others", async (...row) => {
  const [authType, host] = row;
  // Repeated attempts at one host count once, and a second host would show up in the comparison at
  // the end.
  const asked = new Set<string | undefined>();
  // A proxy gets plain HTTP requests whole, so this handler sees "shell.test", whose address
  // begins with http.
  const proxy = createServer(({ headers }, response) => {
    asked.add(headers.host);
    response.writeHead(400).end('{}');
  });
  // For HTTPS a client first asks the proxy for a tunnel with CONNECT, whose host has the port,
  // hence ":443" in the table. The 403 ends it there, so nothing reaches the real service.
  proxy.on('connect', ({ headers }, socket) => {
    asked.add(headers.host);
    socket.end('HTTP/1.1 403 Forbidden\r\n\r\n');
  });
  // Port 0 lets the system choose a free one, which can be read from address() only once the
  // server listens.
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const store = getCredentialManager();
  const keys = { accessKeyId: 'own', secretAccessKey: 'own', region: 'eu-west-1' };
  if (authType === 'iam_credentials') await store.setLlmIamCredentials('cloud', keys);
  const profile = join(pi.root, 'aws-config');
  // The profile names an endpoint of its own, so a client that took its address from there would
  // ask for "profile.test".
  const settings = ['aws_access_key_id = a', 'aws_secret_access_key = b', 'endpoint_url = http://profile.test'];
  writeFileSync(profile, ['[default]', ...settings].join('\n'));
  vi.stubEnv('AWS_CONFIG_FILE', profile);
  // Without a profile name the default section written above applies, whatever the developer's
  // shell has set.
  vi.stubEnv('AWS_PROFILE', undefined);
  // With the shell's account this address has to win over the profile's; with the connection's own
  // keys neither may count, and the region decides the host.
  vi.stubEnv('AWS_ENDPOINT_URL', 'http://shell.test');
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  const usesShellAccount = authType === 'environment';
  const cloud = { piAuthProvider: 'amazon-bedrock', awsRegion: 'eu-west-1', usesShellAccount };
  const runtime = { ...cloud, baseUrl: undefined, customEndpoint: undefined };
  const config = { connectionSlug: 'cloud', authType, model: '', miniModel: '', runtime };
  const agent = pi.createAgent({ id: `cloud-${authType}` }, config);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([agent.disposeForRestart(), store.deleteLlmCredentials('cloud')]);
    // close() waits for open connections, so those are cut first.
    proxy.closeAllConnections();
    proxy.close();
  });
  // Both handlers of the proxy answer with an error, so a failure is the expected end; what counts
  // is who was asked.
  await expect(agent.runMiniCompletion('A title')).rejects.toThrow();
  expect([...asked]).toEqual([host]);
});
