import type { AnnotationV1, ErrorAction, InfoLevel, Message, TokenUsage, ToolDisplayMeta } from '@velto/core/index';
import type { BackgroundTaskEndStatus } from '@velto/core/message-rules';
import type { Setback } from '@velto/core/refusal';
import type { Said } from '@velto/core/said';
import type { PermissionRequest } from '../../permissions/permission-request.ts';
import type { AuthRequest, QuestionRequest } from '../../agent/user-requests.ts';
import type { ShareMode } from '../../sessions/types.ts';
import type { PermissionModeState, SourceAuthResult } from './requests.ts';
import type { Session } from './session.ts';

export type { BackgroundTaskEndStatus };

export interface SessionError {
  code: string;
  title?: string;
  message: string;
  details?: string[];
  originalError?: string;
  canRetry?: boolean;
  actions?: ErrorAction[];
  isUnexplained?: boolean;
  said?: Said;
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
    setback?: Setback;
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
  status: { message: string; said?: Said; statusType?: string; timestamp?: number };
  /** `statusType` "compaction_complete" at the end of a compaction, "not_saved" for what holds until "saved_again". */
  info: { message: string; said?: Said; level?: InfoLevel; statusType?: string; timestamp?: number };
  saved_again: {};
  error: { error: string; said?: Said; timestamp?: number };
  typed_error: { error: SessionError; timestamp?: number };
  source_activated: { sourceSlug: string };
  /** The agent went on without a message of the user; `message` says so in the history. */
  turn_started: { message: Message };
  /**
   * The turn ended, or with `isHandedOff` control passed to the user: what the agent asks may be told only after it.
   * With `isDeleted` it ended because its session goes.
   */
  complete: {
    tokenUsage?: TokenUsage;
    hasUnread?: boolean;
    backgroundTasksAlive?: boolean;
    isHandedOff?: boolean;
    isDeleted?: boolean;
  };
  /**
   * `message` only after a stop by the user; `queuedMessages` then go back into the input, unless they are in the
   * draft.
   */
  interrupted: { message?: Message; queuedMessages?: string[]; areInDraft?: boolean };
  permission_request: { request: PermissionRequest & { sessionId: string } };
  /** In one window or on a phone; the call it is about may still run for long. */
  permission_answered: { requestId: string };
  credential_request: { request: AuthRequest };
  auth_request: { message: Message; request: AuthRequest };
  auth_completed: Omit<SourceAuthResult, 'sourceSlug'>;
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
  /** Null for a field that was cleared: one without a value would get lost on its way. */
  session_metadata_changed: { changes: { [Field in keyof Session]?: Session[Field] | null } };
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
