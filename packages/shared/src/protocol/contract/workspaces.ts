import type { RemoteServerConfig, Workspace } from '../../config/types.ts';
import type {
  ExportResourcesOptions,
  ExportResult,
  ResourceBundle,
  ResourceImportMode,
  ResourceImportResult,
} from '../../resources/types.ts';
import type { WorkspaceSwitchResult } from '../connection.ts';
import type { RemoteConnectionTestResult, RemoteWorkspaceSummary, WorkspaceSettings } from '../host.ts';

type SettingsUpdate = <K extends keyof WorkspaceSettings>(
  workspaceId: string,
  key: K,
  value: WorkspaceSettings[K] | null,
  /** What the window showed before, so that a list keeps what others have changed meanwhile. */
  basedOn?: WorkspaceSettings[K],
) => void;

export interface WorkspacesContract {
  'workspaces:get': () => Workspace[];
  'workspaces:create': (folderPath: string, name: string, remoteServer?: RemoteServerConfig) => Workspace;
  /** The path is the one in the default folder of workspaces; `otherFolder` is looked into as well. */
  'workspaces:checkSlug': (slug: string, otherFolder?: string) => { exists: boolean; path: string };
  /** What would act, or give agents rights, once the folder is a workspace. */
  'workspaces:findActingParts': (folderPath: string) => string[];
  'workspaces:updateRemote': (workspaceId: string, remoteServer: RemoteServerConfig) => { success: boolean };
  /** Its folder was moved, or its drive has gone. */
  'workspace:isAway': (workspaceId: string) => boolean;
  'workspace:settingsGet': (workspaceId: string) => WorkspaceSettings | null;
  /** Null drops the workspace's own value, so that the application's counts. */
  'workspace:settingsUpdate': SettingsUpdate;
  'resources:export': (workspaceId: string, options: ExportResourcesOptions) => ExportResult;
  'resources:import': (workspaceId: string, bundle: ResourceBundle, mode: ResourceImportMode) => ResourceImportResult;

  'server:getWorkspaces': () => RemoteWorkspaceSummary[];
  'server:createWorkspace': (name: string) => RemoteWorkspaceSummary;
  'server:homeDir': () => string;
  'remote:testConnection': (url: string, token: string, acceptedFingerprint?: string) => RemoteConnectionTestResult;

  'window:getWorkspace': () => string | null | undefined;
  'window:getMode': () => 'main';
  'window:switchWorkspace': (workspaceId: string) => WorkspaceSwitchResult;
  'window:openWorkspace': (workspaceId: string) => void;
  'window:openSessionInNewWindow': (workspaceId: string, sessionId: string) => void;
  'window:close': () => void;
  'window:confirmClose': () => void;
  'window:cancelClose': () => void;
  'window:answerLeaving': (agrees: boolean) => void;
  'window:setTrafficLights': (visible: boolean) => void;
  'window:getFocusState': () => boolean;
  'window:isDrawing': () => boolean;
  'window:drawAnew': () => boolean;
}
