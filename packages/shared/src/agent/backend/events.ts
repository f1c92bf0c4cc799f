import type { Setback } from '@velto/core/refusal';
import type { EngineWords } from '../../i18n/say.ts';
import type { Said } from '@velto/core/said';
import type { TypedError } from '../errors.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';

export interface ContextUsage {
  /** The whole input of the latest top-level model message, cache reads and writes included. */
  inputTokens: number;
  contextWindow?: number;
}

export interface TurnUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  costUsd?: number;
  contextWindow?: number;
  /** Sums over every model that the run used. */
  runInputTokens?: number;
  runOutputTokens?: number;
  runCacheReadTokens?: number;
  runCacheCreationTokens?: number;
}

/** What an event says about its place: the model message it belongs to, and the sub-agent call it runs in. */
interface Placed {
  turnId?: string;
  parentToolUseId?: string;
}

export interface TextDeltaEvent extends Placed {
  type: 'text_delta';
  text: string;
}

export interface TextCompleteEvent extends Placed {
  type: 'text_complete';
  text: string;
  /** The model stopped for its tools, so more follows in this turn. */
  isIntermediate?: boolean;
  /** The backend's own id of the message; a branch can start after it. */
  sdkMessageUuid?: string;
}

/** A second event for the same call updates its input or metadata. */
export interface ToolStartEvent extends Placed {
  type: 'tool_start';
  toolName: string;
  toolUseId: string;
  input: Record<string, unknown>;
  intent?: string;
  displayName?: string;
}

export interface ToolResultEvent extends Placed {
  type: 'tool_result';
  toolUseId: string;
  toolName?: string;
  result: string;
  isError: boolean;
  setback?: Setback;
  input?: Record<string, unknown>;
}

export interface TaskBackgroundedEvent {
  type: 'task_backgrounded';
  toolUseId: string;
  taskId: string;
  turnId?: string;
  intent?: string;
  kind?: 'workflow';
  workflowId?: string;
}

export interface ShellBackgroundedEvent {
  type: 'shell_backgrounded';
  toolUseId: string;
  shellId: string;
  turnId?: string;
  intent?: string;
  command?: string;
}

export interface ShellKilledEvent {
  type: 'shell_killed';
  shellId: string;
  turnId?: string;
}

type BackgroundTaskOutcome = 'completed' | 'failed' | 'stopped';

export interface TaskCompletedEvent {
  type: 'task_completed';
  taskId: string;
  status: BackgroundTaskOutcome;
  outputFile?: string;
  summary?: string;
  turnId?: string;
}

interface Worded {
  message: EngineWords;
  said?: Said;
}

export interface InfoEvent extends Worded {
  type: 'info';
  level?: 'info' | 'warning' | 'error' | 'success';
  /** What has become of the agent's memory, or of a command. */
  statusType?: 'compaction_complete' | 'memory_cleared' | 'command_refused';
}

/**
 * The stream of one turn. "complete" closes the model's output, not the stream: a late "text_complete" or
 * "steer_undelivered" can follow it, and a stopped turn has none.
 */
export type AgentEvent =
  | TextDeltaEvent
  | TextCompleteEvent
  | ToolStartEvent
  | ToolResultEvent
  | TaskBackgroundedEvent
  | ShellBackgroundedEvent
  | ShellKilledEvent
  | { type: 'task_progress'; toolUseId: string; elapsedSeconds: number; turnId?: string }
  | TaskCompletedEvent
  | { type: 'usage_update'; usage: ContextUsage }
  | InfoEvent
  /** A status with `isRetry` holds only until the model answers, and leaves no record. */
  | ({ type: 'status'; isRetry?: boolean; statusType?: 'compacting' } & Worded)
  | ({ type: 'error' } & Worded)
  | { type: 'typed_error'; error: TypedError }
  | { type: 'source_activated'; sourceSlug: string; originalMessage: string }
  | { type: 'steer_undelivered'; message: string }
  | { type: 'complete'; usage?: TurnUsage };

export type AgentEventOf<Type extends AgentEvent['type']> = Extract<AgentEvent, { type: Type }>;

/** What a backend learns beside the streams of its turns. */
export type BackgroundEvent =
  | { type: 'background_query_ended'; reason: string }
  | TaskCompletedEvent
  | AgentEventOf<'info'>
  /** Known only after the call has ended: what a refused document holds. */
  | ToolResultEvent
  /** The agent went on by itself, as when a background task has ended; `followUnpromptedTurn` has the events. */
  | { type: 'unprompted_turn' }
  /** What a sub-agent says or does between two turns. */
  | { type: 'subagent_step'; step: AgentEvent }
  /** Told after its end: what had been paid for by then. */
  | { type: 'stopped_turn_usage'; usage: TurnUsage }
  /** The model has been given the message that `redirect` took. */
  | { type: 'steering_taken' }
  /** By a command of the backend's own. */
  | { type: 'model_changed'; model: string }
  | { type: 'thinking_changed'; level: ThinkingLevel }
  | { type: 'subagent_started'; agentId: string; agentType?: string }
  | { type: 'subagent_stopped'; agentId: string }
  | { type: 'workflow_agent_completed'; workflowId: string; agentId: string; agentType?: string };
