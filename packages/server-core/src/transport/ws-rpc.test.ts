/*
 * Runs the real RPC server and client against each other over WebSockets on 127.0.0.1. Each test
 * starts its own server, registers handlers, connects clients and then mostly judges by the order
 * in which handlers, events and answers write into one shared array. Tests about overtaking
 * connect first with `ensureConnected`, so that the handshake does not blur the order in which
 * calls leave. Large texts stand for files, since size decides whether a call travels at once or
 * lets others pass. `opened` remembers servers and clients for the cleanup after each test.
 */
import { afterEach, describe, expect, it } from 'vitest';
import type { FileAttachment } from '@velto/shared/config/types';
import { CodedError } from '@velto/shared/protocol/errors';
import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { RECONNECTED_CHANNEL } from '@velto/shared/protocol/channels';
import { eventually } from '@velto/test-kit/waiting';
import { WsRpcClient, type WsRpcClientOptions } from './ws-rpc-client.ts';
import { WsRpcServer, type WsRpcServerOptions } from './ws-rpc-server.ts';
import type { RequestContext } from './types.ts';

/** Patient, since other tests keep the machine busy. */

const opened: { server: WsRpcServer[]; clients: WsRpcClient[] } = { server: [], clients: [] };

/**
 * The port defaults to 0, so the system picks a free one and servers never compete for it.
 * `requireAuth` stands before the spread, which lets a test override it. The server is remembered
 * only once it listens; one that failed to start is not closed afterwards.
 */
async function startServer(options: WsRpcServerOptions = {}): Promise<WsRpcServer> {
  const server = new WsRpcServer({ requireAuth: false, ...options });
  await server.listen();
  opened.server.push(server);
  return server;
}

/**
 * Takes a server that already listens, because `port` is 0 before that. Automatic reconnecting is
 * off, so a test decides itself, with `reconnectNow`, when a line is cut and replaced.
 */
function newClient(server: WsRpcServer, options: WsRpcClientOptions = {}): WsRpcClient {
  const client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, ...options });
  opened.clients.push(client);
  return client;
}

// `splice(0)` empties the lists while handing over what they held, so the next test starts with
// none even if closing fails here.
afterEach(async () => {
  for (const client of opened.clients.splice(0)) client.destroy();
  await Promise.all(opened.server.splice(0).map((server) => server.close()));
});

