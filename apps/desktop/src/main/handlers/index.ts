/*
 * Wires the desktop's RPC handlers to its services in one call, giving each group only the
 * services it works with. The groups hold no reference to each other; what they share, such as the
 * window manager, reaches them through `services`. A new group has to be registered here, and its
 * channel list added to the test that compares declared with registered channels.
 */
import type { HandlerDeps } from '@velto/server-core/handlers/deps';
import type { RpcServer } from '@velto/server-core/transport/types';
import type { BrowserPaneManager } from '../browser-pane-manager.ts';
import type { NotificationService } from '../services/notifications.ts';
import type { PowerManager } from '../services/power-manager.ts';
import type { UpdateService } from '../services/updates.ts';
import type { Shell } from '../shell/types.ts';
import type { Transcriber } from '../voice/transcriber.ts';
import type { WindowManager } from '../windows/window-manager.ts';
import { registerBrowserSignInHandlers } from './browser-sign-in.ts';
import { registerBrowserHandlers } from './browser.ts';
import { registerSettingsGuiHandlers } from './settings.ts';
import { registerSystemGuiHandlers } from './system.ts';
import { registerTerminalHandlers } from './terminal.ts';
import { registerVoiceHandlers } from './voice.ts';
import { registerWorkspaceGuiHandlers } from './workspace.ts';

/**
 * The host builds these and hands them over complete, since some groups subscribe to a service
 * while they register.
 */
export interface DesktopServices {
  windows: WindowManager;
  notifications: NotificationService;
  power: PowerManager;
  updates: UpdateService;
  transcriber: Transcriber;
  panes: BrowserPaneManager;
  /** The RPC clients of this machine's windows. */
  windowClients(): string[];
  /**
   * Narrowed to the one method needed, so a caller may pass any object that can set a proxy.
   */
  shell: Pick<Shell, 'setProxy'>;
}

/** The groups that only a host with windows offers. */
export function registerGuiRpcHandlers(server: RpcServer, deps: HandlerDeps, services: DesktopServices): void {
  const { windows, notifications } = services;
  registerSystemGuiHandlers(server, deps, windows, notifications, services.updates);
  registerVoiceHandlers(server, services.transcriber);
  registerWorkspaceGuiHandlers(server, windows);
  registerBrowserHandlers(server, services.panes, services.windowClients);
  registerBrowserSignInHandlers(server, services.panes);
  // Takes the whole object, but its parameter type admits only `power` and `shell`.
  registerSettingsGuiHandlers(server, services);
  registerTerminalHandlers(server);
}
