/*
 * Opens and closes windows on request, and tries out a connection to a remote server. Closing
 * takes several requests: a page asks to close, then confirms or cancels, and each step applies to
 * the window that sent it. The connection test opens a client, reads the server's version and
 * workspaces, and reports a failure as a result instead of throwing once connected.
 */
import type { RequestContext, RpcServer } from '@velto/server-core/transport/types';
import type { RemoteConnectionTestResult, RemoteWorkspaceSummary } from '@velto/shared/protocol/host';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { say } from '@velto/shared/i18n/say';
import { connectToRemote } from '../host/remote/remote-call.ts';
import { mainLog } from '../logger/index.ts';
import type { WindowManager } from '../windows/window-manager.ts';

const { remote: REMOTE, window: WINDOW } = RPC_CHANNELS;

export const GUI_HANDLED_CHANNELS = [
  REMOTE.TEST_CONNECTION,
  WINDOW.OPEN_WORKSPACE,
  WINDOW.OPEN_SESSION_IN_NEW_WINDOW,
  WINDOW.CLOSE,
  WINDOW.CONFIRM_CLOSE,
  WINDOW.CANCEL_CLOSE,
  WINDOW.ANSWER_LEAVING,
  WINDOW.SET_TRAFFIC_LIGHTS,
] as const;

/** What only a host with windows can do. */
export function registerWorkspaceGuiHandlers(server: RpcServer, windows: WindowManager): void {
  /** For the window whose page sent the request. */
  const forCaller =
    (act: (pageId: number) => void) =>
    ({ webContentsId }: RequestContext) => {
      // Requests from clients that are not windows of this app carry no id and are ignored.
      if (webContentsId !== undefined) act(webContentsId);
    };

  server.handle(REMOTE.TEST_CONNECTION, (_context, url, token, fingerprint) =>
    testConnection(url, token, fingerprint ?? undefined),
  );
  server.handle(WINDOW.OPEN_WORKSPACE, async (_context, workspaceId) => {
    // Awaited but not returned, so the window object does not travel back as the answer.
    await windows.focusOrCreateWindow(workspaceId);
  });
  server.handle(WINDOW.OPEN_SESSION_IN_NEW_WINDOW, async (_context, workspaceId, sessionId) => {
    // Encoded because the id is one segment of the route: 'a/b' becomes `a%2Fb` and adds no
    // further level.
    const route = `allSessions/session/${encodeURIComponent(sessionId)}`;
    await windows.createWindow({ workspaceId, focused: true, route });
  });
  const close = forCaller((id) => windows.closeWindow(id));
  // Ends a close that the page was asked about, whereas `closeWindow` above only begins one.
  const confirm = forCaller((id) => windows.forceCloseWindow(id));
  const cancel = forCaller((id) => windows.cancelPendingClose(id));
  server.handle(WINDOW.CLOSE, close);
  server.handle(WINDOW.CONFIRM_CLOSE, confirm);
  server.handle(WINDOW.CANCEL_CLOSE, cancel);
  // Written out instead of using `forCaller`, because it needs the answer as a second argument.
  server.handle(WINDOW.ANSWER_LEAVING, ({ webContentsId }, agrees) => {
    if (webContentsId !== undefined) windows.answerLeaving(webContentsId, agrees);
  });
  // The title-bar buttons belong to the browser's own window frame.
  server.handle(WINDOW.SET_TRAFFIC_LIGHTS, () => {});
}

async function testConnection(
  url: string,
  token: string,
  acceptedFingerprint?: string,
): Promise<RemoteConnectionTestResult> {
  const connection = await connectToRemote(url, token, undefined, acceptedFingerprint);
  // Without a client there is nothing to release. The certificate goes along so the caller can
  // show it and try again with its fingerprint accepted.
  if (!connection.client) return { ok: false, error: connection.error, certificate: connection.certificate };
  const { client } = connection;
  try {
    const serverVersion = client.getServerVersion() ?? undefined;
    const workspaces = (await client.invoke(RPC_CHANNELS.server.GET_WORKSPACES)) as RemoteWorkspaceSummary[];
    mainLog.info('[remote] Tested', url, 'workspaces:', workspaces.length);
    return { ok: true, serverVersion, ...describeWorkspaces(workspaces) };
  } catch (failure) {
    // Anything thrown that is not an Error, or an Error with an empty message, gets the general
    // wording, so the user always has a text to read.
    return { ok: false, error: (failure instanceof Error && failure.message) || say('engine.unknown.error').words };
  } finally {
    // The client served this test alone and is closed on success and failure alike.
    client.destroy();
  }
}

/**
 * Turns the list into what the user has to do next: create a workspace, choose one, or nothing.
 */
function describeWorkspaces(workspaces: RemoteWorkspaceSummary[]): Partial<RemoteConnectionTestResult> {
  const [first] = workspaces;
  if (!first) return { needsWorkspace: true };
  // A single workspace is chosen at once, by id and name. With two or more, only the list is
  // returned and the choice stays open.
  const only = workspaces.length === 1 ? { remoteWorkspaceId: first.id, remoteWorkspaceName: first.name } : {};
  return { remoteWorkspaces: workspaces, ...only };
}
