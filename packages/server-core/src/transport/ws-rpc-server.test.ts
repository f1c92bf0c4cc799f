/*
 * Runs a real server on loopback sockets and checks who is admitted, what a returning client is
 * replayed, how calls on clients fail, and when silent connections are cut. Two kinds of
 * counterpart talk to it: the real client, and a bare socket whose envelopes the test writes
 * itself to get at malformed or badly timed traffic. Servers and connections put their undoing
 * into one shared list, which is emptied after every test. Bare sockets must send a handshake and
 * wait for its acknowledgement before they ask for anything. Tests about time fake just the timer
 * functions they name, and do so before the timers in question are started.
 */
import {
  DISCONNECTED_CLIENT_TTL_MS,
  HEARTBEAT_INTERVAL_MS,
  type MessageEnvelope,
} from '@velto/shared/protocol/envelope';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { eventually } from '@velto/test-kit/waiting';
import { CLIENT_OPEN_FILE_DIALOG, requestClientOpenExternal, requestClientOpenPath } from './capabilities.ts';
import { WsRpcClient, type WsRpcClientOptions } from './ws-rpc-client.ts';
import { WsRpcServer, type WsRpcServerOptions } from './ws-rpc-server.ts';

/** Patient, since other tests keep the machine busy. */

const cleanups: (() => unknown)[] = [];

// Real timers come back first: a cleanup that waits for a timeout would hang on a clock that
// nobody advances.
afterEach(async () => {
  vi.useRealTimers();
  // Taking everything out at once leaves the next test an empty list. The reversed order ends
  // connections before the server they were opened to.
  for (const cleanup of cleanups.splice(0).toReversed()) await cleanup();
});

/**
 * Authentication is off unless the options turn it on, since they are spread last. The cleanup is
 * registered after listening has succeeded, so a server that fails to start leaves none behind.
 */
async function startServer(options: WsRpcServerOptions = {}): Promise<WsRpcServer> {
  const server = new WsRpcServer({ requireAuth: false, ...options });
  // Echoes the context, so that a client can learn its own id and what the server took over from
  // its handshake.
  server.handle('test:context', (context) => context);
  await server.listen();
  cleanups.push(() => server.close());
  return server;
}

/**
 * Without automatic reconnection a client that was cut stays away, and the counts of connected
 * clients hold still. The connection need not be up on return: the first invoke waits for it, so
 * tests await a call before they count.
 */
function connect(server: WsRpcServer, options: WsRpcClientOptions = {}): WsRpcClient {
  const client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, ...options });
  cleanups.push(() => client.destroy());
  return client;
}

/**
 * Also serves as a barrier: once it resolves, the server has admitted the client and answered it.
 */
const idOf = async (client: WsRpcClient) => ((await client.invoke('test:context')) as { clientId: string }).clientId;

/** A connection that says what the test wants, message by message. */
async function openRaw(server: WsRpcServer, headers: Record<string, string> = {}) {
  const ws = new WebSocket(`ws://127.0.0.1:${server.port}`, { headers });
  const received: MessageEnvelope[] = [];
  // Created at once, because the server may close the connection before the test gets round to
  // waiting. It resolves to the close code.
  const closed = new Promise<number>((resolve) => ws.on('close', resolve));
  ws.on('message', (data) => received.push(JSON.parse(String(data))));
  // An error event without a listener would be thrown and fail the run; the tests judge by the
  // close code and the messages instead.
  ws.on('error', () => {});
  cleanups.push(() => ws.terminate());
  await new Promise((resolve) => ws.on('open', resolve));
  const send = (message: unknown) => ws.send(typeof message === 'string' ? message : JSON.stringify(message));
  // The given fields come last and so replace the defaults.
  const handshake = (fields: object = {}) => send({ id: 'h', type: 'handshake', protocolVersion: '1.0', ...fields });
  // Counts from the opening of the connection, not from the last wait: after a handshake, next(3)
  // waits for the acknowledgement and two more messages.
  const next = (count = 1) => eventually(() => expect(received.length).toBeGreaterThanOrEqual(count));
  return { ws, received, closed, send, handshake, next };
}

