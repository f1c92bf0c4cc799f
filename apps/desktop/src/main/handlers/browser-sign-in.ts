import { setTimeout as delay } from 'node:timers/promises';
import { getWorkspaceOrThrow } from '@velto/server-core/domain/workspaces';
import type { RpcServer } from '@velto/server-core/transport/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { loadSourceConfig, markSourceAuthenticated, markSourceNeedsAuth } from '@velto/shared/sources/storage';
import { messageOf } from '@velto/shared/utils/message-of';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';

export const HANDLED_CHANNELS: readonly string[] = [RPC_CHANNELS.sources.BROWSER_SIGN_IN];

/** Sites draw what a signed-in user sees after they have loaded. */
const SETTLE_MS = 1200;

/** Opens a connector's site, where the user signs in by hand, and notes on the source whether that has happened. */
export function registerBrowserSignInHandlers(server: RpcServer, panes: BrowserPaneManager): void {
  async function showSite(startUrl: string, workspaceId: string, known: string | undefined): Promise<string> {
    const isReused =
      known &&
      (await panes
        .page(known)
        .navigate(startUrl)
        .catch(() => undefined));
    const id = isReused ? known : await panes.createInstance({ show: true, workspaceId });
    if (!isReused) await panes.page(id).navigate(startUrl);
    await panes.focus(id);
    return id;
  }

  server.handle(RPC_CHANNELS.sources.BROWSER_SIGN_IN, async (context, workspaceId, slug, options) => {
    if (typeof context.webContentsId !== 'number')
      throw new Error("Browser windows are only for this machine's own windows");
    const { rootPath } = getWorkspaceOrThrow(workspaceId);
    const config = loadSourceConfig(rootPath, slug);
    if (config?.type !== 'browser' || !config.browser) throw new Error(`Not a browser connector: ${slug}`);
    if (!panes.hasDisplay) throw new Error('This machine has no display to sign in on');
    const { startUrl, signedInMarker: marker } = config.browser;
    const paneId =
      (options?.checkOnly && options.paneId) ||
      (await showSite(startUrl, context.workspaceId ?? workspaceId, options?.paneId));
    if (!panes.listInstances().some(({ id }) => id === paneId)) {
      return { signedIn: false, paneId, marker, error: `Browser window was closed (instance: ${paneId})` };
    }
    if (!marker) {
      markSourceAuthenticated(rootPath, slug);
      return { signedIn: true, paneId };
    }
    await delay(SETTLE_MS);
    let signedIn: boolean;
    try {
      signedIn = Boolean(
        await panes.page(paneId).evaluate(`(document.body?.innerText ?? '').includes(${JSON.stringify(marker)})`),
      );
    } catch (error) {
      return { signedIn: false, paneId, marker, error: messageOf(error) };
    }
    (signedIn ? markSourceAuthenticated : markSourceNeedsAuth)(rootPath, slug);
    return { signedIn, paneId, marker };
  });
}
