/*
 * Drives a real WsRpcClient against a fake socket, with fake timers in place of waiting. Each test
 * starts a client, plays the server through the newest socket, moves the clock, and then looks at
 * the envelopes sent, the states published and how the calls ended. Sockets and clients are
 * collected in two module lists, which are emptied after each test. The tests go from handshake
 * and reconnection through failures and the life of calls to the harder question of when a silent
 * line counts as dead.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { PIECE_CHANNEL, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WsRpcClient, type WsRpcClientOptions } from '../ws-rpc-client.ts';
import { classifyErrorKindFromCode } from './connection-errors.ts';
import type { ClientSocket } from './socket.ts';

/** The server's end of a connection, played by the test. */
class FakeSocket implements ClientSocket {
  /**
   * Numbered as in the WebSocket standard: 0 connecting, 1 open, 2 closing, 3 closed.
   */
  readyState = 0;
  onopen: ClientSocket['onopen'] = null;
  onmessage: ClientSocket['onmessage'] = null;
  onclose: ClientSocket['onclose'] = null;
  onerror: ClientSocket['onerror'] = null;
  readonly sent: MessageEnvelope[] = [];
  /**
   * When true, probes get no answer, as on a line that broke without a close event.
   */
  isDead = false;

  send(text: string): void {
    const envelope = JSON.parse(text) as MessageEnvelope;
    // A request without a channel is the client's probe for life. It is answered at once with an
    // error, since any answer proves the line, and is kept out of the sent list, so tests can
    // count envelopes without it.
    if (envelope.type !== 'request' || envelope.channel) this.sent.push(envelope);
    else if (!this.isDead) this.receive({ id: envelope.id, type: 'response', error: { code: 'X', message: 'No' } });
  }
  close(): void {
    // Closing a socket that is already closed does nothing, so onclose is not called a second
    // time. 1005 is the standard's code for a close that carried no status.
    if (this.readyState < 2) this.drop({ code: 1005 });
  }

  open(): void {
    this.readyState = 1;
    this.onopen?.({} as never);
  }
  receive(envelope: Partial<MessageEnvelope>): void {
    this.onmessage?.({ data: JSON.stringify({ id: 'x', ...envelope }) } as never);
  }
  /**
   * Opens and acknowledges in one step; the argument adds fields to the acknowledgement or
   * replaces them, such as the client id.
   */
  accept(change: Partial<MessageEnvelope> = {}): void {
    this.open();
    this.receive({ type: 'handshake_ack', clientId: 'c1', ...change });
  }
  drop(event: { code?: number; reason?: string } = { code: 1006 }): void {
    // Set before the callback, so that a close() made from within onclose has no effect.
    this.readyState = 3;
    this.onclose?.({ wasClean: false, ...event } as never);
  }
}

const sockets: FakeSocket[] = [];
const clients: WsRpcClient[] = [];
/**
 * The socket of the latest attempt. After a reconnection it is another one, whose sent list starts
 * anew with its own handshake.
 */
const last = () => sockets.at(-1)!;

function startClient(options: WsRpcClientOptions = {}) {
  const openSocket = () => {
    sockets.push(new FakeSocket());
    return last();
  };
  // The options come last, so a test can put its own openSocket in place of this one.
  const client = new WsRpcClient('ws://127.0.0.1:1', { openSocket, ...options });
  clients.push(client);
  const states: TransportConnectionState[] = [];
  client.onConnectionStateChanged((state) => states.push(state));
  // Empties the list as it reads, so each call gives only what was published since the one before.
  // Some tests call it just to forget the past.
  const statuses = () => states.splice(0).map(({ status }) => status);
  return { client, states, statuses };
}

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // Destroying comes before the count: a destroyed client must leave no timer behind, and this
  // checks it for each test. Real timers return only afterwards, since the count needs the fake
  // ones.
  for (const client of clients.splice(0)) client.destroy();
  expect(vi.getTimerCount()).toBe(0);
  sockets.length = 0;
  vi.useRealTimers();
});

