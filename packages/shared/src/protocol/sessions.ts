import type {
  AnnotationV1,
  ContentBadge,
  ErrorAction,
  InfoLevel,
  Message,
  TokenUsage,
  ToolDisplayMeta,
} from '@velto/core/index';
import type { BackgroundTaskEndStatus } from '@velto/core/message-rules';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { PermissionRequest } from '../permissions/permission-request.ts';
import type { AuthRequest, QuestionRequest } from '../agent/user-requests.ts';
import type { ThinkingLevel } from '../config/thinking.ts';
import type {
  ComputedHeaderFields,
  PendingPlanExecution,
  SessionFields,
  SessionTrigger,
  ShareMode,
} from '../sessions/types.ts';

export type { AuthRequest, PendingPlanExecution, PermissionRequest, QuestionRequest, SessionTrigger, ShareMode };

/** A session as clients get it. In lists `messages` is empty; `GET_MESSAGES` answers the whole conversation. */
export interface Session
  extends
    Omit<SessionFields, 'createdAt' | 'lastUsedAt' | 'workspaceRootPath'>,
    Partial<Omit<ComputedHeaderFields, 'lastMessageRole'>> {
  createdAt?: number;
  lastUsedAt?: number;
  workspaceRootPath?: string;
  lastMessageAt: number;
  lastMessageRole?: string;
  /** Absent when the session has no plan files. */
  planCount?: number;
  workspaceId: string;
  workspaceName: string;
  messages: Message[];
  isProcessing: boolean;
  sessionFolderPath?: string;
  /** Whether the session's backend can start a second conversation from one of its messages. */
  supportsBranching?: boolean;
  /** A share, a new title or another long operation runs on the session. */
  isAsyncOperationOngoing?: boolean;
}

/** "todo", "in-progress", "done", or a column of a project's own. */
export type KanbanColumn = string;
export type SystemPromptPreset = 'default' | 'mini' | 'air-block';

export interface CreateSessionOptions {
  name?: string;
  labels?: string[];
  permissionMode?: PermissionMode;
  /** An empty list means no sources; absence means the workspace's default set. */
  enabledSourceSlugs?: string[];
  llmConnection?: string;
  model?: string;
  thinkingLevel?: ThinkingLevel;
  /** A path, "user_default" for the workspace's default folder, or "none" for the session's own. */
  workingDirectory?: string;
  projectId?: string;
  folderId?: string;
  parentSessionId?: string;
  hidden?: boolean;
  systemPromptPreset?: SystemPromptPreset;
  sessionStatus?: string;
  isFlagged?: boolean;
  taskSlug?: string;
  taskRunId?: string;
  taskNodeId?: string;
  taskDraft?: boolean;
  /** The automation that it comes from, also by way of another session. */
  triggeredBy?: SessionTrigger;
  /** Gives the session the label of its parent's task. */
  applyTaskLabel?: boolean;
  /** Nobody is about to write to it, so no agent program is started ahead. */
  skipWarmUp?: boolean;
  /** Both or neither: the session and the message at which the new one branches off. */
  branchFromSessionId?: string;
  branchFromMessageId?: string;
}

export interface SendMessageOptions {
  /** Skills that the user named, resolved by the agent. */
  skillSlugs?: string[];
  badges?: ContentBadge[];
  /** The id that the window gave its provisional message; the "user_message" event confirms it. */
  optimisticMessageId?: string;
  /** What the agent is told ahead of the message; it is neither stored nor shown. */
  context?: string;
  /** A briefing that is no message of the user. */
  hidden?: boolean;
}

/** Answers a sent message as soon as it is stored; the turn itself arrives as session events. */
export interface SendMessageResult {
  accepted: true;
  messageId: string;
}

export interface PermissionResponseOptions {
  /** Approves the same administrator command again, unasked, for this long. */
  rememberForMinutes?: number;
}

export type PermissionModeChangedBy = 'user' | 'restore' | 'system' | 'unknown';

export interface PermissionModeState {
  permissionMode: PermissionMode;
  previousPermissionMode?: PermissionMode;
  /** As in "Explore -> Execute". */
  transitionDisplay?: string;
  /** Raised by one on every change, so that a late event is recognised. */
  modeVersion: number;
  /** ISO time. */
  changedAt: string;
  changedBy: PermissionModeChangedBy;
}

