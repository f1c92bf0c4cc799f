import type { EngineText } from '../../i18n/say.ts';
import type { DebugModeContext } from '../../prompts/debug-mode.ts';
import type { Workspace } from '../../config/types.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { PermissionRequest } from '../../permissions/permission-request.ts';
import type { AuthRequest, QuestionRequest } from '../user-requests.ts';
import type { CustomEndpointConfig } from '../../config/llm/llm-connections.ts';
import type { ProxyToolDef } from '../../mcp/types.ts';
import type { AgentSource } from '../managers/source-record.ts';
import type { BackgroundEvent } from './events.ts';

export type * from './events.ts';
export type { AbortReason } from './abort-reason.ts';
export type { PermissionRequest, BrowserActionInfo } from '../../permissions/permission-request.ts';
export type { AuthRequest, QuestionRequest } from '../user-requests.ts';
export type { AgentSource } from '../managers/source-record.ts';

export type BackendProvider = 'anthropic' | 'pi' | 'cursor';

/** One message of a stored conversation, as recovery and summaries use it. */
export interface RecoveryMessage {
  type: 'user' | 'assistant';
  content: string;
}

/** What backends read of an attachment; stored and fresh attachments both fit. */
export interface AgentAttachment {
  name: string;
  /** "image" and "pdf" are sent with their content. */
  type: string;
  mimeType?: string;
  base64?: string;
  storedPath?: string;
  path?: string;
  /** A Markdown version of a document. */
  markdownPath?: string;
}

export interface ChatOptions {
  /** Goes to the model ahead of the message, as it stands. */
  context?: string;
  /** A hidden message may ask for nothing yet, and then an empty answer is right. */
  isHidden?: boolean;
  /** Nobody else wrote the message, such as another agent. */
  isFromUser?: boolean;
  /** The backend's own second attempt after a recovery. */
  isRetry?: boolean;
  /** Skills to follow besides those that the text mentions. */
  skillSlugs?: string[];
  /** The same words stand in the conversation with their files, and no answer followed. */
  isHeld?: boolean;
}

/** The session as agents see it. */
export interface AgentSession {
  id: string;
  workspaceRootPath?: string;
  name?: string;
  workingDirectory?: string;
  /** Where the backend's own session runs. */
  sdkCwd?: string;
  sdkSessionId?: string;
  model?: string;
  llmConnection?: string;
  permissionMode?: PermissionMode;
  previousPermissionMode?: PermissionMode;
  projectId?: string;
  createdAt?: number;
  lastUsedAt?: number;
  branchFromMessageId?: string;
  branchFromSessionPath?: string;
  branchFromSdkSessionId?: string;
  branchFromSdkCwd?: string;
  branchFromSdkTurnId?: string;
}

/** Built by the provider's driver; each backend reads its own part. */
export interface BackendRuntime {
  paths?: Record<string, string | undefined>;
  [field: string]: unknown;
}

export interface PiEndpoint {
  baseUrl?: string;
  customEndpoint?: CustomEndpointConfig;
  customModels?: (string | { id: string; contextWindow?: number; supportsImages?: boolean })[];
}

export interface PiBackendRuntime extends BackendRuntime, PiEndpoint {
  paths?: { piServer?: string; interceptor?: string; node?: string; ripgrep?: string };
  piAuthProvider?: string;
  /** The connection signs in through the environment, which the agent's `authType` does not tell. */
  usesShellAccount?: boolean;
  awsRegion?: string;
}

/** The session's clients of its sources. */
export interface SourcePool {
  sync(mcpServers: Record<string, unknown>, apiServers: Record<string, unknown>): Promise<unknown>;
  disconnectAll(): Promise<void>;
  getConnectedSlugs(): string[];
  getConnectingSlugs?(): string[];
  getProxyToolDefs(): ProxyToolDef[];
  isProxyTool(name: string): boolean;
  /** By its server's own mark. */
  mayToolWrite?(name: string): boolean;
  getTools(slug: string): { name: string; description?: string; inputSchema?: unknown }[];
  /** Takes the tool's name as the model sees it, "mcp__<slug>__<tool>". Never rejects. */
  callTool(proxyName: string, args: Record<string, unknown>): Promise<{ content: string; isError: boolean }>;
}

interface AutomationDenial {
  reason: string;
  matcherId?: string;
  automationName?: string;
}

/** One group of hook functions, in the form that the Claude SDK takes. */
export interface SdkHookGroup {
  matcher?: string;
  hooks: ((...args: never[]) => Promise<Record<string, unknown>>)[];
}

/** What agents use of the workspace's automations. */
export interface AgentAutomations {
  executeAgentEvent(
    event: string,
    input: Record<string, unknown>,
    signal: AbortSignal | undefined,
    context: { sessionId?: string; sessionName?: string; isFromUser?: boolean },
  ): Promise<unknown>;
  evaluateToolDeny(event: string, input: Record<string, unknown>): AutomationDenial | undefined | null;
  buildSdkHooks(context: { sessionId?: string; sessionName?: string }): Partial<Record<string, SdkHookGroup[]>>;
}