describe('handshake', () => {
  it('names the client first, and after a loss the identity to resume', () => {
    const { client } = startClient({
      workspaceId: 'w',
      webContentsId: 3,
      token: 't',
      clientCapabilities: ['client:x'],
    });
    client.connect();
    last().accept();
    const identity = {
      protocolVersion: '1.0',
      workspaceId: 'w',
      webContentsId: 3,
      token: 't',
      clientCapabilities: ['client:x'],
    };
    // This first handshake has no reconnectClientId or lastSeq, and toEqual would fail if either
    // had a value.
    expect(last().sent).toEqual([{ id: expect.any(String), type: 'handshake', ...identity }]);
    last().receive({ type: 'event', channel: 'e', args: [], seq: 7 });
    last().drop();
    // The first retry comes after 1000 ms. The one below comes after 2000, because the attempt in
    // between was never acknowledged and so the delay doubled.
    vi.advanceTimersByTime(1000);
    last().open();
    expect(last().sent[0]).toMatchObject({ ...identity, reconnectClientId: 'c1', lastSeq: 7 });
    // An attempt that fails changes nothing about whom to resume.
    last().drop();
    vi.advanceTimersByTime(2000);
    last().open();
    expect(last().sent[0]).toMatchObject({ reconnectClientId: 'c1', lastSeq: 7 });
  });

  it('follows the window to its new workspace', async () => {
    const { client } = startClient({ workspaceId: 'old' });
    client.connect();
    last().accept();
    const call = client.invoke('window:switchWorkspace', 'new');
    // Moves no time, but lets pending promises run, so that the request has surely been sent. It
    // is sent[1], behind the handshake.
    await vi.advanceTimersByTimeAsync(0);
    last().receive({ id: last().sent[1]!.id, type: 'response', result: { workspaceId: 'new', remoteServer: null } });
    await call;
    last().drop();
    vi.advanceTimersByTime(1000);
    last().open();
    expect(last().sent[0]).toMatchObject({ workspaceId: 'new', reconnectClientId: 'c1' });
  });
});

it('knows what the server offers when it says that it is connected', () => {
  const { client } = startClient();
  const offered: boolean[] = [];
  // Asks from inside the listener, so the channel list must be replaced before the state is
  // published. The second answer would be false if the order were turned round.
  client.onConnectionStateChanged(({ status }) => {
    if (status === 'connected') offered.push(client.isChannelAvailable('new:channel'));
  });
  client.connect();
  last().accept({ registeredChannels: [] });
  last().drop();
  vi.advanceTimersByTime(1000);
  last().accept({ registeredChannels: ['new:channel'] });
  expect(offered).toEqual([false, true]);
});

it('does nothing for a server that it did not declare', async () => {
  const { client } = startClient({ clientCapabilities: ['client:x'] });
  // Both channels get a handler, but only client:x was declared in the options. The other must be
  // answered as not found, even though a handler for it exists.
  for (const channel of ['client:x', 'client:openPath']) client.handleCapability(channel, () => 'done');
  client.connect();
  last().accept();
  last().receive({ id: '1', type: 'request', channel: 'client:openPath', args: ['/bin/sh'] });
  last().receive({ id: '2', type: 'request', channel: 'client:x', args: [] });
  await vi.advanceTimersByTimeAsync(0);
  expect(last().sent.slice(1)).toMatchObject([
    { id: '1', error: { code: 'CHANNEL_NOT_FOUND' } },
    { id: '2', result: 'done' },
  ]);
});

