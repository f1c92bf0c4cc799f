/*
 * Stores two desktop settings and applies them to the running app in the same request, so no
 * restart is needed.
 */
import type { RpcServer } from '@velto/server-core/transport/types';
import { setKeepAwakeWhileRunning } from '@velto/shared/config/settings';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { updateConfiguredProxySettings } from '../services/network-proxy.ts';
import type { PowerManager } from '../services/power-manager.ts';
import type { Shell } from '../shell/types.ts';

export const GUI_HANDLED_CHANNELS: readonly string[] = [
  RPC_CHANNELS.power.SET_KEEP_AWAKE,
  RPC_CHANNELS.settings.SET_NETWORK_PROXY,
];

/** The settings that act on this desktop as soon as they are changed. */
export function registerSettingsGuiHandlers(
  server: RpcServer,
  { power, shell }: { power: PowerManager; shell: Pick<Shell, 'setProxy'> },
): void {
  server.handle(RPC_CHANNELS.power.SET_KEEP_AWAKE, (_context, enabled) => {
    // Two steps with different reach: this one stores the choice, the next tells the running power
    // manager. Without the second, sessions already at work would not be affected.
    setKeepAwakeWhileRunning(enabled);
    power.setKeepAwakeSetting(enabled);
  });
  server.handle(RPC_CHANNELS.settings.SET_NETWORK_PROXY, (_context, settings) =>
    updateConfiguredProxySettings(shell, settings),
  );
}
