/*
 * Tests `RoutedClient` over real sockets, with two servers in this process that answer with their
 * own names, so that each result tells who was asked. Before each test the window sits in `home`
 * on the local server; `work` and `lab` are workspaces of the far one. A switch goes through the
 * local server's handler, whose answer makes the router replace its workspace client. The tests
 * then look at where calls, events, capabilities and connection states go.
 */
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import type { RemoteServerConfig, TransportConnectionState } from '@velto/shared/protocol/connection';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { eventually } from '@velto/test-kit/waiting';
import { RoutedClient } from './routed-client.ts';

/** Patient, since other tests keep the machine busy. */

const cleanups: (() => unknown)[] = [];
afterEach(async () => {
  // Last in, first out: clients are registered after the servers they talk to, and so are
  // destroyed before those close. `splice(0)` also empties the list for the next test.
  for (const cleanup of cleanups.splice(0).toReversed()) await cleanup();
});

/** A whole server that answers with its own name and with what it was asked. */
async function startServer(name: string) {
  const server = new WsRpcServer({ requireAuth: false });
  server.handle('sessions:get', ({ workspaceId }, ...args: unknown[]) => ({ name, workspaceId, args }));
  server.handle('system:homeDir', () => name);
  server.handle('sessions:getUnreadSummary', () => name);
  server.handle('workspace:settingsGet', (_context, id: string) => ({ name, id }));
  await server.listen();
  cleanups.push(() => server.close());
  // Called only after `listen`, when the server has its port. The id is what the far server calls
  // the workspace, not what the page calls it.
  const remote = (remoteWorkspaceId: string): RemoteServerConfig => {
    return { url: `ws://127.0.0.1:${server.port}`, token: '', remoteWorkspaceId };
  };
  return { server, remote };
}

