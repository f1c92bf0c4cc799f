import type { RemoteServerConfig, Workspace } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import type {
  RemoteConnectionTestResult,
  RemoteWorkspaceSummary,
  WorkspaceSettings,
} from '@velto/shared/protocol/host';
import type {
  ExportResourcesOptions,
  ExportResult,
  ResourceBundle,
  ResourceImportMode,
  ResourceImportResult,
} from '@velto/shared/resources/types';
import { invoke, listener, type ChannelMap } from './entry.ts';

type SettingsUpdate = <K extends keyof WorkspaceSettings>(
  workspaceId: string,
  key: K,
  value: WorkspaceSettings[K] | null,
) => void;

export const workspaces = {
  getWorkspaces: invoke<() => Workspace[]>(C.workspaces.GET),
  createWorkspace: invoke<(folderPath: string, name: string, remoteServer?: RemoteServerConfig) => Workspace>(
    C.workspaces.CREATE,
  ),
  checkWorkspaceSlug: invoke<(slug: string) => { exists: boolean; path: string }>(C.workspaces.CHECK_SLUG),
  updateWorkspaceRemoteServer: invoke<(workspaceId: string, remoteServer: RemoteServerConfig) => { success: boolean }>(
    C.workspaces.UPDATE_REMOTE,
  ),
  getWorkspaceSettings: invoke<(workspaceId: string) => WorkspaceSettings | null>(C.workspace.SETTINGS_GET),
  /** Null drops the workspace's own value, so that the application's counts. */
  updateWorkspaceSetting: invoke<SettingsUpdate>(C.workspace.SETTINGS_UPDATE),
  exportResources: invoke<(workspaceId: string, options: ExportResourcesOptions) => ExportResult>(C.resources.EXPORT),
  importResources: invoke<
    (workspaceId: string, bundle: ResourceBundle, mode: ResourceImportMode) => ResourceImportResult
  >(C.resources.IMPORT),

  getServerWorkspaces: invoke<() => RemoteWorkspaceSummary[]>(C.server.GET_WORKSPACES),
  createServerWorkspace: invoke<(name: string) => RemoteWorkspaceSummary>(C.server.CREATE_WORKSPACE),
  getServerHomeDir: invoke<() => string>(C.server.HOME_DIR),
  testRemoteConnection: invoke<(url: string, token: string) => RemoteConnectionTestResult>(C.remote.TEST_CONNECTION),

  getWindowWorkspace: invoke<() => string | null | undefined>(C.window.GET_WORKSPACE),
  getWindowMode: invoke<() => 'main'>(C.window.GET_MODE),
  switchWorkspace: invoke<(workspaceId: string) => WorkspaceSwitchResult>(C.window.SWITCH_WORKSPACE),
  openWorkspace: invoke<(workspaceId: string) => void>(C.window.OPEN_WORKSPACE),
  openSessionInNewWindow: invoke<(workspaceId: string, sessionId: string) => void>(C.window.OPEN_SESSION_IN_NEW_WINDOW),
  closeWindow: invoke<() => void>(C.window.CLOSE),
  confirmCloseWindow: invoke<() => void>(C.window.CONFIRM_CLOSE),
  cancelCloseWindow: invoke<() => void>(C.window.CANCEL_CLOSE),
  setTrafficLightsVisible: invoke<(visible: boolean) => void>(C.window.SET_TRAFFIC_LIGHTS),
  getWindowFocusState: invoke<() => boolean>(C.window.GET_FOCUS_STATE),
  onWindowFocusChange: listener(C.window.FOCUS_STATE),
  onCloseRequested: listener(C.window.CLOSE_REQUESTED),
  onDeepLinkNavigate: listener(C.deeplink.NAVIGATE),
} satisfies ChannelMap;