export interface BackendConfig {
  provider?: BackendProvider;
  providerType?: string;
  authType?: string;
  /** Credentials are looked up by it. */
  connectionSlug?: string;
  model?: string;
  runtime?: BackendRuntime;
  workspace: Workspace;
  session?: AgentSession;
  thinkingLevel?: ThinkingLevel;
  /** The fast model for titles, summaries and single questions. */
  miniModel?: string;
  mcpToken?: string;
  mcpPool?: SourcePool;
  automationSystem?: AgentAutomations;
  /** Further environment of the backend's processes. */
  envOverrides?: Record<string, string>;
  isHeadless?: boolean;
  skipConfigWatcher?: boolean;
  debugMode?: DebugModeContext;
  systemPromptPreset?: string;
  /** A task, a flow or a canvas takes the answer of a turn as the result, and hears no later one. */
  isAnswerHandedOn?: () => boolean;
  onSdkSessionIdUpdate?: (id: string) => void;
  onSdkSessionIdCleared?: () => void;
  onBranchForkInvalidated?: () => void;
  getRecoveryMessages?: () => RecoveryMessage[];
  getBranchFallbackMessages?: () => RecoveryMessage[];
  getBranchSeedMessages?: () => RecoveryMessage[];
  markBranchSeedApplied?: () => void;
  /** The seed is what was said in the same conversation, but on another computer. */
  hasMissedPart?: () => boolean;
  getTransferredSessionSummary?: () => string | null | undefined;
  markTransferredSessionSummaryApplied?: () => void;
  /** Resolves to the path of a smaller copy, or null. */
  onImageResize?: (filePath: string, maxSizeBytes: number) => Promise<string | null>;
  /**
   * The path of a copy that says to a model what the file itself can't, such as a document's text. `readsItself` names
   * what the agent's own tool makes sense of: endings and encodings.
   */
  onFileRead?: (filePath: string, readsItself: readonly string[]) => Promise<string | undefined>;
}

export interface PostInitResult {
  authInjected: boolean;
  authWarning?: string;
  authWarningLevel?: 'error';
}

export interface LLMQueryRequest {
  prompt: string;
  systemPrompt?: string;
  model?: string;
  maxTokens?: number;
  temperature?: number;
  outputSchema?: Record<string, unknown>;
}

export interface LLMQueryResult {
  text: string;
  /** Why the answer is only a part. */
  warning?: string;
  model?: string;
  inputTokens?: number;
  outputTokens?: number;
}

export interface SpawnSessionRequest {
  prompt: string;
  name?: string;
  llmConnection?: string;
  model?: string;
  enabledSourceSlugs?: string[];
  permissionMode?: PermissionMode;
  thinkingLevel?: ThinkingLevel;
  labels?: string[];
  workingDirectory?: string;
  projectId?: string;
  attachments?: { path: string; name?: string }[];
}

export interface SpawnSessionResult {
  sessionId: string;
  name: string;
  status: 'started';
  connection?: string;
  model?: string;
}

export interface SpawnSessionHelp {
  connections: {
    slug: string;
    name: string;
    isDefault: boolean;
    providerType: string;
    models: string[];
    defaultModel?: string;
  }[];
  sources: { slug: string; name: string; type: string; enabled: boolean }[];
  defaults: { defaultConnection: string | null; permissionMode: PermissionMode };
}

export interface PendingSourceActivationRestart {
  sourceSlug: string;
  userMessage: string;
}

export interface UsageUpdate {
  inputTokens: number;
  contextWindow?: number;
  cacheHitRate: number;
}

/** Set by the session engine after construction; each may stay unset. */
export interface AgentHostCallbacks {
  onPermissionRequest?: (request: PermissionRequest) => void;
  onPermissionModeChange?: (mode: PermissionMode) => void;
  onPlanSubmitted?: (planPath: string) => void | Promise<void>;
  onAuthRequest?: (request: AuthRequest) => void | Promise<void>;
  onQuestionAsked?: (request: QuestionRequest) => void | Promise<void>;
  onSpawnSession?: (request: SpawnSessionRequest) => Promise<SpawnSessionResult>;
  onSourceActivationRequest?: (sourceSlug: string) => Promise<boolean>;
  onDebug?: (message: string) => void;
  onUsageUpdate?: (update: UsageUpdate) => void;
  onBackgroundEvent?: (event: BackgroundEvent) => void;
  onSourceChange?: (slug: string, source: AgentSource | null) => void;
  onSourcesListChange?: (sources: AgentSource[]) => void;
  onConfigValidationError?: (file: string, errors: string[]) => void;
  /** The connection's sign-in has expired; the text says what to do. */
  onBackendAuthRequired?: (message: EngineText) => void;
}
