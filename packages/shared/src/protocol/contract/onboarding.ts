/*
 * Types the requests for first setup, Git Bash and the stored model connections, including their
 * sign-ins. A connection is named by its slug, while "llmConnections:testSetup" takes the
 * parameters themselves and so needs no stored connection. The Claude sign-in starts without a
 * slug and gets one with the code in "onboarding:exchangeClaudeCode"; the ChatGPT one takes it at
 * the start, and its completion is a row of `NotByPagesContract`.
 */
import type { LlmConnectionWithStatus } from '../../config/llm/llm-connections.ts';
import type { GitBashStatus, OnboardingState } from '../host.ts';
import type {
  ChatGptOAuthStart,
  ClaudeCodeExchangeResult,
  ClaudeOAuthStartResult,
  ConnectionActionResult,
  LlmConnectionChange,
  LlmConnectionSetup,
  PiProviderModels,
  StoredConnectionTest,
  TestLlmConnectionParams,
  TestLlmConnectionResult,
} from '../llm-connections.ts';

/**
 * For requests that need nothing but the slug. "llmConnections:setWorkspaceDefault" is written
 * out, since it also takes a workspace and allows null for the slug.
 */
type ConnectionAction = (slug: string) => ConnectionActionResult;

/**
 * The prefix of a channel does not tell which contract holds it: `NotByPagesContract` has
 * "onboarding:" rows too. `RpcContract` extends both, and a key that two of its parents declare
 * with different types does not compile.
 */
export interface OnboardingContract {
  'onboarding:getAuthState': () => OnboardingState;
  'onboarding:deferSetup': () => { success: boolean };
  'gitbash:check': () => GitBashStatus;
  'gitbash:browse': () => string | null;
  'gitbash:setPath': (path: string) => { success: boolean; error?: string };
  'auth:logout': () => void;

  'llmConnections:list': () => LlmConnectionWithStatus[];
  'llmConnections:getUsedSlugs': () => string[];
  'llmConnections:save': (change: LlmConnectionChange) => ConnectionActionResult;
  'llmConnections:delete': ConnectionAction;
  'llmConnections:setDefault': ConnectionAction;
  'llmConnections:setWorkspaceDefault': (workspaceId: string, slug: string | null) => ConnectionActionResult;
  'llmConnections:setup': (setup: LlmConnectionSetup) => ConnectionActionResult;
  'llmConnections:test': (slug: string) => StoredConnectionTest;
  'llmConnections:testSetup': (params: TestLlmConnectionParams) => TestLlmConnectionResult;
  'llmConnections:getApiKey': (slug: string) => string | null;
  'llmConnections:getPiProviderBaseUrl': (provider: string) => string | null | undefined;
  'llmConnections:getPiProviderModels': (provider: string) => PiProviderModels;
  'llmConnections:isCursorInstalled': () => { installed: boolean };

  'onboarding:startClaudeOAuth': () => ClaudeOAuthStartResult;
  'onboarding:exchangeClaudeCode': (code: string, connectionSlug: string) => ClaudeCodeExchangeResult;
  'onboarding:clearClaudeOAuthState': () => { success: boolean };
  'chatgpt:startOAuth': (connectionSlug: string) => ChatGptOAuthStart;
  'llmConnections:startPiOAuth': (provider: string, connectionSlug: string) => ConnectionActionResult;
  'llmConnections:startCopilotOAuth': ConnectionAction;
  'llmConnections:cancelDeviceCode': () => void;
}