// Both clients come over loopback and claim the same webContentsId, so it is the listener they
// came in by that makes the difference.
it("serves what concerns the server's machine to its own windows only", async () => {
  const server = await startServer({ host: '0.0.0.0', localListener: true });
  const [mine, open] = ['terminal:create', 'workspaces:get'];
  for (const channel of [mine, open]) server.handle(channel, () => 'served');
  const own = new WsRpcClient(`ws://127.0.0.1:${server.localPort}`, { webContentsId: 1 });
  cleanups.push(() => own.destroy());
  const elsewhere = connect(server, { webContentsId: 1 });
  expect(await Promise.all([mine, open].map((channel) => own.invoke(channel)))).toEqual(['served', 'served']);
  expect(await elsewhere.invoke(open)).toBe('served');
  await expect(elsewhere.invoke(mine)).rejects.toMatchObject({ code: 'CHANNEL_NOT_FOUND' });
  // Must follow the calls: until the handshake has brought the server's list of channels, the
  // client reports any channel as available.
  expect([mine, open].map((channel) => elsewhere.isChannelAvailable(channel))).toEqual([false, true]);
});

describe('admission', () => {
  const checks = {
    requireAuth: true,
    validateToken: async (token: string) => token === 'good',
    validateSessionCookie: async (cookie: string) => cookie === 'session=good',
  };
  // The columns are name, first message, close code and error text. Rows without a text expect the
  // connection to close with no message at all. Version 1.7 gets as far as the token check, so a
  // differing minor version is accepted, while 2.1 is refused for its major one.
  it.each<[string, unknown, number, string?]>([
    ['text that is no JSON', '{', 4002],
    ['JSON that is no envelope', { id: '', type: 'handshake' }, 4002],
    ['a request first', { id: '1', type: 'request', channel: 'x' }, 4003],
    ['no version', { id: 'h', type: 'handshake' }, 4004, 'Missing protocolVersion. Server protocol 1.0'],
    [
      'another version',
      { id: 'h', type: 'handshake', protocolVersion: '2.1' },
      4004,
      'Server protocol 1.0, client 2.1',
    ],
    ['no token', { id: 'h', type: 'handshake', protocolVersion: '1.7' }, 4005, 'Token required'],
    ['a wrong token', { id: 'h', type: 'handshake', protocolVersion: '1.0', token: 'bad' }, 4005, 'Invalid token'],
  ])('refuses %s', async (_name, message, code, text) => {
    const { received, closed, send } = await openRaw(await startServer(checks));
    send(message);
    expect(await closed).toBe(code);
    // Read after the close, when nothing more can arrive, so an empty list really means that
    // nothing was said.
    expect(received.map(({ error }) => error?.message)).toEqual(text ? [text] : []);
  });

  it.each([
    [{ cookie: 'session=good' }, 'handshake_ack'],
    [{ cookie: 'session=bad' }, 'error'],
    // A foreign page's connection carries our cookie too.
    [{ cookie: 'session=good', origin: 'http://elsewhere.example' }, 'error'],
  ])('judges the cookie of %j', async (headers, answer) => {
    const { received, handshake, next } = await openRaw(await startServer(checks), headers);
    handshake();
    await next();
    expect(received[0]!.type).toBe(answer);
  });

  // A connection without an Origin header passes on its token alone, even though admitsOrigin
  // names a single origin. The text "null", which browsers send for an opaque origin, is judged
  // like any other origin and refused.
  it.each([
    [{}, 'handshake_ack'],
    [{ origin: 'http://ours.example' }, 'handshake_ack'],
    [{ origin: 'http://elsewhere.example' }, 'error'],
    [{ origin: 'null' }, 'error'],
  ])('judges a good token from %j', async (headers, answer) => {
    const server = await startServer({ ...checks, admitsOrigin: (origin) => origin === 'http://ours.example' });
    const { received, handshake, next } = await openRaw(server, headers);
    handshake({ token: 'good' });
    await next();
    expect(received[0]!.type).toBe(answer);
  });

  it('answers who guesses tokens ever later, and the right token at once', async () => {
    const onGuessing = vi.fn<(address: string) => void>();
    const server = await startServer({ ...checks, onGuessing });
    const guess = async (token: string) => {
      const raw = await openRaw(server);
      raw.handshake({ token });
      return raw;
    };
    // One after the other, so that ten failures are complete before the next guess begins.
    for (let count = 0; count < 10; count++) await (await guess(`guess ${count}`)).closed;
    const late = await Promise.all([guess('eleventh'), guess('twelfth')]);
    const right = await guess('good');
    await right.next();
    expect(right.received[0]!.type).toBe('handshake_ack');
    // The right token, sent last, has its answer while both earlier guesses still wait: the delay
    // does not hold up a correct token from the same address.
    expect(late.map(({ received }) => received.length)).toEqual([0, 0]);
    // The delayed guess does get its answer in the end, and twelve wrong tokens have led to one
    // report, not one each.
    await late[0]!.next();
    expect(onGuessing).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('127.0.0.1'));
  });

  it('closes a connection that says nothing, or speaks while its credentials are checked', async () => {
    // The check never finishes, so the second handshake is bound to arrive while it is still
    // running.
    const server = await startServer({ requireAuth: true, validateToken: () => new Promise(() => {}) });
    const hasty = await openRaw(server);
    hasty.handshake({ token: 'x' });
    hasty.handshake({ token: 'x' });
    expect(await hasty.closed).toBe(4003);
    // Faked before the silent connection opens, so that the server's time limit for it runs on the
    // clock that the test advances.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const silent = await openRaw(server);
    await vi.advanceTimersByTimeAsync(5000);
    expect(await silent.closed).toBe(4001);
  });

  // The stranger's token is wrong as well, but an error message would show that it had been read
  // and judged. The empty list shows that the size alone ended the connection. After admission, an
  // argument ten times as long goes through.
  it('takes large messages only from clients', async () => {
    const server = await startServer(checks);
    const stranger = await openRaw(server);
    stranger.handshake({ token: 'x'.repeat(200_000) });
    await stranger.closed;
    expect(stranger.received).toEqual([]);
    const client = connect(server, { token: 'good' });
    await expect(client.invoke('test:context', 'x'.repeat(2_000_000))).resolves.toBeDefined();
  });

  // The check is held open until the socket has closed and then succeeds. An approval that comes
  // too late must neither add a client nor announce one.
  it('leaves no client behind when the connection closes during the check', async () => {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const onClientConnected = vi.fn();
    const server = await startServer({ requireAuth: true, validateToken: () => promise, onClientConnected });
    const { ws, closed, handshake } = await openRaw(server);
    handshake({ token: 'x' });
    ws.close();
    await closed;
    resolve(true);
    await promise;
    expect(server.getConnectedClientCount()).toBe(0);
    expect(onClientConnected).not.toHaveBeenCalled();
  });

  it('holds no more clients than allowed, without counting those that left', async () => {
    const server = await startServer({ maxClients: 1 });
    const first = await openRaw(server);
    first.handshake();
    await first.next();
    // This connection sends no handshake: the limit is applied before one is needed.
    expect(await (await openRaw(server)).closed).toBe(4008);
    first.ws.terminate();
    await eventually(() => expect(server.getConnectedClientCount()).toBe(0));
    // The client that left can still be resumed for a while, but must not take up the single
    // place.
    await idOf(connect(server));
  });
});

