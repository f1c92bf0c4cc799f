/** Records that windows exchange with the host they run on and with the server of their workspace. */
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { ThinkingLevel } from '../config/models/thinking.ts';
import type { Workspace } from '../config/types.ts';
import type { BillingState, SetupNeeds } from './llm-connections.ts';

export interface WorkspaceSettings {
  /** On the machine that serves the workspace; only read. */
  rootPath?: string;
  name?: string;
  model?: string | null;
  permissionMode?: PermissionMode | null;
  cyclablePermissionModes?: PermissionMode[] | null;
  thinkingLevel?: ThinkingLevel | null;
  workingDirectory?: string | null;
  localMcpEnabled: boolean;
  defaultLlmConnection?: string | null;
  enabledSourceSlugs: string[];
}

export interface PreferencesFile {
  content: string;
  exists: boolean;
  path: string;
}

export interface DirectoryListingResult {
  currentPath: string;
  /** Null at a root of the file system. */
  parentPath: string | null;
  /** From the root down to `currentPath`. */
  breadcrumbs: { name: string; path: string }[];
  platform: string;
  truncated: boolean;
  totalEntries: number;
  entries: { name: string; path: string; isSymlink: boolean }[];
}

export interface FileSearchResult {
  name: string;
  path: string;
  type: 'file' | 'directory';
  relativePath: string;
}

export interface RemoteWorkspaceSummary {
  id: string;
  name: string;
  slug?: string;
}

/** One that no authority vouches for, as a server that signed its own shows. */
export interface UntrustedCertificate {
  /** SHA-256, in pairs with colons between them. */
  fingerprint: string;
  /** The user has accepted another one of this server before. */
  hasChanged: boolean;
}

export interface RemoteConnectionTestResult {
  ok: boolean;
  error?: string;
  /** What stood in the way. A test with its fingerprint accepts it. */
  certificate?: UntrustedCertificate;
  serverVersion?: string;
  needsWorkspace?: boolean;
  remoteWorkspaces?: RemoteWorkspaceSummary[];
  /** Only when the server has exactly one workspace. */
  remoteWorkspaceId?: string;
  remoteWorkspaceName?: string;
}

/** The server that this host runs for others. */
export interface ServerStatus {
  running: true;
  /** Other machines may connect, and webhooks are taken. */
  enabled: boolean;
  host: string;
  port: number;
  tls: boolean;
  url: string;
  token: string;
  needsRestart: boolean;
  insecureWarning: boolean;
  /** Why other machines can't connect, although the saved settings let them. */
  problem?: string;
}

export interface WindowCloseRequest {
  /** "leave-wish", before a quit or a reload, can be refused, and the window stays either way; "quit" can't. */
  source: 'window-button' | 'keyboard-shortcut' | 'leave-wish' | 'quit' | 'unknown';
}

/** Where a deep link leads: a view, or an action with its parameters. */
export interface DeepLinkNavigation {
  view?: string;
  action?: string;
  actionParams?: Record<string, string>;
}

export interface NotificationTarget {
  workspaceId: string;
  sessionId: string;
  /** Where a click lands when that is no session, as for the run of a flow. */
  route?: string;
}

export interface UpdateInfo {
  available: boolean;
  currentVersion: string;
  latestVersion: string | null;
  downloadState: 'idle' | 'downloading' | 'ready' | 'installing' | 'error';
  /** A whole number from 0 to 100. */
  downloadProgress: number;
  error?: string;
}

export interface TerminalOptions {
  cwd?: string;
  cols?: number;
  rows?: number;
  shell?: string;
  /** Over the inherited variables. */
  env?: Record<string, string>;
}

export interface TerminalCreateResult {
  ok: boolean;
  pid?: number;
  error?: string;
  /** What a terminal that was running already has shown so far. */
  snapshot?: string;
}

export interface BrowserInstanceInfo {
  id: string;
  url: string;
  title: string;
  favicon: string | null;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** The session that drives the window now. */
  boundSessionId: string | null;
  ownerType: 'manual' | 'session';
  ownerSessionId: string | null;
  isVisible: boolean;
  agentControlActive: boolean;
  themeColor: string | null;
  /** Absent from older servers. */
  workspaceId?: string | null;
}

export interface VoiceTranscript {
  text: string;
  language?: string;
  durationMs?: number;
}

export interface RtkGain {
  totalCommands: number;
  totalInput: number;
  totalOutput: number;
  totalSaved: number;
  avgSavingsPct: number;
  totalTimeMs: number;
  avgTimeMs: number;
}

export interface ToolIconMapping {
  id: string;
  displayName: string;
  iconDataUrl: string;
  /** The command names that show the icon. */
  commands: string[];
}

export interface GitBashStatus {
  found: boolean;
  path: string | null;
  platform: string;
}

/** What "onboarding:getAuthState" answers; keys and tokens in it are masked. */
export interface OnboardingState {
  authState: { billing: BillingState; workspace: { hasWorkspace: boolean; active: Workspace | null } };
  setupNeeds: SetupNeeds;
}

export interface BrowserPaneCreateOptions {
  /** With a session, what the `browser` of its route names: the window on whose start page its job was begun. */
  id?: string;
  show?: boolean;
  /** Answers the session's window, where there is one. */
  bindToSessionId?: string;
}

/** A prompt chosen on the new-tab page of a browser window. */
export interface BrowserLaunchRequest {
  route: string;
  /** Tells a repeated request from a new one. */
  token?: string;
}

export interface BrowserLaunchResult {
  ok: boolean;
  handled: boolean;
  reason?: string;
}
