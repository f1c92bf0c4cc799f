import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { saveConfig } from '@velto/shared/config/storage';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { WsRpcClient } from '../transport/ws-rpc-client.ts';
import { WsRpcServer } from '../transport/ws-rpc-server.ts';
import { registerLabelsHandlers } from './labels.ts';
import { registerViewsHandlers } from './views.ts';

let server: WsRpcServer;
let client: WsRpcClient;
let workspaceId: string;
const changed = vi.fn();

beforeAll(async () => {
  server = new WsRpcServer({ requireAuth: false });
  registerLabelsHandlers(server);
  registerViewsHandlers(server);
  await server.listen();
});
afterAll(() => server.close());

beforeEach(() => {
  const folder = freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  workspaceId = addWorkspace({ name: 'Work', rootPath: join(folder, 'workspaces', 'work') }).id;
  client = new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, workspaceId });
  client.on('labels:changed', changed.mockClear());
  return () => client.destroy();
});

test('windows of the workspace hear of new and deleted labels, by whatever name it was called', async () => {
  const input = { name: 'Rollout', color: null, parentId: null };
  expect(await client.invoke('labels:create', 'Work', input)).toEqual({ id: 'rollout', name: 'Rollout' });
  expect(await client.invoke('labels:list', workspaceId)).toContainEqual({ id: 'rollout', name: 'Rollout' });
  expect(await client.invoke('labels:delete', workspaceId, 'rollout')).toEqual({ stripped: 0 });
  expect(changed.mock.calls).toEqual([[workspaceId], [workspaceId]]);
});

test('what is refused changes and tells nothing', async () => {
  await expect(client.invoke('labels:list', 'nowhere')).rejects.toThrow('Workspace not found');
  await expect(client.invoke('labels:create', workspaceId, { name: 'X', color: 'url(x)' })).rejects.toThrow('color');
  await expect(client.invoke('labels:delete', workspaceId, 'none')).rejects.toThrow("Label 'none' not found");
  await expect(client.invoke('views:save', workspaceId, { views: [] })).rejects.toThrow();
  expect(changed).not.toHaveBeenCalled();
});

test('saved views come back, and windows load them with the labels', async () => {
  const [view] = (await client.invoke('views:list', workspaceId)) as object[];
  await client.invoke('views:save', workspaceId, [view]);
  expect(await client.invoke('views:list', workspaceId)).toEqual([view]);
  expect(changed.mock.calls).toEqual([[workspaceId]]);
});
