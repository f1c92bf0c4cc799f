/*
 * Checks the window's bridge from the outside. The server tests run real WebSocket servers on this
 * machine, whose answers name the server that gave them, so that the routing shows in the result.
 * The capability, sign-in and log tests replace the client and the main process with small fakes
 * that record what they are asked. Servers and the clients caught at the start register their own
 * teardown, which runs after each test.
 */
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { bridgeMethods } from './bridge-methods.ts';
import { serveCapabilities } from './capabilities.ts';
import { connectWindow } from './connect-window.ts';
import type { BridgeBoot, BridgeNative } from './contract.ts';
import { signInMethods } from './sign-in.ts';
import { reportStatus } from './status-report.ts';

/**
 * `start` spreads the port and token of a case over it. Where it goes to `bridgeMethods` as it is,
 * only its environment and sharing problem are read.
 */
const boot: BridgeBoot = {
  pageOrigin: 'http://velto.localhost:1',
  webContentsId: 4,
  port: 1,
  token: 't',
  workspaceId: 'home',
  remoteServer: null,
  namedServer: null,
  language: 'en',
  environment: {},
};
const cleanups: (() => unknown)[] = [];
afterEach(async () => {
  // `splice(0)` empties the list, so no cleanup runs twice. The last added goes first, which
  // destroys the clients before their servers are closed.
  for (const cleanup of cleanups.splice(0).toReversed()) await cleanup();
});