describe('reconnecting', () => {
  it('waits longer after each failure, up to the limit', () => {
    const { client, states } = startClient();
    client.connect();
    const delays: number[] = [];
    for (let attempt = 0; attempt < 8; attempt++) {
      states.length = 0;
      last().drop();
      // The published delay is also what moves the clock, so each round ends exactly when the next
      // socket opens. The sixth delay would be 1000 * 2 ** 5 = 32,000 and is cut to 30,000.
      const delay = states.at(-1)!.nextRetryInMs!;
      delays.push(delay);
      vi.advanceTimersByTime(delay);
    }
    expect(delays).toEqual([1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 30_000]);
  });

  it.each([
    [5000, 2000],
    [10_000, 1000],
  ])('after a connection of %i ms waits %i ms', (lifetime, delay) => {
    // One failed attempt comes first, so the next delay would be 2000 ms. A connection of 5000 ms
    // leaves that count alone, while one of 10,000 ms reaches the reset and starts again at 1000.
    const { client, states } = startClient();
    client.connect();
    last().drop();
    vi.advanceTimersByTime(1000);
    last().accept();
    vi.advanceTimersByTime(lifetime);
    last().drop();
    expect(states.at(-1)).toMatchObject({ status: 'reconnecting', nextRetryInMs: delay });
  });

  it('at the user’s wish happens at once, also without automatic reconnection', () => {
    const { client, statuses } = startClient({ autoReconnect: false });
    client.connect();
    last().accept();
    statuses();
    // The old connection is still open here, which is why "disconnected" is published before
    // "reconnecting".
    client.reconnectNow();
    last().accept({ reconnected: true });
    expect(statuses()).toEqual(['disconnected', 'reconnecting', 'connected']);
    expect(last().sent[0]).toMatchObject({ reconnectClientId: 'c1', lastSeq: 0 });
  });

  it('goes on after the server said that it stops, since it may only restart', () => {
    const { client, states } = startClient();
    client.connect();
    last().accept();
    last().receive({ type: 'event', channel: 'server:shuttingDown', args: [] });
    // The state changes on the announcement alone, while the socket is still open. The close that
    // follows must still lead to a second socket.
    expect(states.at(-1)).toMatchObject({
      status: 'disconnected',
      lastError: { kind: 'server', code: 'SERVER_SHUTDOWN' },
    });
    last().drop({ code: 1001 });
    vi.advanceTimersByTime(1000);
    expect(sockets).toHaveLength(2);
  });
});

describe('failures', () => {
  it.each<[string, (socket: FakeSocket) => void, object]>([
    [
      'a refused token',
      (socket) => {
        socket.open();
        // The error envelope arrives before the close. Its code and message must survive in
        // lastError, while the close code is kept beside it in lastClose.
        socket.receive({ type: 'error', error: { code: 'AUTH_FAILED', message: 'Invalid token' } });
        socket.drop({ code: 4005, reason: 'Auth failed' });
      },
      { lastError: { kind: 'auth', code: 'AUTH_FAILED', message: 'Invalid token' }, lastClose: { code: 4005 } },
    ],
    [
      'a socket error',
      (socket) => {
        // The error event comes first, as in a browser, and the close after it must not replace
        // its message.
        socket.onerror?.({ message: 'refused' } as never);
        socket.drop();
      },
      {
        lastError: { kind: 'network', code: 'WS_ERROR', message: 'WebSocket error: refused' },
        lastClose: { code: 1006 },
      },
    ],
    [
      'a server that says nothing',
      (socket) => {
        socket.open();
        // The socket is open but no acknowledgement comes, so it is the handshake that runs out of
        // time, after 10 seconds.
        vi.advanceTimersByTime(10_000);
      },
      { lastError: { kind: 'timeout', code: 'HANDSHAKE_TIMEOUT', message: 'Connection timeout after 10000ms' } },
    ],
    [
      'a close without a reason',
      (socket) => socket.drop({ code: 4008 }),
      { lastError: { kind: 'unknown', message: 'Connection lost before handshake' } },
    ],
  ])('%s is told to the state and to the call that waits', async (_name, fail, expected) => {
    const { client, states } = startClient({ autoReconnect: false });
    // The call itself opens the socket, without connect(). The catch is attached before the
    // failure is played, so the rejection is never unhandled, and it turns the error into its
    // message for the comparison below.
    const call = client.invoke('x').catch((error: Error) => error.message);
    fail(last());
    expect(states.at(-1)).toMatchObject({ status: 'failed', ...expected });
    expect(await call).toBe(states.at(-1)!.lastError!.message);
  });

  it('of an address that cannot be opened are failures like others', async () => {
    const openSocket = () => {
      throw new SyntaxError('no such address');
    };
    const { client } = startClient({ openSocket, autoReconnect: false });
    // What openSocket throws must reach the caller as a rejection with the usual prefix, not
    // escape from invoke.
    await expect(client.invoke('x')).rejects.toThrow('WebSocket error: no such address');
  });

  it.each([
    ['auth_failed', 'auth'],
    ['WS_CLOSE_4004', 'protocol'],
    ['WS_CLOSE_1000', 'unknown'],
    ['WS_CLOSE_abc', 'unknown'],
    ['constructor', 'unknown'],
    ['HANDLER_ERROR', 'server'],
    [undefined, 'unknown'],
  ])('with the code %s are of the kind %s', (code, kind) => {
    // Lower case is accepted, and "constructor", a name that every plain object inherits, must not
    // be found in the table.
    expect(classifyErrorKindFromCode(code)).toBe(kind);
  });
});

