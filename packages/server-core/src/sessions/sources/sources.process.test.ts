/*
 * Drives a server process as a client would, with a scripted model, an OAuth MCP server and a
 * small HTTP API around it. The tests run in order and share one home, workspace and mostly one
 * chat: later ones use the sign-in and the sources that earlier ones left. `turn` sets the model's
 * next steps, runs an action and gives the messages that were added once the chat is at rest. The
 * last test searches everything that the others produced for the planted secrets.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Message } from '@velto/core/index';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { startOAuthMcpServer, type OAuthMcpServer } from '@velto/test-kit/web/oauth-mcp-server';
import type { RecordedRequest, ScriptedTurn } from '@velto/test-kit/models/scripted-turn';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { storedTexts } from '@velto/test-kit/stored-texts';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import type { WsRpcClient } from '../../transport/ws-rpc-client.ts';

/**
 * The last test searches for these three texts, so they must be unlike anything that turns up by
 * itself.
 */
const API_KEY = 'planted-key-7f3a9c';
const LOCAL_TOKEN = 'planted-token-51be';
const CLIENT_SECRET = 'planted-client-secret-90d2';
const LOCAL_SERVER = join(import.meta.dirname, '../../../../shared/src/mcp/local-server-fixture.ts');

let home: TestHome;
let model: FakeModelServer;
let tracker: OAuthMcpServer;
let server: TestServer;
let client: WsRpcClient;
let workspace: { id: string; rootPath: string };
/**
 * The id of the chat that `turn`, `session` and `respond` work on; `openChat` replaces it.
 */
let chat: string;
/**
 * What the first server process wrote. The restart replaces `server`, and the last test would
 * otherwise miss this part.
 */
let earlierOutput = '';
const events: SessionEvent[] = [];
/** What the model does at its next requests; after that it says "Done.". */
const script: ScriptedTurn[] = [];

/** Quotes the key that it gets, which it needs at "/status", and never answers at "/silent". */
const service = createServer((request, response) => {
  // Just the status differs: the body below is sent with a 401 as well.
  if (request.url === '/status' && request.headers['x-key'] !== API_KEY) response.statusCode = 401;
  // The flag before the key shows whether the right one arrived, even where the key itself is
  // struck out of the result.
  if (request.url !== '/silent')
    response.end(`key: ${request.headers['x-key'] === API_KEY} ${request.headers['x-key']}`);
});
const serviceUrl = () => `http://127.0.0.1:${(service.address() as AddressInfo).port}`;

/**
 * Requests that offer no tools must not use up a step of the script.
 */
const hasTools = ({ body }: RecordedRequest) => Boolean((body.tools as unknown[] | undefined)?.length);
const invoke = <T>(channel: string, ...args: unknown[]) => client.invoke(channel, ...args) as Promise<T>;
const session = () => invoke<Session>('sessions:getMessages', chat);
/**
 * For example, `tracker__list_issues` becomes `mcp__tracker__list_issues`, the name under which
 * the model is offered the tool.
 */
const call = (name: string, input = {}) => ({ name: `mcp__${name}`, input });

/**
 * The first connection serves to learn the workspace's id, and the second is bound to it. The
 * restart calls this again, so the new client must get its own listener for events.
 */
async function start(): Promise<void> {
  server = await startTestServer(home);
  const first = await server.connect();
  [workspace] = (await first.invoke('workspaces:get')) as [typeof workspace];
  first.destroy();
  client = await server.connect(workspace.id);
  client.on('sessions:event', (event) => void events.push(event as SessionEvent));
}

/**
 * A second call with the same slug overwrites the configuration, which is how a test changes an
 * address while a card is open.
 */
function addSource(slug: string, config: object): void {
  const folder = join(workspace.rootPath, 'sources', slug);
  mkdirSync(folder, { recursive: true });
  const base = { id: slug, slug, name: slug, provider: slug, enabled: true };
  writeFileSync(join(folder, 'config.json'), JSON.stringify({ ...base, ...config }));
}

