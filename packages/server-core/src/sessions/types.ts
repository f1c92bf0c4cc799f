import type { Message, StoredAttachment, TokenUsage } from '@velto/core/index';
import type { AgentAttachment, AuthRequest, QuestionRequest } from '@velto/shared/agent/backend/types';
import type { Workspace } from '@velto/shared/config/types';
import { normalizeThinkingLevel } from '@velto/shared/config/thinking';
import type { SendMessageOptions, SystemPromptPreset } from '@velto/shared/protocol/sessions';
import type { SessionFields } from '@velto/shared/sessions/types';
import { createBackgroundWork, type BackgroundWork } from './background/background-tasks.ts';
import type { RunUsage } from './turns/completion.ts';
import type { SessionAgent } from './agents/agent.ts';

/** A message that waits for the running turn to end. */
export interface QueuedSend {
  message: string;
  /** The stored user message; absent when none was stored yet. */
  messageId?: string;
  attachments?: AgentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  optimisticMessageId?: string;
}

/** After a source came online in mid-turn, the turn's message is sent again by itself. */
export interface AutoRetry {
  content: string;
  deadlineMs: number;
  committed: boolean;
}

/** One run of the agent, from its message to the end of its stream. */
export interface Turn {
  /** The message that started it, as it can be sent again. */
  send: QueuedSend;
  /** The message waited in the queue. */
  isReplay?: boolean;
  /** The stream of the turn before, while it still winds down. */
  previous?: Promise<void>;
  /** Control passed to the user; the agent only winds down. */
  handedOff: boolean;
  /** `onProcessingStopped` has run for it; a stream that still ends must not end the next turn. */
  ended: boolean;
  /** The agent has answered something, so it can take a message into the turn. */
  hasOutput: boolean;
  /** The agent reported a failure. */
  failed: boolean;
  /** Only one message may be steered into a turn: a second would replace the first, undelivered. */
  steered?: QueuedSend;
  run?: RunUsage;
  /** Settles when the agent's stream has ended. */
  stream?: Promise<void>;
  /** Settled by `onProcessingStopped`, also when the stream never ends. */
  over: PromiseWithResolvers<void>;
}

/** The reply that is arriving. Its place is after `previousId`, before the tool calls that it announces. */
export interface StreamingReply {
  text: string;
  previousId?: string;
  turnId?: string;
  parentToolUseId?: string;
}

interface SummaryFields {
  preview?: string;
  lastMessageRole?: string;
  tokenUsage?: TokenUsage;
  messageCount?: number;
  lastFinalMessageId?: string;
  planCount?: number;
}

interface RuntimeFields {
  workspace: Workspace;
  agent: SessionAgent | null;
  /** Valid only once `messagesLoaded`. */
  messages: Message[];
  messagesLoaded: boolean;
  isProcessing: boolean;
  lastMessageAt: number;
  isFlagged: boolean;
  /** Counts the starts of turns: a stream that ends late compares it before it ends the next turn. */
  processingGeneration: number;
  messageQueue: QueuedSend[];
  background: BackgroundWork;
  /** Set once the session is being deleted; nothing may write it again, or its folder would return. */
  isDeleted: boolean;

  streaming?: StreamingReply;
  turn?: Turn;
  systemPromptPreset?: SystemPromptPreset;
  stopRequested?: boolean;
  turnStartFinalMessageId?: string;
  authRetryAttempted?: boolean;
  autoRetryPending?: AutoRetry;
  pendingAuthRequest?: AuthRequest;
  pendingQuestionRequest?: QuestionRequest;
  isAsyncOperationOngoing?: boolean;
  branchContextStrategy?: 'sdk-fork' | 'seeded-fresh-session';
  branchSeedApplied?: boolean;
}

/** A session as the engine holds it: its persisted header fields, the figures of its list entry, and its live state. */
export interface ManagedSession
  extends Partial<Omit<SessionFields, 'id' | 'isFlagged' | 'lastMessageAt'>>, SummaryFields, RuntimeFields {
  id: string;
}

/** Any stored form of a session: a header, an entry of a listing or a whole session. */
type Source = { id: string } & Partial<Omit<SessionFields, 'id'>> & SummaryFields;

function definedFields<T extends object>(record: T): Partial<T> {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Partial<T>;
}

export function createManagedSession(
  source: Source,
  workspace: Workspace,
  overrides: Partial<ManagedSession> = {},
): ManagedSession {
  const fields = definedFields(source);
  const thinkingLevel = normalizeThinkingLevel(fields.thinkingLevel);
  if (thinkingLevel) fields.thinkingLevel = thinkingLevel;
  else delete fields.thinkingLevel;

  const session: ManagedSession = {
    ...fields,
    id: source.id,
    workspace,
    agent: null,
    messages: [],
    messagesLoaded: false,
    isProcessing: false,
    lastMessageAt: source.lastMessageAt ?? source.lastUsedAt ?? Date.now(),
    isFlagged: source.isFlagged ?? false,
    processingGeneration: 0,
    messageQueue: [],
    background: createBackgroundWork(),
    isDeleted: false,
    ...overrides,
  };
  if (session.branchFromMessageId) {
    session.branchContextStrategy ??= session.branchFromSdkSessionId ? 'sdk-fork' : 'seeded-fresh-session';
  }
  if (session.branchContextStrategy === 'seeded-fresh-session') {
    session.branchSeedApplied ??= Boolean(session.sdkSessionId);
  }
  return session;
}
