/*
 * Drives dispatchCapability with a stub manager and a page that has one finished download, and
 * checks that name and state come back while the local path does not.
 */
import type { PageOperations } from '@velto/session-tools-core/browser-pane-fns';
import { expect, it } from 'vitest';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
import { dispatchCapability } from './remote-requests.ts';

it('tells another server of a download, and not where it lies on this machine', async () => {
  const download = { id: '1', filename: 'list.txt', state: 'completed', savePath: '/home/ada/Downloads/list.txt' };
  const page = { getDownloads: async () => [download] } as unknown as PageOperations;
  const panes = { assertMayBrowse: async () => {}, remoteModes: new Map(), panesOf: () => ({ page: () => page }) };
  const request = { v: 1 as const, method: 'getDownloads', args: ['browser-1'], sessionId: 'one', workspaceId: 'far' };
  // This workspace has to equal the request's workspaceId, or dispatch throws before it asks the
  // page.
  const server = { url: 'wss://far.example', remoteWorkspaceId: 'far' };
  const told = await dispatchCapability(panes as unknown as BrowserPaneManager, request, server);
  expect(told).toMatchObject([{ filename: 'list.txt', state: 'completed' }]);
  expect(JSON.stringify(told)).not.toContain('ada');
});
