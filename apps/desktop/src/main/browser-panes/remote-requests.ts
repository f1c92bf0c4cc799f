import {
  callPageOperation,
  isCapture,
  PAGE_OPERATIONS,
  WINDOW_OPERATIONS,
} from '@velto/server-core/sessions/browser/types';
import type { BrowserCapabilityRequest } from '@velto/server-core/transport/capabilities';
import type { BrowserScreenshot, DownloadEntry } from '@velto/session-tools-core/browser-pane-fns';
import type { RemoteServerConfig } from '@velto/shared/protocol/connection';
import { CodedError } from '@velto/shared/protocol/errors';
import { type BrowserPaneManager, chatKey } from '../browser-pane-manager.ts';

export const encodeScreenshot = ({ imageBuffer, ...shot }: BrowserScreenshot) => ({
  ...shot,
  base64: Buffer.from(imageBuffer).toString('base64'),
});

/**
 * Serves an agent on another server. All of the request is foreign: `server` is that of the asking window, and its
 * workspace there the only one that the request may speak for.
 */
export async function dispatchCapability(
  manager: BrowserPaneManager,
  request: BrowserCapabilityRequest,
  server: Pick<RemoteServerConfig, 'url' | 'remoteWorkspaceId'> | undefined,
): Promise<unknown> {
  const { v, method, sessionId, workspaceId } = request;
  if (v !== 1 || !Array.isArray(request.args) || typeof sessionId !== 'string') {
    throw new CodedError('HANDLER_ERROR', `Unsupported browser capability request shape (v=${v}).`);
  }
  if (!server?.remoteWorkspaceId || workspaceId !== server.remoteWorkspaceId) {
    throw new CodedError('BROWSER_INSTANCE_NOT_OWNED', 'This window does not show the workspace of the session.');
  }
  if (method === 'evaluate' || method === 'runScript')
    throw new CodedError('BROWSER_REMOTE_EVALUATE_BLOCKED', 'Scripts cannot be run from a remote workspace.');
  if (method === 'uploadFile')
    throw new CodedError('BROWSER_REMOTE_UPLOAD_NOT_SUPPORTED', 'Files cannot be uploaded from a remote workspace.');
  await manager.assertMayBrowse(server.url);
  manager.remoteModes.set(chatKey(sessionId, workspaceId, server.url), request.permissionMode);
  const panes = manager.panesOf({ sessionId, workspaceId }, server.url);
  // What was left out arrives as null.
  const args = request.args.map((value) => value ?? undefined);
  const windowOperation = WINDOW_OPERATIONS.find((name) => name === method);
  if (windowOperation) return (panes[windowOperation] as (...values: unknown[]) => unknown)(...args);
  const operation = PAGE_OPERATIONS.find((name) => name === method);
  if (!operation) throw new CodedError('HANDLER_ERROR', `Unknown browser operation: ${method}`);
  const result = await callPageOperation(panes.page(String(args[0])), operation, args.slice(1));
  // The path names the user of this machine, and leads nowhere on the other one.
  if (operation === 'getDownloads')
    return (result as DownloadEntry[]).map((entry) => ({ ...entry, savePath: undefined }));
  return isCapture(operation) ? encodeScreenshot(result as BrowserScreenshot) : result;
}