// The long answer is about 640,000 characters of JSON. Both rows use the same port property; the
// localListener option alone decides whether compression is negotiated.
it.each([
  ['another machine, compressed', false, 'permessage-deflate'],
  ["this machine's windows, as it is", true, ''],
])('sends a long answer whole to %s', async (_name, localListener, extension) => {
  const server = await startServer({ localListener });
  const long = Array.from({ length: 50_000 }, (_, n) => `line ${n}`);
  server.handle('test:long', () => long);
  const { ws, received, handshake, send, next } = await openRaw(server);
  expect(ws.extensions.split(';')[0]).toBe(extension);
  handshake();
  await next();
  // Both requests go out without a pause, and their answers may arrive in either order, so the
  // long one is looked up by its id.
  for (const channel of ['test:long', 'test:context']) send({ id: channel, type: 'request', channel });
  await next(3);
  expect(received.find(({ id }) => id === 'test:long')?.result).toEqual(long);
});

describe('replay', () => {
  // Connects to workspace "a", breaks the line and waits until the server has noticed. The
  // returned function comes back under the old id, with fields that a test can replace to spoil
  // the resumption.
  async function loseClient(server: WsRpcServer) {
    const raw = await openRaw(server);
    raw.handshake({ workspaceId: 'a' });
    await raw.next();
    raw.ws.terminate();
    await eventually(() => expect(server.getConnectedClientCount()).toBe(0));
    const { clientId } = raw.received[0]!;
    return async (fields: object = {}) => {
      const back = await openRaw(server);
      back.handshake({ workspaceId: 'a', reconnectClientId: clientId, lastSeq: 0, ...fields });
      await back.next();
      return { ...back, clientId, ack: back.received[0]! };
    };
  }

  // The columns are events missed, the stale flag and events replayed. With 500 missed, all come
  // again; with 501 none do, and the client is told that it is stale instead of getting a partial
  // replay.
  it.each([
    [500, undefined, 500],
    [501, true, 0],
  ])('of %i missed events: stale %s', async (missed, stale, replayed) => {
    const server = await startServer();
    const comeBack = await loseClient(server);
    for (let n = 0; n < missed; n++) server.push('test:event', { to: 'workspace', workspaceId: 'a' }, n);
    const { ack, received, next, clientId } = await comeBack();
    expect(ack).toMatchObject({ type: 'handshake_ack', clientId, reconnected: true });
    expect(ack.stale).toBe(stale);
    server.push('test:event', { to: 'all' }, 'live');
    // The acknowledgement, the replayed events and the live one.
    await next(replayed + 2);
    // Numbering runs on through the gap. For 500 missed the client sees 1 to 501, the last being
    // the live event; for 501 missed it sees just 502.
    expect(received.slice(1).map(({ seq }) => seq)).toEqual(
      Array.from({ length: replayed + 1 }, (_, index) => missed - replayed + index + 1),
    );
  });

  // An undefined lastSeq is dropped by JSON, so that row sends a handshake without the field. In
  // each case the client is still admitted, but as a new one with a new id.
  it.each([
    ['another workspace', { workspaceId: 'b' }],
    ['another window', { webContentsId: 5 }],
    ['no last number', { lastSeq: undefined }],
    ['an unknown id', { reconnectClientId: 'nobody' }],
  ])('is not given to %s', async (_name, fields) => {
    const { ack, clientId } = await (await loseClient(await startServer({ localListener: true })))(fields);
    expect(ack.clientId).not.toBe(clientId);
    expect(ack.reconnected).toBeUndefined();
  });

  it('follows the client to the workspace that its window switched to', async () => {
    const server = await startServer();
    server.handle('test:switch', ({ clientId }, id: string) => server.updateClientWorkspace(clientId, id));
    const raw = await openRaw(server);
    raw.handshake({ workspaceId: 'a' });
    await raw.next();
    raw.send({ id: '1', type: 'request', channel: 'test:switch', args: ['b'] });
    // Waits for the answer to the switch, so that the move is complete before the line breaks.
    await raw.next(2);
    raw.ws.terminate();
    await eventually(() => expect(server.getConnectedClientCount()).toBe(0));
    const back = await openRaw(server);
    // Names the new workspace. Had the server kept "a" for this client, it would be refused
    // resumption like the row with another workspace above.
    back.handshake({ workspaceId: 'b', reconnectClientId: raw.received[0]!.clientId, lastSeq: 0 });
    await back.next();
    expect(back.received[0]!.reconnected).toBe(true);
  });

  // The old socket stays open here, so the server holds two lines for one client until the
  // handshake replaces the first. With lastSeq 0 the client says that event 1 never reached it,
  // although it was sent.
  it('reaches a client that is back before the server noticed that its old line is dead', async () => {
    const onClientDisconnected = vi.fn();
    const server = await startServer({ onClientDisconnected });
    const old = await openRaw(server);
    old.handshake();
    await old.next();
    server.push('test:event', { to: 'all' }, 'lost on the way');
    const { clientId } = old.received[0]!;
    const back = await openRaw(server);
    back.handshake({ reconnectClientId: clientId, lastSeq: 0 });
    await back.next(2);
    expect(back.received).toMatchObject([
      { clientId, reconnected: true },
      { seq: 1, args: ['lost on the way'] },
    ]);
    expect(server.getConnectedClientCount()).toBe(1);
    await old.closed;
    expect(onClientDisconnected).toHaveBeenCalledExactlyOnceWith(clientId);
  });

  it('ends a minute after the client left', async () => {
    const server = await startServer();
    // Faked before the client is lost, since the limit on its resumption starts to run then.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const comeBack = await loseClient(server);
    vi.advanceTimersByTime(DISCONNECTED_CLIENT_TTL_MS);
    expect((await comeBack()).ack.reconnected).toBeUndefined();
  });
});

