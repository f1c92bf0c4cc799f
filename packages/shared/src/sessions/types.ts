import type { StoredMessage, TokenUsage } from '@velto/core/index';
import type { PermissionMode } from '../permissions/mode-types.ts';
import type { ThinkingLevel } from '../config/models/thinking.ts';

export * from '@velto/core/index';

/** An accepted plan whose execution waits until the conversation has been compacted. */
export interface PendingPlanExecution {
  planPath: string;
  /** What stood in the chat input when the plan was accepted. */
  draftInputSnapshot: string;
  awaitingCompaction: boolean;
  /** True once the message that executes the plan was sent, so that a restart does not send it twice. */
  executionDispatched?: boolean;
}

/** The automation that started a session. */
export interface SessionTrigger {
  automationName: string;
  timestamp: number;
  event?: string;
  /** Length of the chain of sessions that automations started one from another. */
  depth?: number;
  sourceSessionId?: string;
}

export type ShareMode = 'full' | 'selection' | 'single';

/** What a session keeps across restarts beside its messages; times are milliseconds since the epoch. */
export interface SessionFields {
  id: string;
  workspaceRootPath: string;
  /** The agent backend's own id of the conversation. */
  sdkSessionId?: string;
  /** The folder the backend's conversation was started in. */
  sdkCwd?: string;
  createdAt: number;
  lastUsedAt: number;
  lastMessageAt?: number;
  name?: string;
  isFlagged?: boolean;
  sessionStatus?: string;
  /** Label ids, or ids with a value as in "priority::2". */
  labels?: string[];
  /** Left out of the windows' session lists. */
  hidden?: boolean;
  lastReadMessageId?: string;
  hasUnread?: boolean;
  enabledSourceSlugs?: string[];
  permissionMode?: PermissionMode;
  previousPermissionMode?: PermissionMode;
  workingDirectory?: string;
  model?: string;
  llmConnection?: string;
  connectionLocked?: boolean;
  thinkingLevel?: ThinkingLevel;
  sharedUrl?: string;
  sharedId?: string;
  shareMode?: ShareMode;
  sharedMessageIds?: string[];
  pendingPlanExecution?: PendingPlanExecution;
  /** Found set in a stored session, its last turn was cut off by a crash or a quit. */
  isTurnRunning?: boolean;
  /**
   * While a turn runs: the workspace's id there. Another computer or process has another id for a folder they share.
   */
  turnRunsIn?: string;
  /** Found set in a stored session, shells that ran in the background ended with their process. */
  hasRunningShells?: boolean;
  isArchived?: boolean;
  archivedAt?: number;
  branchFromMessageId?: string;
  branchFromSdkSessionId?: string;
  branchFromSessionPath?: string;
  branchFromSdkCwd?: string;
  branchFromSdkTurnId?: string;
  /** The first copied message that the backend's conversation lacks, empty for all; the next turn is told the rest. */
  branchSeedFromMessageId?: string;
  transferredSessionSummary?: string;
  transferredSessionSummaryApplied?: boolean;
  triggeredBy?: SessionTrigger;
  projectId?: string;
  folderId?: string;
  parentSessionId?: string;
  /** Column of the task board, independent of the status. */
  kanbanColumn?: string;
  taskSlug?: string;
  taskRunId?: string;
  taskNodeId?: string;
  taskNodeCount?: number;
  taskDraft?: boolean;
  /** Whose chat it is. */
  colleagueId?: string;
}

/** The header of a session file writes these fields, in this order. */
export const SESSION_PERSISTENT_FIELDS = [
  'id',
  'workspaceRootPath',
  'sdkSessionId',
  'sdkCwd',
  'createdAt',
  'lastUsedAt',
  'lastMessageAt',
  'name',
  'isFlagged',
  'sessionStatus',
  'labels',
  'hidden',
  'lastReadMessageId',
  'hasUnread',
  'enabledSourceSlugs',
  'permissionMode',
  'previousPermissionMode',
  'workingDirectory',
  'model',
  'llmConnection',
  'connectionLocked',
  'thinkingLevel',
  'sharedUrl',
  'sharedId',
  'shareMode',
  'sharedMessageIds',
  'pendingPlanExecution',
  'isTurnRunning',
  'turnRunsIn',
  'hasRunningShells',
  'isArchived',
  'archivedAt',
  'branchFromMessageId',
  'branchFromSdkSessionId',
  'branchFromSessionPath',
  'branchFromSdkCwd',
  'branchFromSdkTurnId',
  'branchSeedFromMessageId',
  'transferredSessionSummary',
  'transferredSessionSummaryApplied',
  'triggeredBy',
  'projectId',
  'folderId',
  'parentSessionId',
  'kanbanColumn',
  'taskSlug',
  'taskRunId',
  'taskNodeId',
  'taskNodeCount',
  'taskDraft',
  'colleagueId',
] as const satisfies readonly (keyof SessionFields)[];

export type SessionPersistentField = (typeof SESSION_PERSISTENT_FIELDS)[number];

/** A field of `SessionFields` that is missing above would never be saved; this line then fails to compile. */
type UnsavedField = Exclude<keyof SessionFields, SessionPersistentField>;
const _everyFieldIsSaved: [UnsavedField] extends [never] ? true : UnsavedField = true;
void _everyFieldIsSaved;

/** Of any session record the persisted fields it holds, in file order. */
export function pickSessionFields<T extends object>(session: T): Pick<T, keyof T & SessionPersistentField> {
  const source = session as Record<string, unknown>;
  const picked: Record<string, unknown> = {};
  for (const field of SESSION_PERSISTENT_FIELDS) {
    if (source[field] !== undefined) picked[field] = source[field];
  }
  return picked as Pick<T, keyof T & SessionPersistentField>;
}

/** Figures that every write computes from the messages, so that lists need not read them. */
export interface ComputedHeaderFields {
  messageCount: number;
  lastMessageRole?: 'user' | 'assistant' | 'plan' | 'tool' | 'error';
  /** Start of the first user message, cleaned. */
  preview?: string;
  tokenUsage: TokenUsage;
  /** The last assistant message that ended a turn. */
  lastFinalMessageId?: string;
  /** The agent stopped with a question or a sign-in. */
  awaitsUser?: boolean;
}

/** The first line of a session file. */
export interface SessionHeader extends SessionFields, ComputedHeaderFields {}

/** A whole session as writers take it and the full reader returns it. */
export interface StoredSession extends SessionFields {
  messages: StoredMessage[];
  tokenUsage: TokenUsage;
}

/** One entry of a session listing. */
export interface SessionMetadata extends Omit<SessionHeader, 'pendingPlanExecution' | 'sessionStatus'> {
  sessionStatus: string;
  /** Absent when the session has no plan files. */
  planCount?: number;
  /** The session file could not be read, so that the other fields say nothing. */
  isUnreadable?: boolean;
}
