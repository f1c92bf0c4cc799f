import type { LlmConnectionWithStatus } from '../../config/llm/llm-connections.ts';
import type { McpValidationResult } from '../../mcp/validation-result.ts';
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

type McpOAuthStart = { success: boolean; error?: string } & Partial<
  Record<'authUrl' | 'state' | 'codeVerifier' | 'tokenEndpoint' | 'clientId' | 'redirectUri', string>
>;
type ConnectionAction = (slug: string) => ConnectionActionResult;

export interface OnboardingContract {
  'onboarding:getAuthState': () => OnboardingState;
  'onboarding:deferSetup': () => { success: boolean };
  'onboarding:validateMcp': (mcpUrl: string, accessToken?: string) => McpValidationResult;
  'onboarding:startMcpOAuth': (mcpUrl: string, callbackPort?: number) => McpOAuthStart;
  'gitbash:check': () => GitBashStatus;
  'gitbash:browse': () => string | null;
  'gitbash:setPath': (path: string) => { success: boolean; error?: string };
  'auth:logout': () => void;
  /** This and the next answer whether the user agreed. */
  'auth:showLogoutConfirmation': () => boolean;
  'auth:showDeleteSessionConfirmation': (name: string) => boolean;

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
  'onboarding:hasClaudeOAuthState': () => boolean;
  'onboarding:clearClaudeOAuthState': () => { success: boolean };
  'chatgpt:startOAuth': (connectionSlug: string) => ChatGptOAuthStart;
  'chatgpt:completeOAuth': (answer: { flowId: string; code: string; state: string }) => ConnectionActionResult;
  'chatgpt:cancelOAuth': (flow: { state: string }) => void;
  'llmConnections:startPiOAuth': (provider: string, connectionSlug: string) => ConnectionActionResult;
  'llmConnections:startCopilotOAuth': ConnectionAction;
  'llmConnections:cancelDeviceCode': () => void;
}
