import { buildClientApi } from '../transport/build-client-api.ts';
import { CHANNEL_MAP } from '../transport/channel-map/index.ts';
import type { ClientApi } from '../transport/client-api.ts';
import { bridgeMethods } from './bridge-methods.ts';
import { BRIDGE_EVENT } from '../shared/bridge-event.ts';
import { serveCapabilities } from './capabilities.ts';
import { connectWindow } from './connect-window.ts';
import type { BridgeBoot, BridgeNative } from './contract.ts';
import { watchFilePaths } from './file-paths.ts';
import { askAhead } from './first-answers.ts';
import { reportStatus } from './status-report.ts';
import { keepWindow } from './window-chores.ts';

/** Connects the page to its servers and gives it the client API. The page's own code waits for it. */
export function startBridge(boot: BridgeBoot, native: BridgeNative): void {
  // The script is injected into every frame and after every navigation, also where foreign pages run.
  if (window.top !== window || location.origin !== boot.pageOrigin) return;
  keepWindow(native);
  const connection = connectWindow(boot);
  const { client } = connection;
  serveCapabilities(client, native);
  client.onConnectionStateChanged((state) => reportStatus(state, native));
  // The wait for the next attempt may have grown long while there was no network.
  window.addEventListener('online', () => {
    if (client.getConnectionState().status === 'reconnecting') client.reconnectNow();
  });
  const api: ClientApi = {
    ...buildClientApi(askAhead(connection), CHANNEL_MAP, (channel) => client.isChannelAvailable(channel)),
    ...bridgeMethods(boot, native, connection, watchFilePaths(native)),
  };
  for (const name of ['desktopAPI', 'ClientApi']) {
    Object.defineProperty(window, name, { value: Object.freeze(api), enumerable: true });
  }
  window.dispatchEvent(new Event(BRIDGE_EVENT));
}