describe('calls', () => {
  it('answers with the handler result, its arguments in order and the context of the client', async () => {
    // `localListener` is needed for the `webContentsId` expected below. Without it the server
    // treats the client as foreign and drops the number from its handshake.
    const server = await startServer({ localListener: true });
    const contexts: RequestContext[] = [];
    server.handle('test:add', (context, a: number, b: number) => {
      contexts.push(context);
      return a + b;
    });
    const client = newClient(server, { workspaceId: 'test-workspace', webContentsId: 7 });
    expect(await client.invoke('test:add', 3, 4)).toBe(7);
    expect(contexts).toEqual([{ clientId: expect.any(String), workspaceId: 'test-workspace', webContentsId: 7 }]);
  });

  // The long text has 600,000 UTF-16 units but 1,200,000 bytes in UTF-8, and a cut between the two
  // units of an emoji would damage it. Bytes must come back as a `Uint8Array`, which plain JSON
  // would turn into an object with numbered keys.
  it.each([
    ['nothing', undefined],
    ['null', null],
    ['bytes', new Uint8Array([9, 8, 7])],
    ['long texts and bytes', { text: '😀'.repeat(300_000), data: new Uint8Array(1_000_000).fill(7) }],
    ['bytes inside records', { list: [{ data: new Uint8Array([1]) }, 'x'], __proto__name: true }],
  ])('brings %s there and back', async (_name, value) => {
    const server = await startServer();
    // JSON has no `undefined` and writes it as null inside an array. The handler therefore returns
    // `undefined` itself, so the first case checks the result and not how the argument arrived.
    server.handle('test:echo', (_context, given: unknown) => (value === undefined ? undefined : given));
    expect(await newClient(server).invoke('test:echo', value)).toEqual(value);
  });

  it.each([
    ['an unknown channel', 'test:unknown', 'CHANNEL_NOT_FOUND', 'No handler for: test:unknown'],
    ['a plain error', 'test:plain', 'HANDLER_ERROR', 'Something broke'],
    ['a known code', 'test:coded', 'SESSION_NOT_IDLE', 'Busy'],
    ['a result that is no JSON', 'test:cycle', 'HANDLER_ERROR', expect.any(String)],
  ])('fails with the code of %s', async (_name, channel, code, message) => {
    const server = await startServer();
    server.handle('test:plain', () => Promise.reject(new Error('Something broke')));
    server.handle('test:coded', () => {
      throw new CodedError('SESSION_NOT_IDLE', 'Busy');
    });
    // The handler succeeds; it is writing the answer that throws, since JSON can't hold a bigint.
    // The server must then send an error in place of the result, or the caller would wait until
    // its timeout.
    server.handle('test:cycle', () => 1n);
    await expect(newClient(server).invoke(channel)).rejects.toMatchObject({ code, message });
  });

  it('lets each of several calls have its own result', async () => {
    const server = await startServer();
    server.handle('test:wait', async (_context, ms: number) => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      return ms;
    });
    const client = newClient(server);
    // The answers come back in the order 10, 30, 50, while `Promise.all` keeps the order of the
    // calls. The result fits only if each answer finds its call by id and not by arrival.
    expect(await Promise.all([50, 10, 30].map((ms) => client.invoke('test:wait', ms)))).toEqual([50, 10, 30]);
  });

  it('gives a call that brings a large file the time for it', async () => {
    const server = await startServer();
    const late = Promise.withResolvers<string>();
    server.handle('test:late', () => late.promise);
    // Both clients allow 50 ms and the handler answers neither until `late` resolves. That happens
    // only after the small call has timed out, so the call with 1,048,576 characters, begun
    // earlier, must have been given longer.
    const [sender, other] = [1, 2].map(() => newClient(server, { requestTimeout: 50 }));
    const sent = sender!.invoke('test:late', 'x'.repeat(2 ** 20));
    await expect(other!.invoke('test:late')).rejects.toThrow('Request timeout');
    late.resolve('arrived');
    expect(await sent).toBe('arrived');
  });
});

it('lets others have their turn between requests that arrive together', async () => {
  const server = await startServer();
  const order: string[] = [];
  server.handle('test:work', () => {
    // Queued by the first request for the next turn of the event loop. If all 50 requests were
    // handled in one turn, 'other' would come in 51st place; it has to be among the first three
    // entries.
    if (order.length === 0) setImmediate(() => order.push('other'));
    order.push('work');
  });
  const client = newClient(server);
  await client.ensureConnected('test:work');
  await Promise.all(Array.from({ length: 50 }, () => client.invoke('test:work')));
  expect(order.slice(0, 3)).toContain('other');
});

it('takes what follows a long request after it', async () => {
  const server = await startServer();
  const lengths: number[] = [];
  server.handle('test:note', (_context, text: string) => void lengths.push(text.length));
  const client = newClient(server);
  // The four lengths differ, so the list of lengths shows the order in which the handler ran. The
  // one-character text must not overtake the 3,000,000 characters sent before it.
  const texts = ['x'.repeat(3_000_000), 'a', 'y'.repeat(2_000_000), 'ab'];
  await Promise.all(texts.map((text) => client.invoke('test:note', text)));
  expect(lengths).toEqual(texts.map(({ length }) => length));
});

