import {
  CLIENT_BROWSER_INVOKE,
  CLIENT_CONFIRM_DIALOG,
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_FILE_DIALOG,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
} from '@velto/server-core/transport/capabilities';
import type { RpcClient } from '@velto/server-core/transport/types';
import type { BridgeNative, BridgeRequests } from './contract.ts';

/** What a server may ask of this machine, and who does it. */
const SERVED_BY: Readonly<Record<string, keyof BridgeRequests>> = {
  [CLIENT_OPEN_EXTERNAL]: '__shell:openExternal',
  [CLIENT_OPEN_PATH]: '__shell:openPath',
  [CLIENT_SHOW_IN_FOLDER]: '__shell:showItemInFolder',
  [CLIENT_CONFIRM_DIALOG]: '__dialog:showMessageBox',
  [CLIENT_OPEN_FILE_DIALOG]: '__dialog:showOpenDialog',
  [CLIENT_BROWSER_INVOKE]: '__browser:invoke',
};

export function serveCapabilities(client: RpcClient, native: BridgeNative): void {
  const invoke = native.invoke as (channel: string, ...args: unknown[]) => Promise<unknown>;
  for (const [capability, channel] of Object.entries(SERVED_BY)) {
    // Each takes one value. What else a server sends stays here.
    client.handleCapability(capability, (value, isUnasked) =>
      isUnasked === true ? invoke(channel, value, true) : invoke(channel, value),
    );
  }
}