describe('calls on a client', () => {
  const link = 'https://example.com';
  it('are answered by the handler of a declared capability', async () => {
    const server = await startServer();
    const client = connect(server, { clientCapabilities: ['client:openExternal', 'client:openPath', 'client:x'] });
    client.handleCapability('client:openExternal', async (url) => `opened ${String(url)}`);
    client.handleCapability('client:openPath', () => {
      throw new Error('Handler blew up');
    });
    const id = await idOf(client);
    expect(await server.invokeClient(id, 'client:openExternal', link)).toBe(`opened ${link}`);
    expect(await requestClientOpenPath(server, id, '/x')).toEqual({ error: 'Handler blew up' });
    // A plain Error has no known code, so the client sends HANDLER_ERROR. The helper above turns
    // the same failure into a result instead of throwing.
    await expect(server.invokeClient(id, 'client:openPath')).rejects.toMatchObject({ code: 'HANDLER_ERROR' });
    // Three different refusals: "client:x" is declared but has no handler, so the client itself
    // answers; "client:y" was never declared, so the server refuses; an unknown id has no client
    // to ask.
    await expect(server.invokeClient(id, 'client:x')).rejects.toMatchObject({ code: 'CHANNEL_NOT_FOUND' });
    await expect(server.invokeClient(id, 'client:y')).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' });
    await expect(server.invokeClient('nobody', 'client:x')).rejects.toMatchObject({ code: 'CLIENT_DISCONNECTED' });
    expect(await requestClientOpenExternal(server, 'nobody', link)).toEqual({
      opened: false,
      error: 'CLIENT_DISCONNECTED: Client not connected: nobody',
      authUrl: link,
    });
  });

  // The handler never answers, so the pending call can settle only through the end of the
  // connection. Closing the server is not awaited, which lets the test await the rejection first.
  // afterEach closes that server again, so close has to bear a second call.
  it.each([
    ['leaves', (_server: WsRpcServer, client: WsRpcClient) => client.destroy(), /^Client disconnected: /],
    ['loses its server', (server: WsRpcServer) => void server.close(), /^Server shutting down$/],
  ])('fail when the client %s', async (_name, end, message) => {
    const server = await startServer();
    const client = connect(server, { clientCapabilities: ['client:x'] });
    client.handleCapability('client:x', () => new Promise(() => {}));
    const call = server.invokeClient(await idOf(client), 'client:x');
    end(server, client);
    await expect(call).rejects.toMatchObject({ code: 'CLIENT_DISCONNECTED', message: expect.stringMatching(message) });
  });

  it('find the capable clients of a workspace', async () => {
    const server = await startServer();
    const ids = [];
    for (const workspaceId of ['a', 'b', 'a']) {
      // Connected one at a time, because the expected lists compare order as well as content.
      ids.push(await idOf(connect(server, { workspaceId, clientCapabilities: ['client:x'] })));
    }
    // In the right workspace but without the capability, so it must appear in neither list.
    await idOf(connect(server, { workspaceId: 'a' }));
    expect(server.findClientsWithCapability('client:x')).toEqual(ids);
    expect(server.findClientsWithCapability('client:x', { workspaceId: 'a' })).toEqual([ids[0], ids[2]]);
  });
});

