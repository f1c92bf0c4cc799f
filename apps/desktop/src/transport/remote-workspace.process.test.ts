/*
 * Runs the client API against two real server processes, each with a home of its own, while one
 * fake model answers both. A `RoutedClient` starts on the server `here`, gets a workspace that the
 * server `there` keeps, and moves between the two. Sessions, events and reconnect notices must
 * follow each move, and must still do so after the remote server was killed and started again.
 */
import { join } from 'node:path';
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { seedConnection, startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { eventually } from '@velto/test-kit/waiting';
import { buildClientApi } from './build-client-api.ts';
import { CHANNEL_MAP } from './channel-map/index.ts';
import { RoutedClient } from './routed-client.ts';

/** Patient, since other tests keep the machine busy. */

interface Place {
  home: TestHome;
  server: TestServer;
}

let model: FakeModelServer;
let here: Place;
let there: Place;
const clients: WsRpcClient[] = [];

async function startPlace(): Promise<Place> {
  const home = makeTestHome();
  // The connection must be in the home before the server starts on it, and it needs the model's
  // address, so the model starts before both places.
  await seedConnection(home, model.url);
  return { home, server: await startTestServer(home) };
}

function connect(url: string, token: string, workspaceId: string): WsRpcClient {
  clients.push(new WsRpcClient(url, { token, workspaceId, maxReconnectDelay: 500 }));
  return clients.at(-1)!;
}

async function firstWorkspace({ server }: Place): Promise<string> {
  const client = await server.connect();
  const [workspace] = (await client.invoke('workspaces:get')) as { id: string }[];
  client.destroy();
  return workspace!.id;
}

beforeAll(async () => {
  model = await startFakeAnthropic(() => ({ text: 'Done.' }));
  [here, there] = await Promise.all([startPlace(), startPlace()]);
});

afterAll(async () => {
  // Clients go first, or they would try to reconnect to servers that are stopping; the homes go
  // last, when no server uses them. The optional calls let this run after a setup that failed
  // halfway.
  for (const client of clients) client.destroy();
  await Promise.all([here, there].map((place) => place?.server.stop()));
  await model?.close();
  for (const place of [here, there]) place?.home.dispose();
});

it('works with a workspace on another server as with its own, also after that server restarted', async () => {
  const [ownId, farId] = [await firstWorkspace(here), await firstWorkspace(there)];
  const local = connect(here.server.url, here.server.token, ownId);
  const routed = new RoutedClient(local, local);
  // A server without windows tells nobody the token of another.
  routed.setClientFactory(({ url, remoteWorkspaceId }) => connect(url, there.server.token, remoteWorkspaceId));
  const api = buildClientApi(routed, CHANNEL_MAP);
  const heard: SessionEvent[] = [];
  const notices: boolean[] = [];
  api.onSessionEvent((event) => heard.push(event));
  api.onReconnected((isStale) => notices.push(isStale));
  const ask = async (workspaceId: string) => {
    const { id } = await api.createSession(workspaceId);
    await api.sendMessage(id, 'Hello');
    await eventually(() => expect(heard.filter(({ sessionId }) => sessionId === id).at(-1)?.type).toBe('complete'));
    const texts = heard.filter((event) => event.sessionId === id && event.type === 'text_complete');
    // Exactly one, because a listener left behind on an earlier connection, or added twice by a
    // switch, would show as a second text.
    expect(texts).toHaveLength(1);
    return id;
  };
  const listed = async () => (await api.getSessions()).map(({ id }) => id).toSorted();

  const own = await ask(ownId);
  const remoteServer = { url: there.server.url, token: there.server.token, remoteWorkspaceId: farId };
  const { id: workspaceId } = await api.createWorkspace(join(here.home.path, 'elsewhere'), 'Elsewhere', remoteServer);
  await api.switchWorkspace(workspaceId);
  expect(await listed()).toEqual([]);
  const far = await ask(workspaceId);
  expect(await listed()).toEqual([far]);
  // The workspace was created with a folder under the home of `here`, so a path under the other
  // home proves that the remote server answered.
  expect((await api.getWorkspaceSettings(workspaceId))?.rootPath).toContain(there.home.path);
  await api.switchWorkspace(ownId);
  expect(await listed()).toEqual([own]);

  await api.switchWorkspace(workspaceId);
  // Each move to the remote workspace makes a new client, whose first connection gives one notice.
  // The move back home between them gives none.
  await eventually(() => expect(notices).toEqual([true, true]));
  await there.server.kill();
  // The same port keeps the client's address valid, and the same home keeps the session that is
  // listed below.
  there.server = await startTestServer(there.home, { VELTO_RPC_PORT: new URL(there.server.url).port });
  await eventually(() => expect(notices).toHaveLength(3));
  expect(await listed()).toEqual([far]);
  // The list is read before `ask` runs, so the session made after the restart must have an id that
  // was not there yet.
  expect(await listed()).not.toContain(await ask(workspaceId));
});
