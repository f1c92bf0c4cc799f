import type { HandlerDeps } from '@velto/server-core/handlers/deps';
import type { RpcServer } from '@velto/server-core/transport/types';
import type { NotificationService } from '../services/notifications.ts';
import type { PowerManager } from '../services/power-manager.ts';
import type { UpdateService } from '../services/updates.ts';
import type { Shell } from '../shell/types.ts';
import type { Transcriber } from '../voice/transcriber.ts';
import type { WindowManager } from '../windows/window-manager.ts';
import { registerSettingsGuiHandlers } from './settings.ts';
import { registerSystemGuiHandlers } from './system.ts';
import { registerTerminalHandlers } from './terminal.ts';
import { registerVoiceHandlers } from './voice.ts';
import { registerWorkspaceGuiHandlers } from './workspace.ts';

export interface DesktopServices {
  windows: WindowManager;
  notifications: NotificationService;
  power: PowerManager;
  updates: UpdateService;
  transcriber: Transcriber;
  shell: Pick<Shell, 'setProxy'>;
}

/** The groups that only a host with windows offers. */
export function registerGuiRpcHandlers(server: RpcServer, deps: HandlerDeps, services: DesktopServices): void {
  const { windows, notifications } = services;
  registerSystemGuiHandlers(server, deps, windows, notifications, services.updates);
  registerVoiceHandlers(server, services.transcriber);
  registerWorkspaceGuiHandlers(server, windows);
  registerSettingsGuiHandlers(server, services);
  registerTerminalHandlers(server);
}