it('cuts a client that answers no pings', async () => {
  // Faked before the server starts, so that its heartbeat runs on this clock. Timeouts stay real.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const server = await startServer();
  const deaf = await openRaw(server);
  // The ws library answers pings by itself through this method; replacing it makes the connection
  // look dead while it stays open.
  deaf.ws.pong = () => {};
  deaf.handshake();
  const client = connect(server);
  // The expected count after each heartbeat: the deaf connection outlasts two of them and is gone
  // after the third, while the client that answers remains.
  for (const connected of [2, 2, 1]) {
    // Answers come after the ping, and the second call after the pong.
    await idOf(client);
    await idOf(client);
    vi.advanceTimersByTime(HEARTBEAT_INTERVAL_MS);
    await eventually(() => expect(server.getConnectedClientCount()).toBe(connected));
  }
});

it('keeps a client whose pongs wait behind what it sends', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const server = await startServer();
  const busy = await openRaw(server);
  busy.ws.pong = () => {};
  busy.handshake();
  await busy.next();
  // Five rounds are more than the three that end a silent connection in the test above. One
  // request per interval must count as life even though no pong is ever sent.
  for (let round = 1; round <= 5; round++) {
    busy.send({ id: `${round}`, type: 'request', channel: 'test:context' });
    // The answer proves that the server has received the request before the clock moves on.
    await busy.next(round + 1);
    vi.advanceTimersByTime(HEARTBEAT_INTERVAL_MS);
  }
  expect(server.getConnectedClientCount()).toBe(1);
});

