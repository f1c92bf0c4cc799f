import { readFileSync } from 'node:fs';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { i18n } from '@velto/shared/i18n/instance';
import { BRIDGE_ENVIRONMENT, type BridgeBoot } from '../../bridge/contract.ts';
import { BRIDGE_FILE } from './paths.ts';

type BridgeServer = Pick<BridgeBoot, 'port' | 'token' | 'sharingProblem' | 'relayUrl' | 'namedServer'>;

/** The window of a page: its workspace, and the address that it loads. */
interface BridgedWindow {
  workspaceId: string | null;
  url: string;
}

/**
 * Makes the script that connects a window's page, with everything baked in that the page needs to know while it
 * loads. The text holds the server's token: it goes to the browser over its pipe and nowhere else.
 */
export function createBridgeScript(
  server: () => BridgeServer,
  windowOf: (pageId: number) => BridgedWindow,
): (pageId: number) => string {
  const bridge = readFileSync(BRIDGE_FILE, 'utf8').trim().replace(/;$/, '');
  return (pageId) => {
    const { workspaceId, url } = windowOf(pageId);
    const servers = server();
    const workspace = workspaceId && !servers.namedServer ? getWorkspaceByNameOrId(workspaceId) : null;
    const environment = BRIDGE_ENVIRONMENT.filter((name) => process.env[name] !== undefined);
    const boot: BridgeBoot = {
      pageOrigin: new URL(url).origin,
      webContentsId: pageId,
      ...servers,
      workspaceId,
      remoteServer: workspace?.remoteServer ?? null,
      language: i18n.resolvedLanguage ?? 'en',
      environment: Object.fromEntries(environment.map((name) => [name, process.env[name]])),
    };
    return `(native) => (${bridge})(${JSON.stringify(boot)}, native)`;
  };
}
