import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { isOfTheWindow } from '@velto/shared/protocol/routing';
import type { TransportClient } from './routed-client.ts';

/**
 * For a window that is the client of one named server, which serves all but what acts on the window itself. Its own
 * host is told which workspace it shows, for the windows that are opened from it and for its next start.
 */
export function besideHost(host: TransportClient, named: TransportClient): TransportClient {
  const serverOf = (channel: string) => (isOfTheWindow(channel) ? host : named);
  return {
    async invoke(channel, ...args) {
      const result = await serverOf(channel).invoke(channel, ...args);
      if (channel === RPC_CHANNELS.window.SWITCH_WORKSPACE) await host.invoke(channel, ...args);
      return result;
    },
    on: (channel, callback) => serverOf(channel).on(channel, callback),
    handleCapability(channel, handler) {
      host.handleCapability(channel, handler);
      named.handleCapability(channel, handler);
    },
    isChannelAvailable: (channel) => serverOf(channel).isChannelAvailable(channel),
    getConnectionState: () => named.getConnectionState(),
    onConnectionStateChanged: (callback) => named.onConnectionStateChanged(callback),
    reconnectNow: () => named.reconnectNow(),
  };
}
