/*
 * Moves sessions out of and into workspaces over four channels, two for whole bundles and two for
 * remote transfers. Each handler waits until the sessions are loaded, settles which workspace is
 * meant, and leaves the work to the session manager. An export uses the workspace of the caller,
 * while an import takes its target from the request.
 */
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { setTransferableHandler } from '../../transport/transfer.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import { callerWorkspace } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';

const C = RPC_CHANNELS.sessions;

/** Unlike the other session channels these fail with a failed start: the server may not know all its sessions. */
export function registerSessionTransferHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { sessionManager: sessions } = deps;
  const ownWorkspace = (context: RequestContext) => {
    const workspaceId = callerWorkspace(deps, context);
    if (!workspaceId) throw new Error('No workspace context');
    return workspaceId;
  };
  // Mode and target arrive unchecked. A mode such as 'copy' ends here as "Invalid dispatch mode:
  // copy", before the session manager sees the bundle.
  const importSession = async (_context: RequestContext, workspaceId: unknown, bundle: unknown, mode: unknown) => {
    await sessions.waitForInit();
    const target = targetWorkspace(workspaceId);
    if (mode !== 'move' && mode !== 'fork') throw new Error(`Invalid dispatch mode: ${mode}`);
    return sessions.importSession(target, bundle, mode);
  };

  server.handle(C.EXPORT, async (context, sessionId) => {
    await sessions.waitForInit();
    const bundle = await sessions.exportSession(sessionId, ownWorkspace(context));
    // A missing bundle becomes an error, so that the caller cannot take an empty answer for an
    // export.
    if (!bundle) throw new Error(`Failed to export session ${sessionId}`);
    return bundle;
  });
  server.handle(C.IMPORT, importSession);
  // Both registrations share one function, so a bundle meets the same checks whichever way it
  // comes in.
  setTransferableHandler(C.IMPORT, importSession);
  server.handle(C.EXPORT_REMOTE_TRANSFER, async (context, sessionId) => {
    await sessions.waitForInit();
    const payload = await sessions.exportRemoteSessionTransfer(sessionId, ownWorkspace(context));
    if (!payload) throw new Error(`Failed to export remote transfer for session ${sessionId}`);
    return payload;
  });
  server.handle(C.IMPORT_REMOTE_TRANSFER, async (_context, workspaceId, payload) => {
    await sessions.waitForInit();
    return sessions.importRemoteSessionTransfer(targetWorkspace(workspaceId), payload);
  });
}

function targetWorkspace(workspaceId: unknown): string {
  if (typeof workspaceId !== 'string' || !workspaceId) throw new Error('targetWorkspaceId is required');
  return workspaceId;
}