describe('a window between two servers', () => {
  let local: Awaited<ReturnType<typeof startServer>>;
  let far: Awaited<ReturnType<typeof startServer>>;
  let places: Record<string, RemoteServerConfig | null>;
  let routed: RoutedClient;
  const made: WsRpcClient[] = [];

  beforeEach(async () => {
    local = await startServer('local');
    far = await startServer('far');
    // Null means that this machine keeps the workspace, which sends the router back to its local
    // client. `work` and `lab` share a server but not an id, so a switch between them still needs
    // a new client.
    places = { home: null, work: far.remote('rw-1'), lab: far.remote('rw-2') };
    local.server.handle('window:switchWorkspace', ({ clientId }, workspaceId: string) => {
      if (!(workspaceId in places)) throw new Error('No such workspace');
      local.server.updateClientWorkspace(clientId, workspaceId);
      return { workspaceId, remoteServer: places[workspaceId] };
    });
    // The array outlives a test. Emptied here, it has the window's own client at index 0 and the
    // first remote one at index 1.
    made.length = 0;
    const start = (url: string, workspaceId: string, clientCapabilities: string[]) => {
      const client = new WsRpcClient(url, { workspaceId, clientCapabilities });
      cleanups.push(() => client.destroy());
      made.push(client);
      return client;
    };
    const own = start(local.remote('').url, 'home', ['client:x']);
    routed = new RoutedClient(own, own);
    routed.setClientFactory(({ url, remoteWorkspaceId }) => start(url, remoteWorkspaceId, ['client:x']));
  });
  const switchTo = (workspaceId: string) => routed.invoke('window:switchWorkspace', workspaceId);

  it('asks the server of its workspace, by the id that this one knows', async () => {
    expect(await routed.invoke('sessions:get', 'home')).toMatchObject({ name: 'local', workspaceId: 'home' });
    await switchTo('work');
    const record = { workspaceId: 'work', kept: 1 };
    // Only an argument that equals the local id, or a record whose `workspaceId` does, is
    // translated. The array `['work']` is not looked into, and `home` is not the mapped workspace,
    // so both arrive as they were.
    expect(await routed.invoke('sessions:get', 'work', record, ['work'], 'home')).toEqual({
      name: 'far',
      workspaceId: 'rw-1',
      args: ['rw-1', { workspaceId: 'rw-1', kept: 1 }, ['work'], 'home'],
    });
    // The router translates a copy; the page's own record must keep the local id.
    expect(record.workspaceId).toBe('work');
    expect(await routed.invoke('system:homeDir')).toBe('local');
    await switchTo('home');
    expect(await routed.invoke('sessions:get', 'home')).toMatchObject({ name: 'local', args: ['home'] });
  });

  it('asks its own host about other workspaces', async () => {
    await switchTo('work');
    expect(await routed.invoke('workspace:settingsGet', 'work')).toEqual({ name: 'far', id: 'rw-1' });
    // The remote id counts as the window's workspace too, since the page also meets it in what the
    // far server sends. Any other id, such as `home` below, goes to the local server.
    expect(await routed.invoke('workspace:settingsGet', 'rw-1')).toEqual({ name: 'far', id: 'rw-1' });
    expect(await routed.invoke('workspace:settingsGet', 'home')).toEqual({ name: 'local', id: 'home' });
    expect(await routed.invoke('sessions:getUnreadSummary')).toBe('local');
    const unread: unknown[] = [];
    routed.on('sessions:unreadSummaryChanged', (summary) => unread.push(summary));
    // Both servers push, each its own port, so the value heard shows that the listener sits on the
    // local one.
    for (const { server } of [far, local]) server.push('sessions:unreadSummaryChanged', { to: 'all' }, server.port);
    await eventually(() => expect(unread).toEqual([local.server.port]));
  });

  it('gives a remote workspace its new name and icon also in the list of this machine', async () => {
    const seen: unknown[] = [];
    for (const [name, { server }] of Object.entries({ far, local })) {
      server.handle('workspace:settingsUpdate', (_context, ...args: unknown[]) => void seen.push([name, ...args]));
      server.handle('workspace:writeImage', (_context, ...args: unknown[]) => void seen.push([name, ...args]));
    }
    await switchTo('work');
    await routed.invoke('workspace:settingsUpdate', 'work', 'name', 'New');
    await routed.invoke('workspace:writeImage', 'work', './icon.png');
    await routed.invoke('workspace:settingsUpdate', 'work', 'model', 'm');
    // The far server comes first and gets the translated id; the local one then gets the page's
    // original arguments. A change of `model` touches nothing that the local list shows, so it
    // stops at the far server.
    expect(seen).toEqual([
      ['far', 'rw-1', 'name', 'New'],
      ['local', 'work', 'name', 'New'],
      ['far', 'rw-1', './icon.png'],
      ['local', 'work', './icon.png'],
      ['far', 'rw-1', 'model', 'm'],
    ]);
  });

  it('keeps its listeners over every switch, each called once, and their unsubscribe functions', async () => {
    const seen: unknown[] = [];
    const leave = routed.on('sessions:event', (event) => seen.push(event));
    routed.on('labels:changed', (id) => seen.push(id));
    routed.on('__transport:reconnected', (isStale) => seen.push({ isStale }));
    const pushAll = () => {
      local.server.push('sessions:event', { to: 'all' }, 'from local');
      far.server.push('sessions:event', { to: 'all' }, 'from far');
    };
    await routed.invoke('sessions:get');
    await switchTo('work');
    // Awaiting an answer makes sure that the new connection stands; events pushed before that
    // would reach nobody.
    await routed.invoke('sessions:get');
    pushAll();
    // The notice comes from the first connection to a server that is new to the page. What the
    // local server pushed is missing, because the listener has moved.
    await eventually(() => expect(seen).toEqual([{ isStale: true }, 'from far']));
    await switchTo('lab');
    await switchTo('home');
    pushAll();
    await eventually(() => expect(seen.slice(2)).toEqual(['from local']));
    // This function was handed out before three switches, and must end the subscription on the
    // client that holds it now.
    leave();
    pushAll();
    // Sent on the same connection after the event that must not be heard. Once `end` is there,
    // that event would have been there too, so its absence is proven without a fixed wait.
    local.server.push('labels:changed', { to: 'all' }, 'end');
    await eventually(() => expect(seen.slice(3)).toEqual(['end']));
    // The clients for `work` and `lab` were both destroyed when the window left them, while the
    // local one stays through every switch.
    expect(far.server.getConnectedClientCount()).toBe(0);
    expect(local.server.getConnectedClientCount()).toBe(1);
  });

  it('serves its capabilities to whichever server it is on', async () => {
    // Registered before the far client exists, so the router has to remember the handler and give
    // it to each client it makes later. Declaring `client:x` at construction only lets a server
    // find the client.
    routed.handleCapability('client:x', () => 'served');
    await switchTo('work');
    await routed.invoke('sessions:get');
    for (const { server } of [local, far]) {
      const [client] = server.findClientsWithCapability('client:x');
      expect(await server.invokeClient(client!, 'client:x')).toBe('served');
    }
  });

  it('tells the state of its workspace’s connection, and reconnects only that', async () => {
    const states: TransportConnectionState[] = [];
    vi.spyOn(console, 'error').mockImplementation(() => {});
    cleanups.push(
      routed.onConnectionStateChanged(() => {
        // Registered ahead of the listener that records, so the states below arrive only if one
        // failing listener doesn't keep the next from being called.
        throw new Error('fails');
      }),
    );
    routed.onConnectionStateChanged((state) => states.push(state));
    await switchTo('work');
    await routed.invoke('sessions:get');
    expect(states.at(-1)).toMatchObject({ status: 'connected', url: places.work!.url });
    const reconnects = made.map((client) => vi.spyOn(client, 'reconnectNow'));
    routed.reconnectNow();
    expect(reconnects.map((spy) => spy.mock.calls.length)).toEqual([0, 1]);
    await eventually(() => expect(routed.getConnectionState().status).toBe('connected'));
  });

  it('stays where it is when the switch fails', async () => {
    await switchTo('work');
    // The local handler throws, so `invoke` rejects before the router touches its client or its
    // mapping. The translated `rw-1` below shows that both are still in place.
    await expect(switchTo('nowhere')).rejects.toThrow('No such workspace');
    expect(await routed.invoke('sessions:get', 'work')).toMatchObject({ name: 'far', args: ['rw-1'] });
  });

  it('finds a server again that was restarted, with all its channels', async () => {
    await switchTo('work');
    await routed.invoke('sessions:get');
    const { port } = far.server;
    const notices: unknown[] = [];
    // Added after the first answer, so the notice of the first connection is already past and only
    // the one for the restart counts.
    routed.on('__transport:reconnected', (isStale) => notices.push(isStale));
    await far.server.close();
    const restarted = new WsRpcServer({ requireAuth: false, port });
    restarted.handle('sessions:get', () => 'again');
    await restarted.listen();
    cleanups.push(() => restarted.close());
    await eventually(() => expect(notices).toEqual([true]));
    expect(await routed.invoke('sessions:get')).toBe('again');
    expect(routed.isChannelAvailable('sessions:get')).toBe(true);
    // The new server handles only `sessions:get`. The list of channels must be that of the server
    // now connected, not the one learned before the restart.
    expect(routed.isChannelAvailable('workspace:settingsGet')).toBe(false);
  });

  it.each([
    ['tells the page to ask again when its server comes only after the window', 1],
    ['asks for nothing twice when its server was there', 0],
  ])('%s', async (_name, failures) => {
    const { url } = far.remote('rw-1');
    let attempts = 0;
    // With `failures` at 1, attempt 0 goes to a port where no server is expected and attempt 1 to
    // the real address. With 0, the first attempt already gets through.
    const openSocket = (address: string) => new WebSocket(attempts++ < failures ? 'ws://127.0.0.1:9' : address);
    const own = new WsRpcClient(local.remote('').url, { workspaceId: 'home' });
    const work = new WsRpcClient(url, { workspaceId: 'rw-1', openSocket });
    cleanups.push(() => [own, work].forEach((client) => client.destroy()));
    work.connect();
    // Here the window opens on a remote workspace, so the client comes through the constructor and
    // not through a switch. Its first connection is announced only if an attempt failed before it.
    const window = new RoutedClient(own, work);
    const notices: unknown[] = [];
    window.on('__transport:reconnected', (isStale) => notices.push(isStale));
    await eventually(() => expect(window.getConnectionState().status).toBe('connected'));
    expect(await window.invoke('sessions:get')).toMatchObject({ name: 'far' });
    // One failure gives `[true]`, none gives an empty list.
    expect(notices).toEqual(Array(failures).fill(true));
  });
});