/** What the user typed into the credential card. */
export interface CredentialResponse {
  type: 'credential';
  cancelled: boolean;
  value?: string;
  username?: string;
  password?: string;
  headers?: Record<string, string>;
}

/** The outcome of a sign-in that an agent asked for. */
export interface SourceAuthResult {
  requestId: string;
  sourceSlug: string;
  success: boolean;
  cancelled?: boolean;
  error?: string;
  email?: string;
  workspace?: string;
}

export interface UnreadSummary {
  totalUnreadSessions: number;
  byWorkspace: Record<string, number>;
  hasUnreadByWorkspace: Record<string, boolean>;
}

export interface UnreadSession {
  sessionId: string;
  title: string;
  workspaceId: string;
  workspaceName: string;
  lastMessageAt: number;
}

export interface ShareOptions {
  mode?: ShareMode;
  messageIds?: string[];
  pin?: string;
  /** How a shared canvas conversation is presented; passed on as given. */
  air?: Record<string, unknown>;
}

export interface ShareResult {
  success: boolean;
  url?: string;
  error?: string;
}

export interface RefreshTitleResult {
  success: boolean;
  title?: string;
  error?: string;
}

export interface SuccessResult {
  success: boolean;
  error?: string;
}

export interface RemoteSessionTransferPayload {
  sourceSessionId: string;
  name?: string;
  sessionStatus?: string;
  labels?: string[];
  permissionMode?: PermissionMode;
  summary: string;
}

export interface ImportRemoteSessionTransferResult {
  sessionId: string;
}

export interface ImportSessionResult {
  sessionId: string;
  warnings?: string[];
}

export interface SlashCommandLists {
  slashCommands: string[];
  skills: string[];
}

/** One node of a session folder's tree. */
export interface SessionFile {
  name: string;
  path: string;
  type: 'file' | 'directory';
  size?: number;
  /** Of directories only; never empty. */
  children?: SessionFile[];
}

/** A file of any session of a workspace. */
export interface WorkspaceFile {
  name: string;
  path: string;
  size: number;
  mtime?: number;
  sessionId: string;
  sessionTitle?: string;
  origin: 'upload' | 'generated';
  /** The first folder inside the session folder, or "other". */
  category: string;
}

export interface SessionScreenshot {
  path: string;
  filename: string;
  takenAt: number;
}

export interface SessionSearchMatch {
  sessionId: string;
  /** Counted from 1 in the session file. */
  lineNumber: number;
  snippet: string;
  matchText: string;
}

export interface SessionSearchResult {
  sessionId: string;
  matchCount: number;
  matches: SessionSearchMatch[];
}

/** What `sessions.COMMAND` takes. */
export type SessionCommand =
  | { type: 'flag' | 'unflag' | 'archive' | 'unarchive' }
  | { type: 'rename'; name: string }
  | { type: 'setSessionStatus'; state: string }
  | { type: 'markRead' | 'markUnread' }
  | { type: 'setActiveViewing'; workspaceId: string }
  | { type: 'setPermissionMode'; mode: PermissionMode }
  | { type: 'setThinkingLevel'; level: ThinkingLevel }
  | { type: 'updateWorkingDirectory'; dir: string }
  | { type: 'setSources'; sourceSlugs: string[] }
  | { type: 'setLabels'; labels: string[] }
  | { type: 'setProjectId'; projectId: string | null }
  | { type: 'setFolderId'; folderId: string | null }
  | { type: 'setKanbanColumn'; column: KanbanColumn | null }
  | { type: 'showInFinder' }
  | { type: 'copyPath' }
  | { type: 'shareToViewer'; options?: ShareOptions }
  /** The command's own session id is not used. */
  | { type: 'shareChainToViewer'; sessionIds: string[]; options?: ShareOptions }
  | { type: 'updateShare'; options?: ShareOptions }
  | { type: 'revokeShare' }
  | { type: 'refreshTitle' }
  | { type: 'setConnection'; connectionSlug: string }
  | { type: 'setPendingPlanExecution'; planPath: string; draftInputSnapshot: string }
  | { type: 'markCompactionComplete' | 'markPendingPlanExecutionDispatched' | 'clearPendingPlanExecution' }
  | { type: 'addAnnotation'; messageId: string; annotation: AnnotationV1 }
  | { type: 'removeAnnotation'; messageId: string; annotationId: string }
  | { type: 'updateAnnotation'; messageId: string; annotationId: string; patch: Partial<AnnotationV1> };

