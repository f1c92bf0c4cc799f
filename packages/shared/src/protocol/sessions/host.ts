import type { Message, TokenUsage } from '@velto/core/index';
import type { Said } from '@velto/core/said';
import type { CreateSessionOptions, KanbanColumn, Session } from './session.ts';

export type SessionStopReason = 'complete' | 'interrupted' | 'error' | 'timeout';

/** Usage as runs count it: totals over the session, and the share of the turns that have just ended. */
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
  /** Why the work failed, where that is known. */
  failure?: string;
  said?: Said;
  finalMessageId?: string;
  /** The answer to the work, and not what a command such as "/model" said after it. Without a new one, an earlier. */
  finalText?: string;
  /** Whether `finalText` was said since the session began to work. */
  isNewReply?: boolean;
  tokenUsage?: CompletionTokenUsage;
}

export type NeedsUser = 'awaiting-auth' | 'awaiting-answer' | null;

/** The session operations that runs of tasks, flows and canvas blocks use. */
export interface SessionHost {
  createSession(
    workspaceId: string,
    options?: CreateSessionOptions,
    behaviour?: { emitCreatedEvent?: boolean },
  ): Promise<Session>;
  /**
   * Sends the words of a run, which are not the user's. Settles when the turn has ended; a late failure must not settle a
   * step twice.
   */
  askForRun(sessionId: string, message: string): Promise<void>;
  cancelProcessing(sessionId: string, silent?: boolean): Promise<void>;
  deleteSession(sessionId: string): Promise<void>;
  /** Its work is done: its agent's process may go, and takes no place among those that are kept. */
  restSession(sessionId: string): void;
  /** Whoever has asked a session something names it: its agent then waits for its helpers before it answers. */
  onSessionComplete(listener: (event: SessionCompleteEvent) => void, askedSessionId?: string): () => void;
  /** A completion while one of these holds is a pause: the work goes on in a later turn. */
  isAwaitingAuth(sessionId: string): boolean;
  isAwaitingAnswer(sessionId: string): boolean;
  isAwaitingSourceActivation(sessionId: string): boolean;
  /** Also while an accepted plan waits for its conversation to be compacted. */
  isAwaitingPlan(sessionId: string): boolean;
  getLastPlan(sessionId: string): Message | undefined;
  acceptPlan(sessionId: string): Promise<void>;
  /**
   * Of a session that stopped for a question, or for a plan that was accepted since. Without an answer it isn't done.
   */
  getWorkAfterPause(sessionId: string): { answer?: string } | undefined;
  /** Another session is told of the messages that wait. Answered here, they would set two agents to one work. */
  passOnWaiting(sessionId: string): void;
  /** Its work has ended, or is done elsewhere: questions and sign-ins would wait for ever. */
  cancelOpenRequests(sessionId: string): Promise<void>;
  onSessionNeedsUser(listener: (session: { id: string }, status: NeedsUser) => void): () => void;
  /** The tool calls that wait for the user's yes or no. */
  getOpenPermissionRequests(sessionId: string): { requestId: string; type?: string }[];
  respondToPermission(sessionId: string, requestId: string, allowed: boolean, alwaysAllow: boolean): boolean;
  getSession(sessionId: string): Promise<Session | null>;
  getSessionWorkspace(sessionId: string): { id: string } | undefined;
  getSessionFinalText(sessionId: string): string | undefined;
  getSessionLastError(sessionId: string): string | undefined;
  getSessionWorkingDirectory(sessionId: string): string | undefined;
  getSessionProjectId(sessionId: string): string | undefined;
  getSessionModel(sessionId: string): string | undefined;
  setKanbanColumn(sessionId: string, column: KanbanColumn | null): Promise<void>;
  setSessionStatus(sessionId: string, status: string): Promise<void>;
  setTaskNodeCount(sessionId: string, count: number): Promise<void>;
}