describe('the servers of a window', () => {
  // What both servers answer to a switch. While it is undefined, they answer with the asked id and
  // no remote server. It outlives a test, so a test that sets it has to clear it.
  let switched: object | undefined;
  const toldOf: string[] = [];
  // The name doubles as the one token that the server accepts.
  async function startServer(name: string) {
    const server = new WsRpcServer({ localListener: name === 'host', validateToken: async (token) => token === name });
    // Echoes the caller's context and the arguments as they arrived, which shows whether ids were
    // translated on the way.
    server.handle('sessions:get', (context, ...args: unknown[]) => ({ name, context, args }));
    server.handle('window:switchWorkspace', (_context, workspaceId: string) => {
      toldOf.push(`${name}: ${workspaceId}`);
      return switched ?? { workspaceId, remoteServer: null };
    });
    await server.listen();
    cleanups.push(() => server.close());
    return server;
  }
  const start = (change: Partial<BridgeBoot>) => {
    const made: WsRpcClient[] = [];
    // Holds back the real `connect`, so that the clients are caught before they open a socket. The
    // subclass for remote servers inherits the method, so the spy on the prototype catches it too.
    const connect = vi.spyOn(WsRpcClient.prototype, 'connect').mockImplementation(function (this: WsRpcClient) {
      made.push(this);
    });
    const connection = connectWindow({ ...boot, ...change });
    // Has to come before the loop, where `client.connect()` would otherwise push onto the very
    // list being walked and open nothing.
    connect.mockRestore();
    for (const client of made) {
      client.connect();
      cleanups.push(() => client.destroy());
    }
    return { ...connection, made };
  };

  it('are this host alone for a workspace of its own', async () => {
    const host = await startServer('host');
    const { client, workspaceIds, made } = start({ port: host.port, token: 'host' });
    // Without a remote server the routed client uses the host's client for both of its sides.
    expect(made).toHaveLength(1);
    expect(workspaceIds()).toEqual(['home']);
    const context = { clientId: expect.any(String), workspaceId: 'home', webContentsId: 4 };
    expect(await client.invoke('sessions:get')).toMatchObject({ name: 'host', context });
  });

  it('are two for a workspace that lives elsewhere', async () => {
    const [host, far] = [await startServer('host'), await startServer('far')];
    const remoteServer = { url: `ws://127.0.0.1:${far.port}`, token: 'far', remoteWorkspaceId: 'rw' };
    const connection = start({ port: host.port, token: 'host', remoteServer });
    const { client, workspaceIds } = connection;
    expect(workspaceIds()).toEqual(['home', 'rw']);
    // The mapping set at connect turns `home`, the id on this machine, into `rw`, the id that the
    // far server knows.
    expect(await client.invoke('sessions:get', 'home')).toMatchObject({ name: 'far', args: ['rw'] });
    const open = vi.fn();
    client.handleCapability('client:openExternal', open);
    const [window = ''] = far.findClientsWithCapability('client:openExternal');
    await far.invokeClient(window, 'client:openExternal', 'https://a.example/sign-in');
    for (const link of ['ssh://a.example', 'velto://action/copy?text=x'])
      await expect(far.invokeClient(window, 'client:openExternal', link)).rejects.toThrow('not a web address');
    // The far server sent one argument. The `true` is added on this side, and the two refused
    // links never reached the handler.
    expect(open.mock.calls).toEqual([['https://a.example/sign-in', true]]);
    // A remote server is not offered these at connect, so it finds no client to ask.
    for (const capability of ['client:openPath', 'client:confirmDialog', 'client:openFileDialog'])
      expect(far.findClientsWithCapability(capability)).toEqual([]);
    const api = bridgeMethods(boot, {} as BridgeNative, connection, () => null);

    // `far` refuses this token, which makes it a probe: calls fail as soon as the window really
    // connects with it.
    const renewed = { ...remoteServer, token: 'renewed' };
    host.handle('workspaces:updateRemote', () => ({ success: true }));
    switched = { workspaceId: 'home', remoteServer: renewed };
    // Not this window's workspace, so no switch follows and the old connection still answers.
    await api.updateWorkspaceRemoteServer('elsewhere', renewed);
    expect(await client.invoke('sessions:get')).toMatchObject({ name: 'far' });
    // The window's own id leads to a switch, whose answer carries the new token. The refusal below
    // proves that a new connection was made with it.
    await api.updateWorkspaceRemoteServer('home', renewed);
    await expect(client.invoke('sessions:get')).rejects.toThrow('Invalid token');

    // Another window corrects the address.
    const [corrected, moved] = [{ ...remoteServer, remoteWorkspaceId: 'moved' }, { id: 'home' }];
    // The window now knows the token `renewed` and the id `rw`, while the list says `far` and
    // `moved`. Two of the three compared fields differ, so the push causes a switch.
    host.handle('workspaces:get', () => [{ ...moved, remoteServer: corrected }]);
    switched = { workspaceId: 'home', remoteServer: corrected };
    host.push('workspaces:changed', { to: 'all' });
    // The list is read and the switch made in the background, so there is no promise to await.
    await vi.waitFor(() => expect(workspaceIds()).toEqual(['home', 'moved']));
    expect(await client.invoke('sessions:get')).toMatchObject({ name: 'far' });

    // A switch now answers with `remoteServer: null`, which takes the window back to the host,
    // where `other` arrives untranslated.
    switched = undefined;
    await api.switchWorkspace('other');
    expect(workspaceIds()).toEqual(['other']);
    expect(await client.invoke('sessions:get', 'other')).toMatchObject({ name: 'host', args: ['other'] });
  });

  it('are the one that the user named, and the host for what acts on the window', async () => {
    const [host, far] = [await startServer('host'), await startServer('far')];
    for (const server of [host, far]) server.handle('menu:zoomIn', ({ webContentsId }) => webContentsId);
    const namedServer = { url: `ws://127.0.0.1:${far.port}`, token: 'far' };
    const connection = start({ port: host.port, token: 'host', workspaceId: 'theirs', namedServer });
    const { client, isThinClient, workspaceIds } = connection;
    expect([client.getConnectionState().mode, isThinClient]).toEqual(['remote', true]);
    expect(await client.invoke('sessions:get')).toMatchObject({ name: 'far', context: { workspaceId: 'theirs' } });
    expect(await client.invoke('menu:zoomIn')).toBe(4);
    const close = vi.fn();
    client.on('window:closeRequested', close);
    // `far` pushes false first, then `host` pushes true. A single call with true may arrive, so
    // the push of the named server has to be dropped.
    for (const server of [far, host]) server.push('window:closeRequested', { to: 'all' }, server === host);
    await vi.waitFor(() => expect(close.mock.calls).toEqual([[true]]));
    await bridgeMethods(boot, {} as BridgeNative, connection, () => null).switchWorkspace('other');
    expect(workspaceIds()).toEqual(['other']);
    // One switch is told to both servers, the named one first. The slice skips what earlier tests
    // left in the list.
    expect(toldOf.slice(-2)).toEqual(['far: other', 'host: other']);
  });
});