describe('calls', () => {
  it('wait for the attempt in progress, and follow it when another one replaces it', async () => {
    const { client } = startClient();
    const call = client.invoke('x').catch((error: Error) => error.message);
    // Opens a second socket although the call has already opened one. The call must then go out on
    // the second, and the loss of the first must not reject it.
    client.connect();
    expect(sockets).toHaveLength(2);
    sockets[0]!.drop();
    last().accept();
    await vi.advanceTimersByTimeAsync(0);
    last().receive({ id: last().sent[1]!.id, type: 'response', result: 5 });
    expect(await call).toBe(5);
  });

  it('fail at once during a delay, and when the connection is lost', async () => {
    const { client } = startClient();
    client.connect();
    last().accept();
    // This call is already on its way when the line drops. The one below is made during the retry
    // delay and is refused at once instead of waiting for the next attempt.
    const waiting = client.invoke('x').catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(0);
    last().drop();
    expect(await waiting).toBe('Connection lost');
    await expect(client.invoke('x')).rejects.toThrow('Connection closed (1006)');
  });

  it('end with the client, whatever its state listeners do', async () => {
    const { client } = startClient();
    const call = client.invoke('x').catch((error: Error) => error.message);
    client.onConnectionStateChanged(({ status }) => {
      // Destroys the client in the middle of publishing "connected". The listener added below must
      // then see "disconnected" and never the outdated "connected".
      if (status === 'connected') client.destroy();
    });
    const seenLater: string[] = [];
    client.onConnectionStateChanged(({ status }) => seenLater.push(status));
    last().accept();
    expect(await call).toBe('Client destroyed');
    client.connect();
    client.reconnectNow();
    expect(sockets).toHaveLength(1);
    // The first entry is the state at the time of joining, since the call had already opened the
    // socket.
    expect(seenLater).toEqual(['connecting', 'disconnected']);
    await expect(client.invoke('x')).rejects.toThrow('Client destroyed (channel: x)');
  });

  it.each([
    ['x', 30_000],
    ['sessions:command', 120_000],
  ])('on %s are given up after %i ms', async (channel, limit) => {
    const { client } = startClient();
    client.connect();
    last().accept();
    const call = client.invoke(channel).catch((error: Error) => error.message);
    await vi.advanceTimersByTimeAsync(limit - 1);
    // The race gives "waiting" only while the call is unsettled; a settled call stands first and
    // would win. One millisecond before the limit it must still be open.
    expect(await Promise.race([call, 'waiting'])).toBe('waiting');
    await vi.advanceTimersByTimeAsync(1);
    expect(await call).toBe(`Request timeout: ${channel} (${limit}ms)`);
  });
});

