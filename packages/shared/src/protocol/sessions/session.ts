import type { AgentWords } from '../../permissions/reach.ts';
import type { ContentBadge, Message } from '@velto/core/index';
import type { Said } from '@velto/core/said';
import type { ComputedHeaderFields, FieldWith, SessionFields, SessionTrigger } from '../../sessions/types.ts';

export interface CurrentStatus {
  message: string;
  said?: Said;
  statusType?: string;
}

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
  /** Shown by the processing indicator in place of its own words. */
  currentStatus?: CurrentStatus;
  sessionFolderPath?: string;
  /** Whether the session's backend can start a second conversation from one of its messages. */
  supportsBranching?: boolean;
  /** A share, a new title or another long operation runs on the session. */
  isAsyncOperationOngoing?: boolean;
}

/** "todo", "in-progress", "done", or a column of a project's own. */
export type KanbanColumn = string;
export type SystemPromptPreset = 'default' | 'mini' | 'air-block';

export interface CreateSessionOptions extends Partial<Pick<SessionFields, FieldWith<'given'>>> {
  /** An empty list means no sources; absence means the workspace's default set. */
  enabledSourceSlugs?: string[];
  /** A path, "user_default" for the workspace's default folder, or "none" for the session's own. */
  workingDirectory?: string;
  systemPromptPreset?: SystemPromptPreset;
  colleagueId?: string;
  /** The automation that it comes from, also by way of another session. */
  triggeredBy?: SessionTrigger;
  agentWords?: AgentWords;
  /** Gives the session the label of its parent's task. */
  applyTaskLabel?: boolean;
  /** Nobody is about to write to it, so no agent program is started ahead. */
  skipWarmUp?: boolean;
  /** It is deleted when it is left without a word. */
  goesUnused?: boolean;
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
  /** The id to store it under, from who may send it again after a crash. It is taken once. */
  messageId?: string;
  /** What the agent is told ahead of the message; it is neither stored nor shown. */
  context?: string;
  /**
   * The message with the latest plan or question that the sender had seen; empty for none. No later one is answered.
   */
  seenRequestId?: string;
  /** A briefing that is no message of the user. */
  hidden?: boolean;
  /** Set by the server, for what comes from a window. */
  isFromUser?: boolean;
}

/** Answers a sent message as soon as it is stored; the turn itself arrives as session events. */
export interface SendMessageResult {
  accepted: true;
  messageId: string;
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

export interface RefreshTitleResult {
  success: boolean;
  title?: string;
  error?: string;
}

export interface SuccessResult {
  success: boolean;
  error?: string;
  said?: Said;
}

export interface SlashCommandLists {
  slashCommands: string[];
  skills: string[];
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