it('hands what a server asks of this machine to the main process, one value only', async () => {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const client = {
    invoke: vi.fn(),
    on: vi.fn(),
    handleCapability: (channel: string, handler: () => unknown) => void handlers.set(channel, handler),
  };
  const native = { invoke: vi.fn(async () => ({ response: 1 })) };
  serveCapabilities(client, native as unknown as BridgeNative);
  expect(handlers.size).toBe(6);
  // Only a second argument of exactly `true` would be passed on, so `'more'` is dropped.
  expect(await handlers.get('client:confirmDialog')!({ title: 'Sure?' }, 'more')).toEqual({ response: 1 });
  expect(native.invoke).toHaveBeenCalledExactlyOnceWith('__dialog:showMessageBox', { title: 'Sure?' });
});

describe('sign-ins', () => {
  const started = { authUrl: 'https://provider.example/auth', state: 's1', flowId: 'f1' };

  // Both fakes write to one list, so the order of calls across server and main process can be
  // checked. `answers` is spread over both tables and replaces a default by its channel, whichever
  // side owns it.
  function setUp(query: Record<string, string>, answers: Record<string, unknown> = {}) {
    const calls: unknown[][] = [];
    const respond =
      (results: Record<string, unknown>) =>
      async (channel: string, ...args: unknown[]) => {
        // Noted before the answer, so a call that fails is in the list too.
        calls.push([channel, ...args]);
        const result = results[channel];
        // An `Error` is thrown, a function is called anew each time, and anything else is returned
        // as it is. A channel without an entry answers undefined.
        if (result instanceof Error) throw result;
        return typeof result === 'function' ? result() : result;
      };
    const client = {
      invoke: respond({
        'oauth:start': started,
        'chatgpt:startOAuth': started,
        'oauth:complete': { success: true, email: 'a@b.c', token: 'secret' },
        ...answers,
      }),
      on: vi.fn(),
      handleCapability: vi.fn(),
    };
    const native = {
      invoke: respond({
        '__oauth:openCallbackServer': { id: 'cb', url: 'http://localhost:6477' },
        '__oauth:waitForCallback': { query },
        ...answers,
      }),
    };
    const methods = signInMethods(client, native as unknown as BridgeNative, () => ['here']);
    return { methods, channels: () => calls.map(([channel]) => channel), calls };
  }

  it('exchange the code of the redirect that belongs to them', async () => {
    const { methods, calls } = setUp({ code: 'c', state: 's1' });
    // The server's answer also holds a token. `toEqual` would fail on that extra key, so it must
    // not reach the page.
    expect(await methods.performOAuth({ sourceSlug: 'mail', sessionId: 'x' })).toEqual({
      success: true,
      email: 'a@b.c',
      error: undefined,
    });
    // The callback address has to exist before the flow starts with it, and the server behind it
    // is closed last. The wait and the exchange both carry the state `s1` that the start gave out.
    expect(calls).toEqual([
      ['__oauth:openCallbackServer', {}],
      [
        'oauth:start',
        { sourceSlug: 'mail', callbackUrl: 'http://localhost:6477/callback', sessionId: 'x', authRequestId: undefined },
      ],
      ['__shell:openExternal', started.authUrl],
      ['__oauth:waitForCallback', 'cb', 's1'],
      ['oauth:complete', { flowId: 'f1', code: 'c', state: 's1' }],
      ['__oauth:closeCallbackServer', 'cb'],
    ]);
  });

  it('that are begun anew share the outcome of the last attempt', async () => {
    const pages = [Promise.withResolvers<unknown>(), Promise.withResolvers<unknown>()];
    const waiting = pages.map(({ promise }) => promise);
    // Each wait takes the next promise, so the test can end either attempt by itself.
    const { methods, channels } = setUp({}, { '__oauth:waitForCallback': () => waiting.shift() });
    const begin = () => methods.performOAuth({ sourceSlug: 'mail' });
    const opened = (count: number) =>
      vi.waitFor(() => expect(channels().filter((name) => name === '__oauth:waitForCallback')).toHaveLength(count));
    // Begun in the same turn, these two lead to one wait only. The third, begun while that one is
    // open, leads to the second.
    const attempts = [begin(), begin()];
    await opened(1);
    attempts.push(begin());
    await opened(2);
    // The overtaken attempt fails, yet its callers must get the success of the second page.
    pages[0]!.reject(new Error('The callback server was closed'));
    pages[1]!.resolve({ query: { code: 'c', state: 's1' } });
    const signedIn = expect.objectContaining({ success: true });
    expect(await Promise.all(attempts)).toEqual([signedIn, signedIn, signedIn]);
  });

  // The rows also fix the order of the checks: an error wins over a valid code and state, and is
  // told even when the state is missing. An empty description falls back to the error itself, here
  // `denied`.
  it.each([
    [{ code: 'c', state: 'other' }, 'OAuth state mismatch - possible CSRF attack'],
    [{ code: 'c' }, 'OAuth state mismatch - possible CSRF attack'],
    [{ state: 's1' }, 'No authorization code received'],
    [{ error: 'denied', error_description: '', code: 'c', state: 's1' }, 'denied'],
    [{ error: 'denied', error_description: 'You said no' }, 'You said no'],
  ])('refuse the redirect %j', async (query, error) => {
    const { methods, channels } = setUp(query);
    expect(await methods.performOAuth({ sourceSlug: 'mail' })).toEqual({ success: false, error });
    // The flow on the server is given up first, then the callback server is closed, so a refused
    // redirect leaves neither open.
    expect(channels().slice(-2)).toEqual(['oauth:cancel', '__oauth:closeCallbackServer']);
  });

  // The last column holds the final channels called, which depend on how far the flow came: a
  // refused start closes the callback server, and a flow that was started is cancelled before
  // that.
  it.each<[string, Record<string, unknown>, string, string[]]>([
    [
      'a taken port',
      { '__oauth:openCallbackServer': new Error('Port 1455 is already in use') },
      'Port 1455 is already in use',
      [],
    ],
    [
      'a refused start',
      { 'chatgpt:startOAuth': new Error('') },
      'ChatGPT OAuth flow failed',
      ['__oauth:closeCallbackServer'],
    ],
    [
      'an address that starts a program',
      { 'chatgpt:startOAuth': { ...started, authUrl: 'file:///bin/x' } },
      'The sign-in address is not a web address',
      ['chatgpt:cancelOAuth', '__oauth:closeCallbackServer'],
    ],
  ])('answer %s instead of failing', async (_name, answers, error, ending) => {
    const { methods, channels } = setUp({}, answers);
    expect(await methods.startChatGptOAuth('slug', new AbortController().signal)).toEqual({ success: false, error });
    // Counts from the length, since for an empty ending `slice(-0)` would give the whole list.
    expect(channels().slice(channels().length - ending.length)).toEqual(ending);
    expect(channels()).not.toContain('__shell:openExternal');
  });
});

