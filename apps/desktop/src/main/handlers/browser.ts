/*
 * Serves the browser pane channels by handing each request to the pane manager, and passes the
 * manager's events on to clients. A request about a page's content finds its page by pane id and
 * mostly runs through `logged`, which records a failure and still lets the caller see it. Creation
 * makes the one real choice, between a pane that belongs to a session and a free one. Events go
 * only to the clients that `ownClients` names when the event occurs.
 */
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import type { RpcServer } from '@velto/server-core/transport/types';
import { SCROLL_DIRECTIONS } from '@velto/session-tools-core/browser-pane-fns';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
import { encodeScreenshot } from '../browser-panes/remote-requests.ts';
import { mainLog } from '../logger/index.ts';

const C = RPC_CHANNELS.browserPane;

/**
 * The three channels named after `C` carry pushes to clients, so nothing below handles them as
 * requests.
 */
export const HANDLED_CHANNELS: readonly string[] = channelsOf(C, C.STATE_CHANGED, C.REMOVED, C.INTERACTED);

/**
 * The work has already started when it arrives here. An error thrown while the argument is still
 * being built, before a promise exists, goes to the caller without a log line.
 */
async function logged<T>(action: string, subject: string, work: Promise<T>): Promise<T> {
  try {
    return await work;
  } catch (error) {
    mainLog.error(`[browser-pane] ${action} failed for ${subject}:`, error);
    // Without this the request would resolve with undefined and look like a success.
    throw error;
  }
}

/** `ownClients` are this machine's windows: on a shared server, others must not see the user's browser. */
export function registerBrowserHandlers(
  server: RpcServer,
  panes: BrowserPaneManager,
  ownClients: () => string[],
): void {
  server.handle(C.CREATE, ({ workspaceId = null }, input) => {
    // A bare string is an id alone: 'p1' becomes a hidden pane 'p1' with no session. Null input
    // leaves all three values undefined.
    const {
      id,
      show,
      bindToSessionId: sessionId,
    } = typeof input === 'string' ? { id: input, show: false, bindToSessionId: undefined } : (input ?? {});
    // Where the user signs in for the agents of a remote server, these find it, and no others.
    const { url: server, remoteWorkspaceId } = getWorkspaceByNameOrId(workspaceId ?? '')?.remoteServer ?? {};
    // The remote server's own workspace id wins: a local 'w1' linked to remote 'r9' gives an owner
    // in 'r9'.
    const owner = { sessionId: sessionId ?? '', workspaceId: remoteWorkspaceId ?? workspaceId };
    // With a session, an id hands over that existing pane and `show` plays no part; without an id
    // the session gets a pane through its owner's group.
    if (sessionId) return id ? panes.give(id, owner) : panes.panesOf(owner, server).createForSession({ show });
    return panes.createInstance({ id, show, workspaceId, server });
  });
  server.handle(C.DESTROY, (_, id) => panes.destroyInstance(id));
  server.handle(C.LIST, () => panes.listInstances());
  server.handle(C.NAVIGATE, (_, id, url) => logged('navigate', id, panes.page(id).navigate(url)));
  server.handle(C.GO_BACK, (_, id) => logged('goBack', id, panes.page(id).goBack()));
  server.handle(C.GO_FORWARD, (_, id) => logged('goForward', id, panes.page(id).goForward()));
  server.handle(C.RELOAD, (_, id) => panes.reload(id));
  server.handle(C.STOP, (_, id) => panes.stop(id));
  server.handle(C.FOCUS, (_, id) => panes.focus(id));
  server.handle(C.LAUNCH, ({ webContentsId }, request) => panes.launchFromStartPage(webContentsId, request));
  server.handle(C.SNAPSHOT, (_, id) => logged('snapshot', id, panes.page(id).getAccessibilitySnapshot()));
  server.handle(
    C.CLICK,
    async (_, id, ref) => void (await logged('click', `${id} ref=${ref}`, panes.page(id).clickElement(ref))),
  );
  server.handle(C.FILL, async (_, id, ref, value) => {
    await logged('fill', `${id} ref=${ref}`, panes.page(id).fillElement(ref, value));
  });
  server.handle(
    C.SELECT,
    async (_, id, ref, value) =>
      void (await logged('select', `${id} ref=${ref}`, panes.page(id).selectOption(ref, value))),
  );
  // Encoding is part of the logged work, so a failure there is recorded as well.
  server.handle(C.SCREENSHOT, (_, id, options) =>
    logged(
      'screenshot',
      id,
      panes
        .page(id)
        .screenshot(options ?? undefined)
        .then(encodeScreenshot),
    ),
  );
  server.handle(C.EVALUATE, (_, id, expression) => logged('evaluate', id, panes.page(id).evaluate(expression)));
  server.handle(C.SCROLL, (_, id, direction, amount) => {
    // The value arrives over RPC, where its type is no guarantee. A wrong one is refused before
    // the page is looked up.
    if (!SCROLL_DIRECTIONS.includes(direction)) throw new Error(`Invalid scroll direction: ${direction}`);
    return logged('scroll', id, panes.page(id).scroll(direction, amount ?? undefined));
  });

  // Worked out anew for each event, so windows opened after registration are reached too; with no
  // clients nothing is pushed.
  const targets = () => ownClients().map((clientId) => ({ to: 'client', clientId }) as const);
  panes.on('changed', (info) => targets().forEach((target) => server.push(C.STATE_CHANGED, target, info)));
  panes.on('removed', (id) => targets().forEach((target) => server.push(C.REMOVED, target, id)));
  panes.on('interacted', (id) => targets().forEach((target) => server.push(C.INTERACTED, target, id)));
}