/**
 * With `allow-all` no call waits for an answer from the user, unless a test changes the mode.
 */
async function openChat(enabledSourceSlugs: string[] = []): Promise<void> {
  chat = (
    await invoke<Session>('sessions:create', workspace.id, {
      name: 'Named',
      permissionMode: 'allow-all',
      enabledSourceSlugs,
    })
  ).id;
}

/** Gives the messages that the action has added once the chat is at rest. */
async function turn(action: () => Promise<unknown>, ...steps: ScriptedTurn['tools'][]): Promise<Message[]> {
  // Counted before the action, so that the result holds none of the earlier messages.
  const before = (await session()).messages.length;
  // Steps that an earlier turn left over are thrown away. Each entry answers one request of the
  // model, so two steps take two requests, and the third gets "Done.".
  script.splice(0, Infinity, ...steps.map((tools) => ({ tools })));
  await action();
  return until(async () => {
    const { isProcessing, messages } = await session();
    // While the chat is still busy this throws, and `until` tries again.
    expect(isProcessing).toBe(false);
    return messages.slice(before);
  });
}
/**
 * Gives a function instead of sending at once, because `turn` has to count the messages and set
 * the script first.
 */
const say = (text: string) => () => invoke('sessions:sendMessage', chat, text);
/**
 * Messages without a tool result add nothing to the list.
 */
const results = (messages: Message[]) => messages.flatMap(({ toolResult }) => toolResult ?? []);
/**
 * Takes the first card, so it should be given the messages of one turn and not the whole chat.
 */
const cardOf = (messages: Message[]) => messages.find(({ role }) => role === 'auth-request')!.authRequestId;

/**
 * Needs two turns. In the first the agent asks and leaves a card, whose id ties the flow to this
 * chat. Completing the flow lets the agent go on, and that second turn calls a tool of the source.
 * The messages returned are those of the second turn, beginning with the notice of the sign-in.
 */
async function signIn(): Promise<Message[]> {
  const asked = await turn(say('Connect it'), [call('session__source_oauth_trigger', { sourceSlug: 'tracker' })]);
  const request = { sourceSlug: 'tracker', sessionId: chat, authRequestId: cardOf(asked) };
  // Nothing has to listen at this address, since the code is read from the URL that `consent`
  // gives back.
  const callbackUrl = 'http://127.0.0.1:1/callback';
  const flow = await invoke<Record<string, string>>('oauth:start', { ...request, callbackUrl });
  const code = (await tracker.consent(flow.authUrl!)).searchParams.get('code');
  const complete = () => invoke('oauth:complete', { flowId: flow.flowId, state: flow.state, code });
  return turn(complete, [call('tracker__list_issues')]);
}

beforeAll(async () => {
  home = makeTestHome();
  // When the request has no tools or the script is empty, the expression falls through to the
  // closing text, which ends the turn.
  model = await startFakeAnthropic((request) => (hasTools(request) && script.shift()) || { text: 'Done.' });
  tracker = await startOAuthMcpServer();
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve));
  await seedConnection(home, model.url);
  await start();
});

// The question marks matter when `beforeAll` fails halfway and some of these were never started.
afterAll(async () => {
  client?.destroy();
  await server?.stop();
  // Requests to "/silent" are never answered, so their connections have to be cut.
  service.close().closeAllConnections();
  await Promise.all([model?.close(), tracker?.close()]);
  home?.dispose();
});

