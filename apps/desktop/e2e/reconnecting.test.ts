import { join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { startTestServer, type TestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { afterAll, expect, test } from 'vitest';
import { button, setUpDesktop } from './support/index.ts';

const desktop = setUpDesktop();
const home = makeTestHome();
let server: TestServer;
afterAll(() => server?.stop().then(home.dispose));

async function storedAddress(): Promise<string | undefined> {
  const workspaces = await desktop.page.evaluate<Workspace[]>('desktopAPI.getWorkspaces()');
  return workspaces.find(({ remoteServer }) => remoteServer)?.remoteServer?.url;
}

/** Chooses the workspace once the switcher knows that its server is gone. */
async function openReconnecting(): Promise<void> {
  const { page } = desktop;
  await page.getByRole('button', { name: 'Switch workspace' }).click();
  await page.getByRole('menuitem', { name: 'Far away' }).locator('.lucide-cloud-off').click();
}

async function connectTo(url: string): Promise<void> {
  await desktop.page.getByLabel('Server address').fill(url);
  await button(desktop.page, 'Connect').click();
}

test('a workspace whose server has moved is given its new address, but no address that fails', async () => {
  const { page } = desktop;
  server = await startTestServer(home);
  const lobby = await server.connect();
  const [{ id }] = (await lobby.invoke(C.workspaces.GET)) as [Workspace];
  lobby.destroy();
  const remoteServer = { url: server.url, token: server.token, remoteWorkspaceId: id };
  const created = JSON.stringify([join(desktop.home.path, 'far'), 'Far away', remoteServer]);
  await page.evaluate(`desktopAPI.createWorkspace(...${created})`);
  await server.stop();
  await page.reload();

  await openReconnecting();
  await connectTo('ws://127.0.0.1:9');
  await page.getByRole('alert').filter({ hasText: /\w/ }).waitFor();
  expect(await storedAddress()).toBe(remoteServer.url);

  seedUsedHome(home, { chats: 1, longChats: [] });
  server = await startTestServer(home);
  await connectTo(server.url);
  await page.getByRole('option', { name: 'Fix the invoice export' }).waitFor();
  expect(await storedAddress()).toBe(server.url);
});

test('the open workspace follows its server too, with what has changed there', async () => {
  const { page } = desktop;
  await server.stop();
  await openReconnecting();
  seedUsedHome(home, { chats: 2, longChats: [] });
  server = await startTestServer(home);
  await connectTo(server.url);
  await page.getByLabel('Server address').waitFor({ state: 'detached' });
  await page.getByRole('option', { name: 'Review the sign-in form' }).waitFor();
  expect(await storedAddress()).toBe(server.url);
});

test('a terminal says that it runs on this machine', async () => {
  const { page } = desktop;
  const address = new URL(page.url());
  address.searchParams.set('route', 'terminals');
  await page.goto(address.href);
  await button(page, 'New terminal').last().click();
  await page.getByText('Runs on this computer, not on the server').waitFor();
});

test('a window that opens while its server is away does not call the workspace empty', async () => {
  const { page } = desktop;
  await server.stop();
  const address = new URL(page.url());
  address.searchParams.set('route', 'allSessions');
  await page.goto(address.href);
  await page.locator('[data-panel-role=navigator]').getByText('The server can’t be reached').waitFor();
  expect(await page.getByText('No chats').count()).toBe(0);
});
