/** What a `PiAgent` and its coding-agent server tell each other, one JSON object a line. */
import type { Setback } from '@velto/core/refusal';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { LLMQueryRequest, LLMQueryResult, PiEndpoint } from '../backend/types.ts';

export type ToolInput = Record<string, unknown>;

export const SESSION_TOOL_PREFIX = 'mcp__session__';

export interface PiAuth {
  provider: string;
  credential:
    | { type: 'oauth'; access: string; refresh: string; expires: number }
    | { type: 'iam'; accessKeyId: string; secretAccessKey: string; region?: string; sessionToken?: string }
    | { type: 'api_key'; key: string };
}

export interface PiRuntimeConfig extends PiEndpoint {
  model: string;
  miniModel?: string;
  providerType?: string;
  authType?: string;
}

export interface PiInit extends PiRuntimeConfig {
  /** For connections that name no provider. */
  apiKey: string;
  piAuth: PiAuth | null;
  /** Known also where no credential is stored, as with those of the environment. */
  piAuthProvider?: string;
  cwd: string;
  thinkingLevel: ThinkingLevel;
  workspaceRootPath: string;
  workspaceId: string;
  sessionId: string;
  /** Empty when the conversation is not to be kept. */
  sessionPath: string;
  workingDirectory: string;
  plansFolderPath: string;
  ripgrepPath?: string;
  /** The shell that the user chose on Windows. */
  gitBashPath?: string;
  /** Laid over this process's environment for the model's commands; null takes a variable away. */
  commandVariables: Record<string, string | null>;
  /** The conversation to continue; absent for a new one. */
  sdkSessionId?: string;
  branchFromSdkSessionId?: string;
  branchFromSessionPath?: string;
  branchFromSdkTurnId?: string;
}

export interface ProxyToolDef {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
}

export interface ProxyToolResult {
  content: string;
  image?: { data: string; mimeType: string };
  isError: boolean;
  sourceSlug?: string;
}

export interface PiImage {
  type: 'image';
  data: string;
  mimeType: string;
}

export type ToolDecision =
  | { action: 'allow' }
  | { action: 'modify'; input: ToolInput }
  | { action: 'block'; reason: string; setback?: Setback };

export interface PiPrompt {
  id: string;
  message: string;
  systemPrompt: string;
  images?: PiImage[];
}

/** Each is answered by the result of its name with the same `id`. */
export type HostRequest =
  | { type: 'ensure_session_ready' }
  | { type: 'compact'; customInstructions?: string }
  | { type: 'set_auto_compaction'; enabled: boolean }
  | ({ type: 'update_runtime_config' } & PiRuntimeConfig)
  | { type: 'mini_completion'; prompt: string }
  | { type: 'llm_query'; request: LLMQueryRequest };

export interface CompactionSummary {
  summary: string;
  firstKeptEntryId: string;
  tokensBefore: number;
}

export interface RequestResults {
  ensure_session_ready: { sessionId?: string };
  compact: { result?: CompactionSummary };
  set_auto_compaction: { enabled?: boolean };
  update_runtime_config: { updated?: boolean };
  mini_completion: { text?: string };
  llm_query: { result?: LLMQueryResult };
}

export type RequestResult = {
  type: `${HostRequest['type']}_result`;
  id: string;
  success?: boolean;
  errorMessage?: string;
} & RequestResults[HostRequest['type']];

export type HostMessage =
  | ({ type: 'init' } & PiInit)
  | { type: 'register_tools'; tools: ProxyToolDef[] }
  | ({ type: 'prompt' } & PiPrompt)
  /** `id` is that of the running prompt. */
  | { type: 'steer'; id: string; message: string }
  | { type: 'abort' }
  | { type: 'shutdown' }
  | { type: 'ping' }
  | ({ type: 'pre_tool_use_response'; requestId: string } & ToolDecision)
  | { type: 'tool_execute_response'; requestId: string; result: ProxyToolResult }
  | { type: 'set_model'; model: string }
  | { type: 'set_thinking_level'; level: ThinkingLevel }
  | { type: 'token_update'; piAuth: PiAuth }
  | (HostRequest & { id: string });

export interface PiUsage {
  input: number;
  output: number;
  cacheRead?: number;
  cacheWrite?: number;
  cost?: { total: number };
}

export interface PiAssistantMessage {
  content: string | { type: string; text?: string }[];
  stopReason?: string;
  errorMessage?: string;
  usage?: PiUsage;
}

export type PiEvent =
  | { type: 'text_delta'; delta: string }
  /** `entryId` names the message in the stored conversation; a branch can start after it. */
  | { type: 'message_end'; message: PiAssistantMessage; entryId?: string; contextWindow?: number }
  | {
      type: 'tool_execution_start';
      toolCallId: string;
      toolName: string;
      args: ToolInput;
      toolMetadata?: { intent?: string; displayName?: string; source?: string };
    }
  | { type: 'tool_execution_end'; toolCallId: string; result?: unknown; isError: boolean }
  | { type: 'compaction_start' }
  | { type: 'compaction_end'; aborted?: boolean; errorMessage?: string }
  | { type: 'auto_retry_start'; errorMessage: string }
  /** The steering message is part of the conversation, and the model is asked with it. */
  | { type: 'steering_read' }
  /** The model was asked long ago and sends nothing. */
  | { type: 'model_silent' }
  | { type: 'agent_end'; willRetry?: boolean }
  /** The last event of every prompt, after all retries and compactions. */
  | { type: 'agent_settled' };

export interface PreToolUseRequest {
  type: 'pre_tool_use_request';
  requestId: string;
  /** The prompt that the call belongs to. */
  id?: string;
  toolName: string;
  toolCallId?: string;
  input: ToolInput;
}

export interface ToolExecuteRequest {
  type: 'tool_execute_request';
  requestId: string;
  toolName: string;
  args: ToolInput;
}

export type ServerMessage =
  | { type: 'ready'; sessionId?: string }
  /** `id` is that of the prompt, so that the last words of a stopped run can't end the next one. */
  | { type: 'event'; id?: string; event: PiEvent }
  | PreToolUseRequest
  | ToolExecuteRequest
  | { type: 'pong' }
  | { type: 'session_id_update'; sessionId?: string }
  | { type: 'error'; message?: string; code?: string }
  | RequestResult;

/** Some line readers also break at these two, which JSON leaves as they are. */
export const toLine = (message: HostMessage | ServerMessage): string =>
  `${JSON.stringify(message).replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029')}\n`;