/** The commands that answer something. */
interface SessionCommandAnswers {
  copyPath: { success: boolean; path?: string };
  shareToViewer: ShareResult;
  shareChainToViewer: ShareResult;
  updateShare: ShareResult;
  revokeShare: ShareResult;
  refreshTitle: RefreshTitleResult;
  /** Whether this caller was the first. */
  markPendingPlanExecutionDispatched: boolean;
}

export type SessionCommandResult<Type extends SessionCommand['type'] = SessionCommand['type']> =
  Type extends keyof SessionCommandAnswers ? SessionCommandAnswers[Type] : void;

export type { BackgroundTaskEndStatus };

export interface SessionError {
  code: string;
  title?: string;
  message: string;
  details?: string[];
  originalError?: string;
  canRetry?: boolean;
  actions?: ErrorAction[];
}

/** The fields of each session event beside `type` and `sessionId`. */
export interface SessionEventFields {
  session_created: {};
  session_deleted: {};
  /** The session counts as processing for "accepted" and "processing". */
  user_message: { message: Message; status: 'accepted' | 'queued' | 'processing'; optimisticMessageId?: string };
  text_delta: { delta: string; turnId?: string };
  text_complete: {
    text: string;
    isIntermediate?: boolean;
    turnId?: string;
    parentToolUseId?: string;
    messageId: string;
    timestamp: number;
  };
  tool_start: {
    toolUseId: string;
    toolName: string;
    toolInput?: Record<string, unknown>;
    toolIntent?: string;
    toolDisplayName?: string;
    toolDisplayMeta?: ToolDisplayMeta;
    turnId?: string;
    parentToolUseId?: string;
    timestamp: number;
  };
  tool_result: {
    toolUseId: string;
    toolName?: string;
    result: string;
    isError?: boolean;
    turnId?: string;
    parentToolUseId?: string;
    timestamp: number;
  };
  task_backgrounded: {
    toolUseId: string;
    taskId: string;
    intent?: string;
    turnId?: string;
    kind?: 'workflow';
    workflowId?: string;
  };
  shell_backgrounded: { toolUseId: string; shellId: string; intent?: string; turnId?: string };
  task_progress: { toolUseId: string; elapsedSeconds: number; turnId?: string };
  task_completed: {
    taskId: string;
    status: BackgroundTaskEndStatus;
    summary?: string;
    outputFile?: string;
    turnId?: string;
  };
  shell_killed: { shellId: string };
  workflow_agent_completed: { workflowId: string; agentId: string; agentType?: string };
  usage_update: { tokenUsage: { inputTokens: number; contextWindow?: number } };
  /** `statusType` "compacting" while the conversation is being compacted; "retrying" holds until the model answers. */
  status: { message: string; statusType?: string; timestamp?: number };
  /** `statusType` "compaction_complete" at the end of a compaction. */
  info: { message: string; level?: InfoLevel; statusType?: string; timestamp?: number };
  error: { error: string; timestamp?: number };
  typed_error: { error: SessionError; timestamp?: number };
  source_activated: { sourceSlug: string };
  /** The agent went on without a message of the user; `message` says so in the history. */
  turn_started: { message: Message };
  /** The turn ended, or control passed to the user. */
  complete: { tokenUsage?: TokenUsage; hasUnread?: boolean; backgroundTasksAlive?: boolean };
  /** `message` only after a stop by the user; `queuedMessages` then go back into the input. */
  interrupted: { message?: Message; queuedMessages?: string[] };
  permission_request: { request: PermissionRequest & { sessionId: string } };
  credential_request: { request: AuthRequest };
  auth_request: { message: Message; request: AuthRequest };
  auth_completed: { requestId: string; success: boolean; cancelled?: boolean; error?: string };
  question_request: { message: Message; request: QuestionRequest };
  question_answered: { requestId: string; answer: string; cancelled: boolean };
  plan_submitted: { message: Message };
  permission_mode_changed: PermissionModeState;
  title_generated: { title: string };
  title_regenerating: { isRegenerating: boolean };
  async_operation: { isOngoing: boolean };
  name_changed: { name?: string };
  session_status_changed: { sessionStatus?: string };
  labels_changed: { labels: string[] };
  sources_changed: { enabledSourceSlugs: string[] };
  project_id_changed: { projectId: string | null };
  folder_id_changed: { folderId: string | null };
  session_metadata_changed: { changes: Partial<Session> };
  session_flagged: {};
  session_unflagged: {};
  session_archived: {};
  session_unarchived: {};
  session_model_changed: { model: string | null };
  connection_changed: { connectionSlug: string; supportsBranching?: boolean };
  working_directory_changed: { workingDirectory: string };
  working_directory_error: { error: string };
  message_annotations_updated: { messageId: string; annotations: AnnotationV1[] };
  session_shared: { sharedUrl: string; shareMode: ShareMode; sharedMessageIds?: string[] };
  session_unshared: {};
}

