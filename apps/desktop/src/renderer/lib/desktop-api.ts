import type { StoredAttachment } from '@velto/core/index';
import type { PermissionMode } from '@velto/shared/agent/mode-types';
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import type { FileAttachment, SendMessageKey, SessionDraft, Workspace } from '@velto/shared/config/types';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import type {
  ConnectionActionResult,
  LlmConnectionSetup,
  SetupNeeds,
  TestLlmConnectionParams,
} from '@velto/shared/protocol/llm-connections';
import type {
  CreateSessionOptions,
  CredentialResponse,
  PendingPlanExecution,
  PermissionModeState,
  PermissionResponseOptions,
  SendMessageOptions,
  SendMessageResult,
  SessionCommand,
  SessionEvent,
  SessionSearchResult,
} from '@velto/shared/protocol/sessions';
import type { StatusConfig } from '@velto/shared/statuses/types';
import type { Session } from '../../shared/types.ts';

type Unsubscribe = () => void;

/** Settings of a workspace as the settings handler answers them; only what windows read. */
export interface WorkspaceSettings {
  cyclablePermissionModes?: PermissionMode[];
  permissionMode?: PermissionMode;
  workingDirectory?: string;
}

/** What this window asks of its server and its host, with the types that the channel table leaves open. */
export interface DesktopApi {
  isChannelAvailable(channel: string): boolean;

  getSessions(): Promise<Session[]>;
  getSessionMessages(sessionId: string): Promise<Session | null>;
  createSession(workspaceId: string, options?: CreateSessionOptions): Promise<Session>;
  deleteSession(sessionId: string): Promise<void>;
  sendMessage(
    sessionId: string,
    message: string,
    attachments?: FileAttachment[],
    storedAttachments?: StoredAttachment[],
    options?: SendMessageOptions,
  ): Promise<SendMessageResult>;
  cancelProcessing(sessionId: string, silent?: boolean): Promise<void>;
  sessionCommand(sessionId: string, command: SessionCommand): Promise<unknown>;
  setSessionModel(sessionId: string, workspaceId: string, model: string | null, connection?: string): Promise<void>;
  getSessionPermissionModeState(sessionId: string): Promise<PermissionModeState | null>;
  getPendingPlanExecution(sessionId: string): Promise<PendingPlanExecution | null>;
  respondToPermission(
    sessionId: string,
    requestId: string,
    allowed: boolean,
    alwaysAllow: boolean,
    options?: PermissionResponseOptions,
  ): Promise<boolean>;
  respondToCredential(sessionId: string, requestId: string, response: CredentialResponse): Promise<boolean>;
  answerQuestion(sessionId: string, answer: string, cancelled?: boolean): Promise<void>;
  searchSessionContent(workspaceId: string, query: string, searchId?: string): Promise<SessionSearchResult[]>;
  onSessionEvent(callback: (event: SessionEvent) => void): Unsubscribe;
  onReconnected(callback: (isStale: boolean) => void): Unsubscribe;

  storeAttachment(sessionId: string, attachment: FileAttachment): Promise<StoredAttachment>;
  readUserAttachment(path: string): Promise<FileAttachment | null>;
  getFilePath(file: File): string | null;
  getAllDrafts(): Promise<Record<string, SessionDraft>>;
  setDraft(sessionId: string, draft: SessionDraft): Promise<void>;

  getWorkspaces(): Promise<Workspace[]>;
  getWindowWorkspace(): Promise<string | null>;
  switchWorkspace(workspaceId: string): Promise<unknown>;
  openWorkspace(workspaceId: string): Promise<void>;
  openSessionInNewWindow(workspaceId: string, sessionId: string): Promise<void>;
  getWorkspaceSettings(workspaceId: string): Promise<WorkspaceSettings | null>;
  menuNewWindow(): Promise<void>;
  onDeepLinkNavigate(
    callback: (link: { view?: string; action?: string; actionParams?: Record<string, string> }) => void,
  ): Unsubscribe;
  onMenuNewChat(callback: () => void): Unsubscribe;
  onMenuToggleSidebar(callback: () => void): Unsubscribe;
  onCloseRequested(callback: (request: { source: string }) => void): Unsubscribe;
  confirmCloseWindow(): Promise<void>;
  cancelCloseWindow(): Promise<void>;

  getAuthState(): Promise<{ setupNeeds: SetupNeeds }>;
  listLlmConnectionsWithStatus(): Promise<LlmConnectionWithStatus[]>;
  setupLlmConnection(setup: LlmConnectionSetup): Promise<ConnectionActionResult>;
  testLlmConnectionSetup(params: TestLlmConnectionParams): Promise<ConnectionActionResult>;
  onLlmConnectionsChanged(callback: () => void): Unsubscribe;

  listStatuses(workspaceId: string): Promise<StatusConfig[]>;
  getSendMessageKey(): Promise<SendMessageKey>;
  openUrl(url: string): Promise<void>;
  openFile(path: string): Promise<void>;
  changeLanguage(code: string): Promise<void>;
  getTransportConnectionState(): Promise<TransportConnectionState>;
  onTransportConnectionStateChanged(callback: (state: TransportConnectionState) => void): Unsubscribe;
  reconnectTransport(): Promise<void>;
}

/** Every call goes through the window's object, so that a page without the bridge fails at the call and not at load. */
export const desktopApi = (): DesktopApi => globalThis.desktopAPI as unknown as DesktopApi;
