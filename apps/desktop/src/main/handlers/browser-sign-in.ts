import { setTimeout as delay } from 'node:timers/promises';
import { getWorkspaceOrThrow } from '@velto/server-core/domain/workspaces';
import type { RpcServer } from '@velto/server-core/transport/types';
import type { Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { loadSourceConfig, markSourceAuthenticated, markSourceNeedsAuth } from '@velto/shared/sources/storage';
import type { FolderSourceConfig, LoadedSource } from '@velto/shared/sources/types';
import { messageOf } from '@velto/shared/utils/message-of';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
import type { NewPane } from '../browser-panes/session-panes.ts';
import { invokeOnServer } from '../host/remote/remote-call.ts';

export const HANDLED_CHANNELS: readonly string[] = [RPC_CHANNELS.sources.BROWSER_SIGN_IN];

/** Sites draw what a signed-in user sees after they have loaded. */
const SETTLE_MS = 1200;

interface Connector {
  config: FolderSourceConfig | null | undefined;
  note: (signedIn: boolean) => void;
}

/**
 * A remote workspace's connector stays unmarked: the file on its server is not ours to write, and its agents look for
 * themselves.
 */
async function findConnector({ rootPath, remoteServer }: Workspace, slug: string): Promise<Connector> {
  if (!remoteServer) {
    const note = (signedIn: boolean) => void (signedIn ? markSourceAuthenticated : markSourceNeedsAuth)(rootPath, slug);
    return { config: loadSourceConfig(rootPath, slug), note };
  }
  const { url, token, remoteWorkspaceId } = remoteServer;
  const sources = await invokeOnServer(url, token, RPC_CHANNELS.sources.GET, [remoteWorkspaceId]);
  const source = (sources as LoadedSource[]).find(({ config }) => config.slug === slug);
  return { config: source?.config, note: () => {} };
}

/** Opens a connector's site, where the user signs in by hand, and notes on the source whether that has happened. */
export function registerBrowserSignInHandlers(server: RpcServer, panes: BrowserPaneManager): void {
  /** The address of another server's connector is its word, and may name no file of this machine. */
  const pageOf = (id: string, { server }: NewPane) => panes.page(id, server !== undefined);

  async function showSite(startUrl: string, known: string | undefined, place: NewPane): Promise<string> {
    const isReused =
      known &&
      (await pageOf(known, place)
        .navigate(startUrl)
        .catch(() => undefined));
    const id = isReused ? known : await panes.createInstance({ ...place, show: true });
    if (!isReused) await pageOf(id, place).navigate(startUrl);
    await panes.focus(id);
    return id;
  }

  server.handle(RPC_CHANNELS.sources.BROWSER_SIGN_IN, async (context, workspaceId, slug, options) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const { config, note } = await findConnector(workspace, slug);
    if (config?.type !== 'browser' || !config.browser) throw new Error(`Not a browser connector: ${slug}`);
    if (!panes.hasDisplay) throw new Error('This machine has no display to sign in on');
    const { startUrl, signedInMarker: marker } = config.browser;
    // The agents of another server find only what was signed in to for them.
    const place = { workspaceId: context.workspaceId ?? workspaceId, server: workspace.remoteServer?.url };
    const paneId = (options?.checkOnly && options.paneId) || (await showSite(startUrl, options?.paneId, place));
    if (!panes.listInstances().some(({ id }) => id === paneId)) {
      return { signedIn: false, paneId, marker, error: `Browser window was closed (instance: ${paneId})` };
    }
    if (!marker) {
      note(true);
      return { signedIn: true, paneId };
    }
    await delay(SETTLE_MS);
    let signedIn: boolean;
    try {
      signedIn = Boolean(
        await pageOf(paneId, place).evaluate(`(document.body?.innerText ?? '').includes(${JSON.stringify(marker)})`),
      );
    } catch (error) {
      return { signedIn: false, paneId, marker, error: messageOf(error) };
    }
    note(signedIn);
    return { signedIn, paneId, marker };
  });
}
