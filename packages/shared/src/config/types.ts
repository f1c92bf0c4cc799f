import type { PermissionMode } from '../permissions/mode-types.ts';
import type { Switches } from '../protocol/switches.ts';
import type { AttachmentType, FileAttachment } from '../utils/content/file-types.ts';
import type { LlmConnection } from './llm/llm-connections.ts';
import type { ThinkingLevel } from './models/thinking.ts';

export interface RemoteServerConfig {
  /** The remote server's WebSocket address. */
  url: string;
  /** A secret: kept in the credential store and filled in for readers, never written to `config.json`. */
  token: string;
  /** The id of the workspace on that server. */
  remoteWorkspaceId: string;
  /** Present once the user lets the server use this machine's browser: the hosts of the own network that it may open. */
  browsing?: string[];
}

/** By which a workspace's folder is known again where it was moved to. The list has ids of its own. */
export interface FolderNote {
  /** In the folder's own settings, and so in every copy and clone. */
  id: string;
  /** The folder as its drive knows it. */
  identity: string;
  /** Where that drive hangs. */
  drive: string;
}

/** One entry of the application's workspace list. */
export interface Workspace {
  id: string;
  /** Readers get the name from the workspace folder's own configuration. */
  name: string;
  /** The last segment of `rootPath`. */
  slug: string;
  /** Under which the secrets of its sources are kept, where another workspace already uses the slug for that. */
  secretsName?: string;
  rootPath: string;
  folder?: FolderNote;
  /** For readers: a workspace that was listed before it has the same id in its settings, and the same cards. */
  isCopy?: true;
  /** Where it lay before it was moved, the last first. */
  earlierPaths?: string[];
  createdAt: number;
  lastAccessedAt?: number;
  iconUrl?: string;
  remoteServer?: RemoteServerConfig;
  /** What windows don't find in its usual place, by its path in the folder. It is never stored. */
  movedPlaces?: string[];
}

export interface NetworkProxySettings {
  enabled: boolean;
  httpProxy?: string;
  httpsProxy?: string;
  /** Comma-separated hosts that bypass the proxy. */
  noProxy?: string;
}

/** The RPC server that the desktop application offers to other machines. */
export interface ServerConfig {
  enabled: boolean;
  port: number;
  tlsCertPath?: string;
  tlsKeyPath?: string;
  /** A secret, kept like that of `RemoteServerConfig`. */
  token?: string;
}

export type SendMessageKey = Switches['sendMessageKey'];

/** The application's `config.json`. Keys that are not named here are kept as they are. */
export interface StoredConfig extends Partial<Switches> {
  workspaces: Workspace[];
  activeWorkspaceId: string | null;
  activeSessionId?: string | null;
  llmConnections?: LlmConnection[];
  defaultLlmConnection?: string;
  /** Slugs of deleted connections, which chats still name: another account must not get one of them. */
  removedLlmConnections?: string[];
  defaultThinkingLevel?: ThinkingLevel;
  networkProxy?: NetworkProxySettings;
  serverConfig?: ServerConfig;
  setupDeferred?: boolean;
  /** Defaults have moved on from older models that are still served; who chooses one after that keeps it. */
  olderModelsMoved?: boolean;
  gitBashPath?: string;
  dismissedUpdateVersion?: string;
}

/** Session defaults of a workspace. Settings handlers store null for "none", so readers test with `== null`. */
export interface WorkspaceDefaults {
  model?: string | null;
  thinkingLevel?: ThinkingLevel | null;
  permissionMode?: PermissionMode | null;
  cyclablePermissionModes?: PermissionMode[] | null;
  enabledSourceSlugs?: string[] | null;
  workingDirectory?: string | null;
  colorTheme?: string | null;
  defaultLlmConnection?: string | null;
}

/** `config.json` of a workspace folder. */
export interface WorkspaceConfig {
  id: string;
  name: string;
  slug: string;
  defaults?: WorkspaceDefaults;
  localMcpServers?: { enabled: boolean };
  createdAt: number;
  updatedAt: number;
}

/** `config-defaults.json`, installed anew at every start. */
export interface ConfigDefaults {
  version: string;
  description: string;
  defaults: Partial<Switches>;
  workspaceDefaults: {
    /** As stored; may be a level of the older scale. */
    thinkingLevel: string;
    permissionMode: PermissionMode;
    cyclablePermissionModes: PermissionMode[];
    localMcpServers: { enabled: boolean };
  };
}

export interface UserLocation {
  city?: string;
  region?: string;
  country?: string;
}

/** What the user told the application about themselves, in `preferences.json`. */
export interface UserPreferences {
  name?: string;
  timezone?: string;
  location?: UserLocation;
  notes?: string;
  diffViewer?: Record<string, unknown>;
  uiLanguage?: string;
  includeCoAuthoredBy?: boolean;
  updatedAt?: number;
}

export type { AttachmentType, FileAttachment };

export interface DraftAttachmentContent {
  type: AttachmentType;
  mimeType: string;
  size: number;
  base64?: string;
  text?: string;
  thumbnailBase64?: string;
}

export interface DraftAttachmentRef {
  /** Absolute when the file is read again from disk; a made-up name when `content` holds the file. */
  path: string;
  name: string;
  content?: DraftAttachmentContent;
  /** Where the server keeps `content` until somebody opens the draft. No window sees it. */
  contentFile?: string;
}

/** Unsent input of a session. */
export interface SessionDraft {
  text: string;
  attachments?: DraftAttachmentRef[];
}

/** The state of a draft that a window has last heard of, and changes since. */
export interface DraftOrigin {
  window: string;
  /** Grows with each state that the window hears of. */
  step: number;
  /** The paths of its files. */
  files: string[];
}
