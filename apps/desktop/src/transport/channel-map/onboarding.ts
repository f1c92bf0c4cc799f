/*
 * Tabulates the requests for first setup, for Git Bash, for language model connections and for
 * signing in to their providers. A sign-in is spread over several entries, as with
 * `startClaudeOAuth` and `exchangeClaudeCode`, so one entry is a step and not the whole course.
 * The device codes of Pi and Copilot come through listeners, not through an entry that asks for
 * them.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * Pi and Copilot have a start request and a code listener each, but share the one
 * `cancelDeviceCodeSignIn`. Testing also has two entries: `testLlmConnection` and
 * `testLlmConnectionSetup` lead to different channels, `TEST` and `TEST_SETUP`.
 */
export const onboarding = {
  getAuthState: invoke(C.onboarding.GET_AUTH_STATE),
  deferSetup: invoke(C.onboarding.DEFER_SETUP),
  checkGitBash: invoke(C.gitbash.CHECK),
  browseGitBash: invoke(C.gitbash.BROWSE),
  setGitBashPath: invoke(C.gitbash.SET_PATH),
  logout: invoke(C.auth.LOGOUT),

  listLlmConnectionsWithStatus: invoke(C.llmConnections.LIST),
  getUsedLlmConnectionSlugs: invoke(C.llmConnections.GET_USED_SLUGS),
  saveLlmConnection: invoke(C.llmConnections.SAVE),
  deleteLlmConnection: invoke(C.llmConnections.DELETE),
  setDefaultLlmConnection: invoke(C.llmConnections.SET_DEFAULT),
  setWorkspaceDefaultLlmConnection: invoke(C.llmConnections.SET_WORKSPACE_DEFAULT),
  setupLlmConnection: invoke(C.llmConnections.SETUP),
  testLlmConnection: invoke(C.llmConnections.TEST),
  testLlmConnectionSetup: invoke(C.llmConnections.TEST_SETUP),
  getLlmConnectionApiKey: invoke(C.llmConnections.GET_API_KEY),
  getPiProviderBaseUrl: invoke(C.llmConnections.GET_PI_PROVIDER_BASE_URL),
  getPiProviderModels: invoke(C.llmConnections.GET_PI_PROVIDER_MODELS),
  isCursorInstalled: invoke(C.llmConnections.IS_CURSOR_INSTALLED),

  /** The window opens the page that this answers; the bridge's method of the same name does both. */
  startClaudeOAuth: invoke(C.onboarding.START_CLAUDE_OAUTH),
  exchangeClaudeCode: invoke(C.onboarding.EXCHANGE_CLAUDE_CODE),
  clearClaudeOAuthState: invoke(C.onboarding.CLEAR_CLAUDE_OAUTH_STATE),
  /** Only the first step; the bridge's method of the same name runs the whole sign-in. */
  startChatGptOAuth: invoke(C.chatgpt.START_OAUTH),
  startPiOAuth: invoke(C.llmConnections.START_PI_OAUTH),
  startCopilotOAuth: invoke(C.llmConnections.START_COPILOT_OAUTH),
  cancelDeviceCodeSignIn: invoke(C.llmConnections.CANCEL_DEVICE_CODE),
  onPiOAuthDeviceCode: listener(C.llmConnections.PI_OAUTH_DEVICE_CODE),
  onCopilotDeviceCode: listener(C.llmConnections.COPILOT_DEVICE_CODE),
  onLlmConnectionsChanged: listener(C.llmConnections.CHANGED),
} satisfies ChannelMap;