describe('a file for a server on this machine', () => {
  const storeOn = async (server: WsRpcServer) => {
    const stored: string[] = [];
    server.handle('file:storeAttachment', (_context, _sessionId: string, { name, base64 = '' }: FileAttachment) => {
      stored.push(`${name}:${base64.length}`);
    });
    server.handle('test:note', () => void stored.push('note'));
    const client = newClient(server);
    await client.ensureConnected('test:note');
    const store = (name: string, size: number) =>
      client.invoke('file:storeAttachment', 's', { name, base64: 'x'.repeat(size) });
    return { client, stored, store };
  };

  it('lets the page do other work while it is encoded, and keeps its place before the next one', async () => {
    const { client, stored, store } = await storeOn(await startServer());
    // `setImmediate` fires only after the synchronous code below has started both stores. The note
    // is thus asked for last and still arrives first, which it can do only if encoding the large
    // file pauses. The small file is of the same kind and has to wait behind the large one.
    const meanwhile = new Promise(setImmediate).then(() => client.invoke('test:note'));
    await Promise.all([store('large', 20_000_000), store('small', 1), meanwhile]);
    expect(stored).toEqual(['note', 'large:20000000', 'small:1']);
  });

  it('fails alone when it is too large, and with its line when that breaks', async () => {
    const { client, stored, store } = await storeOn(await startServer());
    // The content alone fills the limit, so the envelope around it exceeds it. The expectation is
    // attached at once but awaited later: the rejection has a handler from the start, and the
    // small file is sent while the huge one fails.
    const tooLarge = expect(store('huge', MAX_MESSAGE_BYTES)).rejects.toThrow('too large');
    await store('small', 1);
    await tooLarge;
    const cutOff = expect(store('large', 20_000_000)).rejects.toThrow('Connection lost');
    // Cuts the line in the same turn as the call, before the large file can be through. The final
    // list proves that neither failed file reached the handler, not even in part.
    client.reconnectNow();
    await cutOff;
    await store('next', 1);
    expect(stored).toEqual(['small:1', 'next:1']);
  });
});

it('sends nothing in the middle of a long answer', async () => {
  const server = await startServer();
  const received: string[] = [];
  server.handle('test:long', () => {
    // Pushed one turn after the handler returns, when the 20,000,000 bytes may still be on their
    // way.
    setImmediate(() => server.push('test:event', { to: 'all' }));
    return new Uint8Array(20_000_000);
  });
  server.handle('test:short', () => 'short');
  const client = newClient(server);
  client.on('test:event', () => received.push('event'));
  const ask = (channel: string) => client.invoke(channel).then(() => received.push(channel));
  await Promise.all([ask('test:long'), ask('test:short')]);
  // Sorted, because the order is left open. What counts is that the answer, the event and the
  // short answer all arrive, which they would not if one had been written into the middle of
  // another.
  await eventually(() => expect(received.toSorted()).toEqual(['event', 'test:long', 'test:short']));
});

