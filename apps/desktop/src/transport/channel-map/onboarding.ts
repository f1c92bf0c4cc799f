import type { LlmConnection, LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { GitBashStatus, OnboardingState } from '@velto/shared/protocol/host';
import type {
  ChatGptOAuthStart,
  ClaudeCodeExchangeResult,
  ClaudeOAuthStartResult,
  ConnectionActionResult,
  LlmConnectionSetup,
  PiProviderModels,
  TestLlmConnectionParams,
  TestLlmConnectionResult,
} from '@velto/shared/protocol/llm-connections';
import { invoke, listener, type ChannelMap } from './entry.ts';

type ConnectionAction = (slug: string) => ConnectionActionResult;

export const onboarding = {
  getAuthState: invoke<() => OnboardingState>(C.onboarding.GET_AUTH_STATE),
  deferSetup: invoke<() => { success: boolean }>(C.onboarding.DEFER_SETUP),
  checkGitBash: invoke<() => GitBashStatus>(C.gitbash.CHECK),
  browseGitBash: invoke<() => string | null>(C.gitbash.BROWSE),
  setGitBashPath: invoke<(path: string) => { success: boolean; error?: string }>(C.gitbash.SET_PATH),
  logout: invoke<() => void>(C.auth.LOGOUT),

  listLlmConnectionsWithStatus: invoke<() => LlmConnectionWithStatus[]>(C.llmConnections.LIST),
  saveLlmConnection: invoke<(connection: LlmConnection) => ConnectionActionResult>(C.llmConnections.SAVE),
  deleteLlmConnection: invoke<ConnectionAction>(C.llmConnections.DELETE),
  setDefaultLlmConnection: invoke<ConnectionAction>(C.llmConnections.SET_DEFAULT),
  setWorkspaceDefaultLlmConnection: invoke<(workspaceId: string, slug: string | null) => ConnectionActionResult>(
    C.llmConnections.SET_WORKSPACE_DEFAULT,
  ),
  setupLlmConnection: invoke<(setup: LlmConnectionSetup) => ConnectionActionResult>(C.llmConnections.SETUP),
  testLlmConnection: invoke<ConnectionAction>(C.llmConnections.TEST),
  testLlmConnectionSetup: invoke<(params: TestLlmConnectionParams) => TestLlmConnectionResult>(
    C.llmConnections.TEST_SETUP,
  ),
  getLlmConnectionApiKey: invoke<(slug: string) => string | null>(C.llmConnections.GET_API_KEY),
  getPiProviderBaseUrl: invoke<(provider: string) => string | null | undefined>(
    C.llmConnections.GET_PI_PROVIDER_BASE_URL,
  ),
  getPiProviderModels: invoke<(provider: string) => PiProviderModels>(C.llmConnections.GET_PI_PROVIDER_MODELS),
  isCursorInstalled: invoke<() => { installed: boolean }>(C.llmConnections.IS_CURSOR_INSTALLED),

  /** The window opens the page that this answers; the bridge's method of the same name does both. */
  startClaudeOAuth: invoke<() => ClaudeOAuthStartResult>(C.onboarding.START_CLAUDE_OAUTH),
  exchangeClaudeCode: invoke<(code: string, connectionSlug: string) => ClaudeCodeExchangeResult>(
    C.onboarding.EXCHANGE_CLAUDE_CODE,
  ),
  clearClaudeOAuthState: invoke<() => { success: boolean }>(C.onboarding.CLEAR_CLAUDE_OAUTH_STATE),
  /** Only the first step; the bridge's method of the same name runs the whole sign-in. */
  startChatGptOAuth: invoke<(connectionSlug: string) => ChatGptOAuthStart>(C.chatgpt.START_OAUTH),
  startPiOAuth: invoke<(provider: string, connectionSlug: string) => ConnectionActionResult>(
    C.llmConnections.START_PI_OAUTH,
  ),
  startCopilotOAuth: invoke<ConnectionAction>(C.llmConnections.START_COPILOT_OAUTH),
  onPiOAuthDeviceCode: listener(C.llmConnections.PI_OAUTH_DEVICE_CODE),
  onCopilotDeviceCode: listener(C.llmConnections.COPILOT_DEVICE_CODE),
  onLlmConnectionsChanged: listener(C.llmConnections.CHANGED),
} satisfies ChannelMap;