it('notices a line that died without a sign, but leaves a silent one alone', async () => {
  const { client, statuses } = startClient();
  client.connect();
  last().accept();
  // Ten minutes without traffic of the server's own. The fake answers the probes, and that alone
  // must keep the connection.
  vi.advanceTimersByTime(600_000);
  expect(sockets).toHaveLength(1);
  last().isDead = true;
  statuses();
  vi.advanceTimersByTime(35_000);
  // Made when the line has been dead for 35 seconds. A new call must not buy it more time, even on
  // a channel that may run long, so ten seconds later it is given up.
  const call = client.invoke('air:runGroup').catch((error: Error) => error.message);
  vi.advanceTimersByTime(10_000);
  expect(await call).toBe('Connection lost');
  expect(statuses()).toEqual(['reconnecting']);
  last().accept({ reconnected: true });
  // The retry delay passed within those ten seconds, so this is already the new socket, resuming
  // the old identity.
  expect(last().sent[0]).toMatchObject({ reconnectClientId: 'c1' });
});

it.each([
  ['sessions:export', 9],
  ['file:storeAttachment', 4],
])('gives %s its minutes on a line that only seems silent', (channel, minutes) => {
  const { client, statuses } = startClient();
  client.connect();
  last().accept();
  // Nothing is answered from here on, so only the pending call can keep the client from giving up
  // the line.
  last().isDead = true;
  statuses();
  client.invoke(channel).catch(() => {});
  vi.advanceTimersByTime(minutes * 60_000);
  expect(statuses()).toEqual([]);
});

it.each([
  ['sessions:getMessages', 's1', 'reconnecting'],
  ['sessions:sendMessage', 's1', 'reconnecting'],
  ['sessions:sendMessage', 'long '.repeat(20_000), undefined],
  ['file:storeAttachment', 's1', 'reconnecting'],
  ['air:runGroup', 's1', 'reconnecting'],
  ['sessions:export', 's1', undefined],
])('on a line that takes pieces, %s hides its death only while it can fill it whole', (channel, arg, status) => {
  // Remote mode together with the piece channel in the acknowledgement makes this a line that
  // takes pieces. The long message has 5 * 20,000 = 100,000 characters and excuses the silence,
  // while the same channel with a short argument does not.
  const { client, statuses } = startClient({ mode: 'remote' });
  client.connect();
  last().accept({ registeredChannels: [PIECE_CHANNEL] });
  last().isDead = true;
  statuses();
  client.invoke(channel, arg).catch(() => {});
  vi.advanceTimersByTime(70_000);
  // Undefined means that no state was published in the 70 seconds, so the line was kept.
  expect(statuses()[0]).toBe(status);
});

it('acknowledges what it has seen, and tells of a gap', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { client } = startClient();
  client.connect();
  last().accept();
  vi.advanceTimersByTime(5000);
  // Only the handshake: as long as no numbered event has come, nothing is acknowledged.
  expect(last().sent).toHaveLength(1);
  for (const seq of [1, 3]) last().receive({ type: 'event', channel: 'e', args: [], seq });
  expect(warn.mock.calls).toEqual([['[WsRpc] Sequence gap: expected 2, got 3']]);
  vi.advanceTimersByTime(10_000);
  // Two acknowledgements in ten seconds, though nothing new came between them. Both name 3, the
  // highest number seen, in spite of the missing 2.
  expect(last().sent.slice(1)).toMatchObject([
    { type: 'sequence_ack', lastSeq: 3 },
    { type: 'sequence_ack', lastSeq: 3 },
  ]);
});

it.each(['sessions:import', 'air:runGroup'])(
  'keeps a line that is busy with %s, and shows life on it',
  async (channel) => {
    const { client } = startClient();
    client.connect();
    last().accept();
    last().isDead = true;
    // Here the call starts while the line still counts as alive, unlike the one made after 35
    // seconds of silence further up, and it must hold the line for as long as it runs.
    const call = client.invoke(channel);
    const { id } = last().sent.at(-1)!;
    vi.advanceTimersByTime(200_000);
    const sentBefore = last().sent.length;
    vi.advanceTimersByTime(30_000);
    expect(sockets).toHaveLength(1);
    // Probes are not recorded by the fake, so the growth must come from something else that the
    // client sends to show life.
    expect(last().sent.length).toBeGreaterThan(sentBefore);
    // The answer comes after 230 seconds, well past the 30 seconds an ordinary call gets, and must
    // still reach the caller.
    last().receive({ id, type: 'response', result: 'done' });
    expect(await call).toBe('done');
  },
);