describe('a file on its way to another machine', () => {
  // Five UTF-16 units and eight UTF-8 bytes, repeated to 1,500,000 units and 2,400,000 bytes;
  // escaping the quotes in JSON makes it 3,000,000 bytes. Code that mixes up these lengths or
  // splits the emoji can't bring it back unchanged.
  const file = '"ż😀"'.repeat(300_000);

  // In both modes the cancel is asked for last and handled first, while the switch of workspace
  // keeps its place behind the file. The modes differ at the end: the second 'stop' answers an
  // event pushed during the read, and comes before 'read' only if that event overtook the file.
  it.each([
    ['lets small messages pass', 'remote', ['stop', 'store', 'switch', 'stop', 'read']],
    ['comes back at once where both are one machine', 'local', ['stop', 'store', 'switch', 'read', 'stop']],
  ] as const)('%s', async (_name, mode, expected) => {
    const server = await startServer();
    const order: string[] = [];
    // `push` returns the new length, which is never 0 here, so the handler goes on to return the
    // comparison. The file is checked on the server, and only a boolean travels back.
    server.handle('file:storeAttachment', (_context, text: string) => order.push('store') && text === file);
    server.handle('sessions:cancel', () => void order.push('stop'));
    server.handle('window:switchWorkspace', () => void order.push('switch'));
    server.handle('file:read', () => {
      setImmediate(() => server.push('test:event', { to: 'all' }));
      return file;
    });
    const client = newClient(server, { mode });
    client.on('test:event', () => client.invoke('sessions:cancel'));
    await client.ensureConnected('test');
    const stored = client.invoke('file:storeAttachment', file);
    const switched = client.invoke('window:switchWorkspace', 'other');
    await client.invoke('sessions:cancel');
    expect(await stored).toBe(true);
    await switched;
    expect(await client.invoke('file:read').finally(() => order.push('read'))).toBe(file);
    await eventually(() => expect(order).toEqual(expected));
  });

  // The history asked for is that of 'a'. Its event, though pushed first, waits until the history
  // has arrived, because it would otherwise continue a chat the client doesn't have yet; 'b'
  // passes. When the line is cut instead, the waiting event must still reach the client over its
  // new connection.
  it.each([
    ['lets the events of other chats pass, but not those that continue it', false, ['b', 'history', 'a']],
    ['gives the events that waited for it to whoever comes back', true, ['b', 'cut', 'a']],
  ])('as a history, %s', async (_name, isCut, expected) => {
    const server = await startServer();
    const order: string[] = [];
    server.handle('sessions:getMessages', () => {
      setImmediate(() => ['a', 'b'].map((sessionId) => server.push('test:event', { to: 'all' }, { sessionId })));
      return file;
    });
    const client = newClient(server, { mode: 'remote' });
    client.on('test:event', (event) => {
      order.push((event as { sessionId: string }).sessionId);
      // Cuts only at the first event, which is 'b', while the history is still under way. Without
      // the check of the length, the arrival of 'a' would cut the line again.
      if (isCut && order.length === 1) client.reconnectNow();
    });
    // The second callback takes the rejection, which the cut case expects, and records its place
    // in the order.
    await client.invoke('sessions:getMessages', 'a').then(
      () => order.push('history'),
      () => order.push('cut'),
    );
    await eventually(() => expect(order).toEqual(expected));
  });

  it('as a pasted picture of a draft, lets its text pass, and the files of a message', async () => {
    const server = await startServer();
    const order: string[] = [];
    for (const channel of ['drafts:setFiles', 'drafts:set', 'file:storeAttachment'] as const) {
      server.handle(channel, () => void order.push(channel));
    }
    const client = newClient(server);
    await client.ensureConnected('test');
    const picture = client.invoke('drafts:setFiles', 'a', file);
    await Promise.all([picture, client.invoke('file:storeAttachment', 'a', 'small'), client.invoke('drafts:set', 'a')]);
    // The picture was sent first and must be handled last. Only the last entry is checked, since
    // the two small calls may come in either order.
    expect(order.at(-1)).toBe('drafts:setFiles');
  });

  it('as a pasted picture in a draft, lets all pass but the changes of drafts', async () => {
    const server = await startServer();
    const order: string[] = [];
    server.handle('drafts:set', () => void order.push('set'));
    server.handle('sessions:cancel', () => void order.push('stop'));
    server.handle('drafts:getAll', () => {
      setImmediate(() => ['drafts:changed', 'test:event'].map((name) => server.push(name, { to: 'all' }, 'a')));
      return file;
    });
    const client = newClient(server, { mode: 'remote' });
    for (const name of ['drafts:changed', 'test:event']) client.on(name, () => order.push(name));
    await client.ensureConnected('test');
    const set = client.invoke('drafts:set', 'a', file);
    const loaded = client.invoke('drafts:getAll').then(() => order.push('loaded'));
    await Promise.all([set, loaded, client.invoke('sessions:cancel')]);
    // 'stop' was asked for last and overtakes the picture in the draft. Both events are pushed in
    // one turn, 'drafts:changed' first, yet it waits for the loaded drafts it would change, while
    // 'test:event' passes them.
    await eventually(() => expect(order).toEqual(['stop', 'set', 'test:event', 'loaded', 'drafts:changed']));
  });

  it('holds nothing back when it is read only after its window was cut off', async () => {
    const reading = Promise.withResolvers<string>();
    // The read completes only once the server has noticed the loss, so its answer belongs to a
    // call that has already failed on the client.
    const server = await startServer({ onClientDisconnected: () => reading.resolve(file) });
    server.handle('sessions:getMessages', () => reading.promise);
    const client = newClient(server, { mode: 'remote' });
    const heard = new Promise((resolve) => client.on('test:event', resolve));
    const back = new Promise((resolve) => client.on(RECONNECTED_CHANNEL, resolve));
    await client.ensureConnected('test');
    const lost = expect(client.invoke('sessions:getMessages', 'a')).rejects.toThrow('Connection lost');
    client.reconnectNow();
    // The push has to wait for the reconnect. An event for a client that is away goes straight
    // into its log, past `heldEvents`, and would not show whether something is still being held
    // for 'a'.
    await Promise.all([lost, back]);
    server.push('test:event', { to: 'all' }, { sessionId: 'a' });
    expect(await heard).toEqual({ sessionId: 'a' });
  });

  it('fails with its connection, and leaves nothing behind for the next one', async () => {
    const server = await startServer();
    server.handle('file:storeAttachment', (_context, text: string) => text);
    const client = newClient(server, { mode: 'remote' });
    await client.ensureConnected('test');
    // The small file queues behind the large one, so the cut must fail both: the one under way and
    // the one still waiting.
    const files = [file, 'small'].map((text) => client.invoke('file:storeAttachment', text));
    const outcomes = Promise.allSettled(files);
    await new Promise((resolve) => setImmediate(resolve));
    client.reconnectNow();
    expect((await outcomes).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
    // The same file again, over the new connection: pieces left over from the broken transfer, on
    // either side, would spoil the text or block it.
    expect(await client.invoke('file:storeAttachment', file)).toBe(file);
  });
});

describe('events', () => {
  it('reach the workspace they are for, in order, and not after the listener left', async () => {
    const server = await startServer();
    server.handle('test:ready', () => true);
    const seen: Record<string, unknown[]> = { a: [], b: [] };
    const leave = [];
    for (const workspaceId of ['a', 'b']) {
      const client = newClient(server, { workspaceId });
      leave.push(client.on('test:event', (text) => seen[workspaceId]!.push(text)));
      // An answered call proves that the client has joined. The server sends events only to
      // clients it knows at that moment, so one pushed earlier would miss this client.
      await client.invoke('test:ready');
    }
    server.push('test:event', { to: 'workspace', workspaceId: 'a' }, 'hello');
    server.push('test:event', { to: 'all' }, new Uint8Array([9, 8, 7]));
    await eventually(() =>
      expect(seen).toEqual({ a: ['hello', new Uint8Array([9, 8, 7])], b: [new Uint8Array([9, 8, 7])] }),
    );
    leave[0]!();
    server.push('test:event', { to: 'all' }, 'last');
    // Waits until the event has verifiably gone out. Checked right after the push, `a` would still
    // have two entries even if its listener had not been removed.
    await eventually(() => expect(seen.b).toHaveLength(2));
    expect(seen.a).toHaveLength(2);
  });

  it('are replayed after a reconnect, also one pushed while the server notices the loss', async () => {
    const server = await startServer({
      // Runs inside the server's handling of the loss. The client is already retained by then, so
      // the event lands in its log and is replayed; retaining it after the callback would lose the
      // event.
      onClientDisconnected: () => server.push('test:event', { to: 'workspace', workspaceId: 'a' }, 'missed'),
    });
    server.handle('test:ready', () => true);
    const client = newClient(server, { workspaceId: 'a' });
    const seen: unknown[] = [];
    client.on('test:event', (text) => seen.push(text));
    client.on(RECONNECTED_CHANNEL, (isStale) => seen.push({ isStale }));
    await client.invoke('test:ready');
    server.push('test:event', { to: 'all' }, 'first');
    // 'first' has to be received before the cut. The client then reports it as seen when it
    // reconnects, and the replay holds only 'missed'.
    await eventually(() => expect(seen).toEqual(['first']));
    client.reconnectNow();
    // The notice of the reconnect comes before the replayed events, and `isStale` is false because
    // the server could still replay all that was missed.
    await eventually(() => expect(seen).toEqual(['first', { isStale: false }, 'missed']));
  });
});
