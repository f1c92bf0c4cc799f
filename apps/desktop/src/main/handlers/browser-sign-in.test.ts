/*
 * Signs in through the handler for a workspace that lives on another server. That server is a real
 * one on a local port, while the panes are mocks that note their calls. The start address is known
 * to the far server only, so the browser can be sent there just by asking it.
 */
import type { HandlerFn, RpcServer } from '@velto/server-core/transport/types';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
import { registerBrowserSignInHandlers } from './browser-sign-in.ts';

it("signs in to a remote workspace's connector where the agents of its server will find it", async () => {
  const rootPath = freshConfigFolder();
  ensureStoredConfig();
  const far = new WsRpcServer({ requireAuth: false });
  const config = { slug: 'mail', type: 'browser', browser: { startUrl: 'https://mail.example' } };
  // Answers with the connector only for the id that the workspace has over there. Asked with the
  // local id, it would know of none.
  far.handle(RPC_CHANNELS.sources.GET, (_context, workspaceId) => (workspaceId === 'theirs' ? [{ config }] : []));
  await far.listen();
  onTestFinished(() => far.close());
  const url = `ws://127.0.0.1:${far.port}`;
  const { id } = addWorkspace({ name: 'Far', rootPath, remoteServer: { url, token: '', remoteWorkspaceId: 'theirs' } });

  const navigate = vi.fn(async () => ({}));
  const createInstance = vi.fn(async () => 'pane');
  const page = vi.fn(() => ({ navigate }));
  const panes = { hasDisplay: true, listInstances: () => [{ id: 'pane' }], focus: vi.fn(), createInstance, page };
  let signIn!: HandlerFn;
  // Registering keeps the handler in a variable, so the test can call it directly, without a
  // client or a second server.
  const server = { handle: (_channel: string, handler: HandlerFn) => (signIn = handler) };
  registerBrowserSignInHandlers(server as unknown as RpcServer, panes as unknown as BrowserPaneManager);

  const answer = await signIn({ clientId: 'c', workspaceId: id, webContentsId: 1 }, id, 'mail');
  expect(answer).toEqual({ signedIn: true, paneId: 'pane' });
  // The pane carries the local workspace's id together with the far server's address.
  expect(createInstance).toHaveBeenCalledWith({ workspaceId: id, server: url, show: true });
  expect(navigate).toHaveBeenCalledWith('https://mail.example');
  expect(page).toHaveBeenCalledWith('pane', true);
});
