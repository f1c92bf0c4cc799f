import type { StoredMessage, TokenUsage } from '@velto/core/index';
import type { SessionFields } from './fields.ts';

export * from '@velto/core/index';
export * from './fields.ts';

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