it('tells the log how a remote connection fares', () => {
  const lines: string[] = [];
  const send = (_channel: string, { level, message }: { level: string; message: string }) =>
    lines.push(`${level} ${message}`);
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const report = (change: Partial<TransportConnectionState>) =>
    reportStatus({ mode: 'remote', status: 'connecting', url: 'wss://far', attempt: 0, updatedAt: 0, ...change }, {
      send,
    } as Pick<BridgeNative, 'send'>);
  // Seven reports make five lines: a local connection and one that is still connecting are passed
  // over.
  report({ mode: 'local', status: 'failed' });
  report({ status: 'connecting' });
  report({ status: 'connected' });
  report({ status: 'reconnecting', attempt: 2, nextRetryInMs: 4000, lastClose: { code: 1006 } });
  // Without a delay, a close or an error there is nothing more to tell, and the line says so.
  report({ status: 'reconnecting', attempt: 2 });
  report({ status: 'disconnected', lastClose: { code: 4005, reason: 'Auth failed' } });
  report({ status: 'failed', lastError: { kind: 'auth', code: 'AUTH_FAILED', message: 'Invalid token' } });
  expect(lines).toEqual([
    'info [transport] connected to wss://far',
    'warn [transport] reconnecting (attempt 2) retry in 4000ms — close 1006',
    'warn [transport] reconnecting (attempt 2) — no additional details',
    'error [transport] disconnected — close 4005 (Auth failed)',
    'error [transport] failed — auth [AUTH_FAILED]: Invalid token',
  ]);
});