it.each(['dialog:openFolder', 'file:openDialog', 'gitbash:browse', 'auth:showLogoutConfirmation'])(
  'gives a person nine minutes to answer %s',
  async (channel) => {
    const server = await startServer();
    server.handle(channel, ({ clientId }) => server.invokeClient(clientId, CLIENT_OPEN_FILE_DIALOG));
    const client = connect(server, { clientCapabilities: [CLIENT_OPEN_FILE_DIALOG] });
    client.handleCapability(CLIENT_OPEN_FILE_DIALOG, () => {
      // Nine minutes pass while two calls are pending: the client's request and the server's call
      // back to the same client. If either had a shorter limit, the request would fail.
      vi.advanceTimersByTime(9 * 60_000);
      return 'chosen';
    });
    await idOf(client);
    // Faked after the connection is up but before the request, so that the limits of both calls
    // run on this clock.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    expect(await client.invoke(channel)).toBe('chosen');
  },
);

it('tells of every client that its end cuts off, and frees the port', async () => {
  const onClientDisconnected = vi.fn();
  const server = await startServer({ onClientDisconnected });
  const ids = [await idOf(connect(server)), await idOf(connect(server))];
  await server.close();
  expect(onClientDisconnected.mock.calls.flat().sort()).toEqual(ids.sort());
  // Listening again on the same port succeeds only if close has released it; the last line of the
  // test shows the failure otherwise.
  const next = new WsRpcServer({ port: server.port });
  await next.listen();
  await next.close();
  await expect(startServer({ port: (await startServer()).port })).rejects.toMatchObject({ code: 'EADDRINUSE' });
});

it('gives this machine a line of its own when others need another address', async () => {
  const server = await startServer({ host: '0.0.0.0', localListener: true });
  expect(server.localPort).not.toBe(server.port);
  const client = new WsRpcClient(`ws://127.0.0.1:${server.localPort}`, { webContentsId: 1 });
  cleanups.push(() => client.destroy());
  expect(await client.invoke('test:context')).toMatchObject({ webContentsId: 1 });
  // The first window of another machine is not ours.
  expect(await connect(server, { webContentsId: 1 }).invoke('test:context')).not.toHaveProperty('webContentsId');

  // With a local listener, a taken shared port does not make the start fail as it does in the test
  // above. The error is kept on the server for its owner to read.
  const second = await startServer({ host: '0.0.0.0', port: server.port, localListener: true });
  expect(second.sharedListenerError).toMatchObject({ code: 'EADDRINUSE' });
  await idOf(connect(second));
  // An unusable certificate does not prevent the start either: the server comes up and reports the
  // unencrypted protocol.
  const tls = { cert: 'no certificate', key: 'no key' };
  expect(await startServer({ tls, localListener: true })).toMatchObject({ protocol: 'ws' });
});
