/*
 * Tabulates the operations on workspaces, on a server's own workspaces and on the window that
 * shows them. Closing a window is a conversation: `onCloseRequested` brings the question, and
 * `confirmCloseWindow` and `cancelCloseWindow` are separate requests for the two answers.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * `C.workspaces` and `C.workspace` differ by one letter and are both used here: the plural holds
 * the list and its changes, the singular the settings of a workspace. `getServerWorkspaces` and
 * `createServerWorkspace` use a third group, `server`, and so are not the same requests as
 * `getWorkspaces` and `createWorkspace`.
 */
export const workspaces = {
  getWorkspaces: invoke(C.workspaces.GET),
  createWorkspace: invoke(C.workspaces.CREATE),
  checkWorkspaceSlug: invoke(C.workspaces.CHECK_SLUG),
  findActingParts: invoke(C.workspaces.FIND_ACTING_PARTS),
  updateWorkspaceRemoteServer: invoke(C.workspaces.UPDATE_REMOTE),
  isWorkspaceAway: invoke(C.workspace.IS_AWAY),
  getWorkspaceSettings: invoke(C.workspace.SETTINGS_GET),
  updateWorkspaceSetting: invoke(C.workspace.SETTINGS_UPDATE),
  exportResources: invoke(C.resources.EXPORT),
  importResources: invoke(C.resources.IMPORT),

  getServerWorkspaces: invoke(C.server.GET_WORKSPACES),
  createServerWorkspace: invoke(C.server.CREATE_WORKSPACE),
  getServerHomeDir: invoke(C.server.HOME_DIR),
  testRemoteConnection: invoke(C.remote.TEST_CONNECTION),

  getWindowWorkspace: invoke(C.window.GET_WORKSPACE),
  getWindowMode: invoke(C.window.GET_MODE),
  switchWorkspace: invoke(C.window.SWITCH_WORKSPACE),
  openWorkspace: invoke(C.window.OPEN_WORKSPACE),
  openSessionInNewWindow: invoke(C.window.OPEN_SESSION_IN_NEW_WINDOW),
  closeWindow: invoke(C.window.CLOSE),
  confirmCloseWindow: invoke(C.window.CONFIRM_CLOSE),
  cancelCloseWindow: invoke(C.window.CANCEL_CLOSE),
  answerLeaving: invoke(C.window.ANSWER_LEAVING),
  setTrafficLightsVisible: invoke(C.window.SET_TRAFFIC_LIGHTS),
  getWindowFocusState: invoke(C.window.GET_FOCUS_STATE),
  isDrawing: invoke(C.window.IS_DRAWING),
  drawAnew: invoke(C.window.DRAW_ANEW),
  onWorkspacesChanged: listener(C.workspaces.CHANGED),
  onWorkspaceSettingsChanged: listener(C.workspace.SETTINGS_CHANGED),
  onWindowFocusChange: listener(C.window.FOCUS_STATE),
  onCloseRequested: listener(C.window.CLOSE_REQUESTED),
  onDeepLinkNavigate: listener(C.deeplink.NAVIGATE),
} satisfies ChannelMap;