describe('a chat with sources', () => {
  it('asks for a sign-in and goes on with the tools of the source', async () => {
    addSource('tracker', { type: 'mcp', mcp: { transport: 'http', url: tracker.url, authType: 'oauth' } });
    await openChat();
    const messages = await signIn();
    expect(messages[0]?.content).toBe('Authentication completed for tracker. Credentials have been saved.');
    expect(results(messages).join()).toContain('The start is slow');
    // The chat was opened without sources, so it is the sign-in that has switched this one on.
    expect((await session()).enabledSourceSlugs).toEqual(['tracker']);
  });

  it('asks before a tool writes, also after a restart', async () => {
    client.destroy();
    await server.stop();
    // Read after the stop, so that what the process writes while it ends is included.
    earlierOutput = server.output();
    await start();
    await invoke('sessions:command', chat, { type: 'setPermissionMode', mode: 'ask' });
    // Not awaited yet: the turn cannot come to rest before the permission request below is
    // answered.
    const done = turn(say('File it in the tracker'), [call('tracker__create_issue', { title: 'New' })]);
    const { requestId, payload } = await until(
      () => events.find((event) => event.type === 'permission_request')!.request,
    );
    expect(payload).toContain('"title": "New"');
    // The tracker still has its one issue while the question is open, so nothing was written ahead
    // of the answer.
    expect(tracker.issues).toHaveLength(1);
    await invoke('sessions:respondToPermission', chat, requestId, true, false);
    await done;
    expect(tracker.issues).toContain('New');
    // The following tests go on in this chat and expect their calls to run without a question.
    await invoke('sessions:command', chat, { type: 'setPermissionMode', mode: 'allow-all' });
  });

  it('renews a token that ten calls find refused once', async () => {
    tracker.expireAccessTokens();
    // All ten belong to one step. Renewals of a source run one after another in `SourceLink`: the
    // first gets a new token, and the others find that the configuration differs from the refused
    // one and use it.
    const calls = Array.from({ length: 10 }, () => call('tracker__list_issues'));
    const answers = results(await turn(say('Read the tracker'), calls));
    expect(answers.filter((answer) => answer.includes('The start is slow'))).toHaveLength(10);
    // The whole list of grants is compared: one from the sign-in and one renewal, where ten
    // separate renewals would make eleven entries.
    expect(tracker.grants).toEqual(['authorization_code', 'refresh_token']);
  });

  it('says that a new sign-in is needed when the renewal is refused, and works again after it', async () => {
    tracker.revokeAll();
    const refused = await turn(say('Read the tracker'), [call('tracker__list_issues')]);
    // The text comes from the check that follows a failed renewal, when the source has been marked
    // as needing a sign-in.
    expect(results(refused).join()).toContain('Ask for a new sign-in with source_oauth_trigger');
    expect(results(await signIn()).join()).toContain('The start is slow');
  });

  it('tells the agent of a sign-out', async () => {
    await invoke('oauth:revoke', { sourceSlug: 'tracker' });
    await turn(say('And now?'));
    const { body } = model.requests.findLast(hasTools)!;
    // The request carries the earlier turns too, with their own lists of sources. The part after
    // the last tag is the current one.
    expect(JSON.stringify(body.messages).split('<sources>').at(-1)).toContain('tracker (needs auth)');
  });

  const askForKey = async (sourceSlug: string) =>
    cardOf(
      await turn(say('Connect another'), [call('session__source_credential_prompt', { sourceSlug, mode: 'header' })]),
    );
  // `typed` is either a single value or a set of named headers, depending on what the card asks
  // for.
  const respond = (card: string | undefined, typed: object) =>
    invoke('sessions:respondToCredential', chat, card, { type: 'credential', cancelled: false, ...typed });

  it('tells of a mistyped key at once, takes the right one once and sends it', async () => {
    // The service checks the key at this path, so a mistyped one is found when it is entered and
    // not at the first call.
    const testEndpoint = { method: 'GET', path: '/status' };
    const api = { baseUrl: serviceUrl(), authType: 'header', headerName: 'X-Key', testEndpoint };
    addSource('weather', { type: 'api', api });
    const mistyped = await askForKey('weather');
    const [told] = await turn(() => respond(mistyped, { value: 'mistyped' }));
    expect(told?.content).toBe('Authentication failed for weather: The service refused the credentials.');
    const card = await askForKey('weather');
    const answer = () => respond(card, { value: API_KEY });
    const messages = await turn(answer, [call('weather__api_weather', { path: '/now', method: 'GET' })]);
    // "true" shows that the service received the right key, while the agent gets to see it struck
    // out.
    expect(results(messages).join()).toContain('key: true [REDACTED]');
    // The same card is answered a second time, and the server does not accept it again.
    expect(await answer()).toBe(false);
  });

  it('gives a local server the keys that were typed for it', async () => {
    const mcp = { transport: 'stdio', command: process.execPath, args: [LOCAL_SERVER], env: { NOTES_TOKEN: '' } };
    addSource('notes', { type: 'mcp', mcp });
    const card = await askForKey('notes');
    // The typed values are keyed by the name of the environment variable that the local server
    // reads.
    const messages = await turn(() => respond(card, { headers: { NOTES_TOKEN: LOCAL_TOKEN } }), [call('notes__env')]);
    // It stands there for what is struck out.
    expect(results(messages).join()).toContain('"NOTES_TOKEN":"[REDACTED]"');
  });

  const typeKey = (requestId?: string) => respond(requestId, { value: API_KEY });
  // A sign-in is refused as early as its start, so the expectation sits inside the action and the
  // card is checked afterwards like the others.
  const openBrowser = (authRequestId?: string) =>
    expect(
      invoke('oauth:start', { sourceSlug: 'moved', sessionId: chat, authRequestId, callbackUrl: 'http://127.0.0.1:1' }),
    ).rejects.toThrow('address has changed');
  const elsewhere = 'https://other.example';

  const refused = { authStatus: 'failed', authError: expect.stringContaining('address has changed') };
  const taken = { authStatus: 'completed' };

  // The first row moves the address to another host, and the second leaves it but would send the
  // key elsewhere for renewal; both are refused. The third changes just the path on the same
  // server, so the key is taken.
  it.each([
    ['key', 'source_credential_prompt', 'bearer', () => ({ baseUrl: elsewhere }), typeKey, refused],
    ['key', 'source_credential_prompt', 'bearer', () => ({ renewEndpoint: { path: elsewhere } }), typeKey, refused],
    ['key', 'source_credential_prompt', 'bearer', () => ({ baseUrl: `${serviceUrl()}/v2` }), typeKey, taken],
    ['sign-in', 'source_oauth_trigger', 'oauth', () => ({ baseUrl: elsewhere }), openBrowser, refused],
  ])('gives a %s only to the servers that its card names (%#)', async (_what, tool, authType, change, answer, end) => {
    // The address carries a value of its own in its query, which must not end up in the stored
    // card.
    const api = { baseUrl: `${serviceUrl()}?api_key=of-the-address`, authType };
    addSource('moved', { type: 'api', api });
    const card = cardOf(
      await turn(say('Connect it'), [call(`session__${tool}`, { sourceSlug: 'moved', mode: 'bearer' })]),
    );
    // Overwrites the configuration between the card and its answer, so that the card names the old
    // address.
    addSource('moved', { type: 'api', api: { ...api, ...change() } });
    await turn(() => answer(card));
    const { messages } = await session();
    // The card is older than this turn, so `turn` would leave it out of its result. It is looked
    // up by its id in the whole chat.
    expect(messages.find(({ authRequestId }) => authRequestId === card)).toMatchObject(end);
    // It stays in the chat's file, and a shared chat takes it along.
    expect(JSON.stringify(messages)).not.toContain('of-the-address');
  });

  it('runs the message again with a source that has passed its test, and only once', async () => {
    // A new chat without sources, so its first turn begins without the tools of the weather
    // source.
    await openChat();
    const test = [call('session__source_test', { sourceSlug: 'weather' })];
    const [first] = results(await turn(say('Try it'), test));
    expect(first).toContain('✓ API connection successful (authenticated)');
    expect(first).toContain('will auto-restart');
    expect(JSON.stringify(model.requests.findLast(hasTools)!.body.tools)).toContain('mcp__weather__api_weather');
    // This turn began with the source, so `activateTested` answers "now" and asks for no restart.
    // Otherwise each run would test the source and start the next.
    const [second] = results(await turn(say('Once more'), test));
    expect(second).toContain('✓ Source is active in this session');
  });

  it('ends a running call when the user stops', async () => {
    // Listens before the message is sent, or the request could arrive unnoticed.
    const requested = once(service, 'request');
    const stopped = turn(say('Wait for it'), [call('weather__api_weather', { path: '/silent', method: 'GET' })]);
    const [, response] = (await requested) as [unknown, ServerResponse];
    // The listener for the close is in place before the cancel goes out. The service never answers
    // here, so the connection closes because the server process gives up the call.
    await Promise.all([once(response, 'close'), invoke('sessions:cancel', chat), stopped]);
  });

  it('answers while one source is dead, one broken and one never answers', async () => {
    // Three ways to fail: nothing is expected to answer on port 1, "broken" lacks the `api` part
    // that its type calls for, and "silent" accepts a request but never replies.
    addSource('dead', { type: 'mcp', mcp: { transport: 'http', url: 'http://127.0.0.1:1/mcp', authType: 'none' } });
    addSource('broken', { type: 'api' });
    addSource('silent', { type: 'mcp', mcp: { transport: 'http', url: `${serviceUrl()}/silent`, authType: 'none' } });
    await openChat(['dead', 'broken', 'silent', 'weather']);
    // The message names "weather", which may take up to 15 seconds to connect. The others hold the
    // turn up for half a second at most, and the waits run side by side.
    await turn(say('How is the weather?'));
    const request = JSON.stringify(model.requests.findLast(hasTools)!.body);
    expect(request).toContain('silent (still connecting');
    expect(request).toContain('mcp__weather__api_weather');
  });

  it('takes secrets out of configurations that were written by hand', async () => {
    // The token stands in the configuration itself here, where in the notes test it was typed into
    // a card.
    const mcp = { transport: 'stdio', command: process.execPath, args: [LOCAL_SERVER], env: { MY_TOKEN: LOCAL_TOKEN } };
    const oauth = {
      authorizationUrl: serviceUrl(),
      tokenUrl: serviceUrl(),
      clientId: 'id',
      clientSecret: CLIENT_SECRET,
    };
    addSource('nearby', { type: 'mcp', mcp });
    addSource('own', { type: 'api', api: { baseUrl: serviceUrl(), authType: 'oauth', oauth } });
    expect(JSON.stringify(await invoke('sources:get', workspace.id))).not.toContain(CLIENT_SECRET);
    // Using the source gives its local server a reason to start, so that the last test can look at
    // the arguments of that process too.
    await openChat(['nearby']);
    await turn(say('Use nearby'));
  });

  // Has to stay last, since it can find just what the tests before it have left behind.
  it('has left no secret in a file, a log, the arguments of a process or a request to the model', () => {
    const commandOf = (id: string) => {
      try {
        // The arguments are separated by zero bytes, and latin1 turns every byte into a character
        // without failing.
        return readFileSync(`/proc/${id}/cmdline`, 'latin1');
      } catch {
        // It has just ended.
        return '';
      }
    };
    // Folders with a number for a name are processes. On a system without "/proc" this part of the
    // search is empty.
    const processes = existsSync('/proc') ? readdirSync('/proc').filter(Number) : [];
    const said = [earlierOutput, server.output(), JSON.stringify([model.requests, events])];
    const everything = [...said, ...storedTexts(home.env.HOME!), ...processes.map(commandOf)];
    // Collects the secrets that were found instead of a yes or no, so a failure shows which one
    // got out.
    const leaks = [API_KEY, LOCAL_TOKEN, CLIENT_SECRET, ...tracker.secrets].filter((secret) =>
      everything.some((text) => text.includes(secret)),
    );
    expect(leaks).toEqual([]);
  });
});