export type SessionEventType = keyof SessionEventFields;

/** Pushed on `sessions.EVENT` to every client of the session's workspace, in order. */
export type SessionEvent = {
  [Type in SessionEventType]: { type: Type; sessionId: string } & SessionEventFields[Type];
}[SessionEventType];

export type SessionEventOf<Type extends SessionEventType> = Extract<SessionEvent, { type: Type }>;

export type SessionStopReason = 'complete' | 'interrupted' | 'error' | 'timeout';

/** Usage as runs count it: totals over the session, and this turn's share. */
export interface CompletionTokenUsage extends TokenUsage {
  runInputTokens: number;
  runOutputTokens: number;
  runCacheReadTokens: number;
  runCacheCreationTokens: number;
  runCostUsd: number;
}

/** What in-process listeners hear when a session stops working with nothing queued. */
export interface SessionCompleteEvent {
  sessionId: string;
  workspaceId: string;
  reason: SessionStopReason;
  finalMessageId?: string;
  /** Can belong to an earlier turn when this one produced no answer. */
  finalText?: string;
  /** Whether `finalText` is of this turn. */
  isNewReply?: boolean;
  tokenUsage?: CompletionTokenUsage;
}

/** The session operations that runs of tasks, flows and canvas blocks use. */
export interface SessionHost {
  createSession(
    workspaceId: string,
    options?: CreateSessionOptions,
    behaviour?: { emitCreatedEvent?: boolean },
  ): Promise<Session>;
  /** Settles when the turn has ended; a late failure must not settle a step twice. */
  sendMessage(sessionId: string, message: string): Promise<void>;
  cancelProcessing(sessionId: string, silent?: boolean): Promise<void>;
  deleteSession(sessionId: string): Promise<void>;
  /** Its work is done: its agent's process may go, and takes no place among those that are kept. */
  restSession(sessionId: string): void;
  onSessionComplete(listener: (event: SessionCompleteEvent) => void): () => void;
  /** A completion while one of these holds is a pause: the work goes on in a later turn. */
  isAwaitingAuth(sessionId: string): boolean;
  isAwaitingAnswer(sessionId: string): boolean;
  isAwaitingSourceActivation(sessionId: string): boolean;
  getSession(sessionId: string): Promise<Session | null>;
  getSessionFinalText(sessionId: string): string | undefined;
  getSessionLastError(sessionId: string): string | undefined;
  getSessionWorkingDirectory(sessionId: string): string | undefined;
  getSessionModel(sessionId: string): string | undefined;
  setKanbanColumn(sessionId: string, column: KanbanColumn | null): Promise<void>;
  setSessionStatus(sessionId: string, status: string): Promise<void>;
  setTaskNodeCount(sessionId: string, count: number): Promise<void>;
}

export interface ActiveSessionInfo {
  sessionId: string;
  workspaceId: string;
  workspaceName: string;
  title?: string;
  status: 'processing' | 'idle';
  triggeredBy?: { automationName: string; timestamp: number; depth?: number };
  createdAt: number;
}
