import type { PageSends } from '@velto/session-tools-core/browser-pane-fns';
import { getPermissionMode } from '@velto/shared/permissions/mode-manager';
import { CodedError } from '@velto/shared/protocol/errors';
import { CLIENT_BROWSER_INVOKE, requestClientBrowserInvoke } from '../../transport/capabilities.ts';
import type { RpcServer } from '../../transport/types.ts';
import { type BrowserPanes, isCapture, routePageOperations, WINDOW_OPERATIONS } from './types.ts';

export type PaneServer = Pick<RpcServer, 'invokeClient' | 'hasClientCapability' | 'findClientsWithCapability'>;

interface RemotePanesOptions {
  sessionId: string;
  workspaceId: string;
  server: PaneServer;
  /** The client that the session's browser calls went to, or that sent its last message. */
  pinnedClients: Map<string, string>;
}

/** A window that reconnects has a new id, and goes on serving the agent without a new message. */
function getBrowserHostClient({ sessionId, workspaceId, server, pinnedClients }: RemotePanesOptions): string {
  const pinned = pinnedClients.get(sessionId);
  if (pinned && server.hasClientCapability(pinned, CLIENT_BROWSER_INVOKE)) return pinned;
  const [first] = server.findClientsWithCapability(CLIENT_BROWSER_INVOKE, { workspaceId });
  if (!first)
    throw new CodedError('BROWSER_NO_CAPABLE_CLIENT', 'No desktop app is connected that could show a browser window.');
  pinnedClients.set(sessionId, first);
  return first;
}

/** The browser windows of a desktop client, for a server that has none of its own. */
export function createRemotePanes(options: RemotePanesOptions): BrowserPanes {
  const { sessionId, workspaceId, server } = options;
  const call = async (method: string, args: unknown[]) => {
    const permissionMode = getPermissionMode(sessionId);
    const request = { v: 1 as const, method, args, sessionId, workspaceId, permissionMode };
    return requestClientBrowserInvoke(server, getBrowserHostClient(options), request);
  };
  const windowOperations = WINDOW_OPERATIONS.map((name) => [name, (...args: unknown[]) => call(name, args)]);
  return {
    ...(Object.fromEntries(windowOperations) as Omit<BrowserPanes, 'page'>),
    // An older desktop can't stop at what its pages send, and refuses what it doesn't know.
    pendingSends: () => call('pendingSends', []).catch(() => ({ waiting: [], refused: [] })) as Promise<PageSends>,
    allowNextAct: () => call('allowNextAct', []).catch(() => {}) as Promise<void>,
    page: (id) =>
      routePageOperations(async (name, args) => {
        // The client refuses it too, but its code would not survive the way through the window.
        if (name === 'uploadFile') {
          throw new CodedError(
            'BROWSER_REMOTE_UPLOAD_NOT_SUPPORTED',
            'Files cannot be uploaded from a remote workspace.',
          );
        }
        const result = await call(name, [id, ...args]);
        if (!isCapture(name)) return result;
        const { base64, ...shot } = result as { base64: string };
        return { ...shot, imageBuffer: Buffer.from(base64, 'base64') };
      }),
  };
}
