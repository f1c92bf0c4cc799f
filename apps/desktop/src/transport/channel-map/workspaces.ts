import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import { invoke, listener, type ChannelMap, type Untyped } from './entry.ts';

export const workspaces = {
  getWorkspaces: invoke<Untyped>(C.workspaces.GET),
  createWorkspace: invoke<Untyped>(C.workspaces.CREATE),
  checkWorkspaceSlug: invoke<Untyped>(C.workspaces.CHECK_SLUG),
  updateWorkspaceRemoteServer: invoke<Untyped>(C.workspaces.UPDATE_REMOTE),
  getWorkspaceSettings: invoke<Untyped>(C.workspace.SETTINGS_GET),
  updateWorkspaceSetting: invoke<Untyped>(C.workspace.SETTINGS_UPDATE),
  switchWorkspace: invoke<(workspaceId: string) => WorkspaceSwitchResult | null>(C.window.SWITCH_WORKSPACE),
  openWorkspace: invoke<Untyped>(C.window.OPEN_WORKSPACE),
  getServerWorkspaces: invoke<Untyped>(C.server.GET_WORKSPACES),
  createServerWorkspace: invoke<Untyped>(C.server.CREATE_WORKSPACE),
  getServerHomeDir: invoke<Untyped>(C.server.HOME_DIR),
  testRemoteConnection: invoke<Untyped>(C.remote.TEST_CONNECTION),
  exportResources: invoke<Untyped>(C.resources.EXPORT),
  importResources: invoke<Untyped>(C.resources.IMPORT),
  getWindowWorkspace: invoke<Untyped>(C.window.GET_WORKSPACE),
  getWindowMode: invoke<Untyped>(C.window.GET_MODE),
  openSessionInNewWindow: invoke<Untyped>(C.window.OPEN_SESSION_IN_NEW_WINDOW),
  closeWindow: invoke<Untyped>(C.window.CLOSE),
  getWindowFocusState: invoke<Untyped>(C.window.GET_FOCUS_STATE),
  setTrafficLightsVisible: invoke<Untyped>(C.window.SET_TRAFFIC_LIGHTS),
  confirmCloseWindow: invoke<Untyped>(C.window.CONFIRM_CLOSE),
  cancelCloseWindow: invoke<Untyped>(C.window.CANCEL_CLOSE),
  onWindowFocusChange: listener(C.window.FOCUS_STATE),
  onCloseRequested: listener(C.window.CLOSE_REQUESTED),
  onDeepLinkNavigate: listener(C.deeplink.NAVIGATE),
} satisfies ChannelMap;
