import type { Message, MessagePurpose, StoredAttachment, TokenUsage } from '@velto/core/index';
import type { AgentAttachment, AuthRequest, QuestionRequest } from '@velto/shared/agent/backend/types';
import type { TakenWords } from '@velto/shared/automations/events';
import type { SessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import type { Workspace } from '@velto/shared/config/types';
import type {
  BackgroundTaskEndStatus,
  CompletionTokenUsage,
  CurrentStatus,
  SendMessageOptions,
  SessionCompleteEvent,
  SystemPromptPreset,
} from '@velto/shared/protocol/sessions';
import type { McpClientPool } from '@velto/shared/mcp/pool';
import type { SessionFields } from '@velto/shared/sessions/types';
import type { SessionAgent } from './agent.ts';

/** A message that waits for the running turn to end. */
export interface QueuedSend {
  message: string;
  /** The stored user message; absent when none was stored yet. */
  messageId?: string;
  attachments?: AgentAttachment[];
  storedAttachments?: StoredAttachment[];
  options?: SendMessageOptions;
  /** Other than a message that the user wrote. */
  purpose?: MessagePurpose;
  optimisticMessageId?: string;
}

export interface SendRequest extends QueuedSend {
  /** Called once, when the message is on disk and before the agent is built. */
  onAck?: (messageId: string) => void;
}

/** After a source came online in mid-turn, the turn's message is sent again by itself. */
interface AutoRetry {
  content: string;
  deadlineMs: number;
  committed: boolean;
}

export type RunUsage = Omit<CompletionTokenUsage, keyof TokenUsage>;

export type TurnEnd = Omit<SessionCompleteEvent, 'sessionId' | 'workspaceId' | 'tokenUsage'> & { run: RunUsage };

/** One run of the agent, from its message to the end of its stream. */
export interface Turn {
  /** The message that started it, as it can be sent again. */
  send: QueuedSend;
  startedAt: number;
  /** The message waited in the queue. */
  isReplay?: boolean;
  /** The agent began it by itself; there is no message to send again. */
  isUnprompted?: boolean;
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
  /** Handed to the agent and not read by its model yet. Only one at a time: a second would replace the first. */
  steered?: QueuedSend;
  /** The default connection, where the session named none of its own when the agent was asked. */
  defaultConnection?: string;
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

export interface BackgroundTask {
  taskId: string;
  toolUseId: string;
  intent?: string;
  status: 'running' | BackgroundTaskEndStatus;
  startTime: number;
  elapsedSeconds?: number;
  lastProgressAt?: number;
  completedAt?: number;
}

interface TaskOutput {
  outputFile: string;
  summary?: string;
  status: string;
  completedAt: number;
}

/** The background work of one session; it lives in memory only. */
interface BackgroundWork {
  tasks: Map<string, BackgroundTask>;
  outputs: Map<string, TaskOutput>;
  /** Shell id to the command that runs in it. */
  shellCommands: Map<string, string>;
}

export interface SummaryFields {
  preview?: string;
  lastMessageRole?: string;
  tokenUsage?: TokenUsage;
  messageCount?: number;
  lastFinalMessageId?: string;
  awaitsUser?: boolean;
  planCount?: number;
  isUnreadable?: boolean;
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
  /** Counts the starts of turns: what an agent asks is open only in the one that it asked in. */
  processingGeneration: number;
  messageQueue: QueuedSend[];
  background: BackgroundWork;
  /** Set once the session is being deleted; nothing may write it again, or its folder would return. */
  isDeleted: boolean;

  streaming?: StreamingReply;
  currentStatus?: CurrentStatus;
  turn?: Turn;
  systemPromptPreset?: SystemPromptPreset;
  /** Of whoever runs the session. They are handed to the tools at each turn, since an agent's end clears them. */
  toolCallbacks?: SessionScopedToolCallbacks;
  stopRequested?: boolean;
  turnStartFinalMessageId?: string;
  /** Of the turns since the session began to work, while a message waits. */
  endSoFar?: TurnEnd;
  /** When a turn last ran again by itself after a refused sign-in. */
  authRetriedAt?: number;
  autoRetryPending?: AutoRetry;
  pendingAuthRequest?: AuthRequest;
  /** The user has been told that it would take the place of the session's own, which was removed. */
  offeredConnection?: string;
  /** The default one that its model was chosen for, while it has none of its own. */
  usualConnection?: string;
  /** What the automation, task or agent that made it asked for, until the user has been told. */
  missingConnection?: string;
  /** The words that keep it in a mode less free than its automation's, until the user has been told. */
  heldBackBy?: TakenWords;
  /** Its working folder, from when the user was told that it has gone until it is back. */
  missingFolder?: string;
  /** The servers of its sources; lives as long as the agent. */
  sourcePool?: McpClientPool;
  /** The sources whose tools the running turn began with. */
  sourcesOfTurn?: string[];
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
