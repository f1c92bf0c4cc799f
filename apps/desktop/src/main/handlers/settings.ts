import type { RpcServer } from '@velto/server-core/transport/types';
import { setKeepAwakeWhileRunning } from '@velto/shared/config/settings';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { PowerManager } from '../services/power-manager.ts';

export const GUI_HANDLED_CHANNELS: readonly string[] = [RPC_CHANNELS.power.SET_KEEP_AWAKE];

/** The settings that act on this desktop as soon as they are changed. */
export function registerSettingsGuiHandlers(server: RpcServer, power: PowerManager): void {
  server.handle(RPC_CHANNELS.power.SET_KEEP_AWAKE, (_context, enabled: boolean) => {
    setKeepAwakeWhileRunning(enabled);
    power.setKeepAwakeSetting(enabled);
  });
}
