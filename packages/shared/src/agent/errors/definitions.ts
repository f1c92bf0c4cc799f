import type { ErrorCode, RecoveryAction, TypedError } from './typed-error.ts';

type ErrorDefinition = Pick<TypedError, 'title' | 'message' | 'actions' | 'canRetry' | 'retryDelayMs'>;

export const RETRY_ACTION: RecoveryAction = { key: 'r', label: 'Retry', action: 'retry' };

const settings = (label: string): RecoveryAction => ({ key: 's', label, command: '/settings', action: 'settings' });
const reauth = (label: string): RecoveryAction => ({ key: 's', label, action: 'reauth' });
const workspaceMenu: RecoveryAction = { key: 'w', label: 'Open workspace menu', command: '/workspace' };

const retryable = (
  title: string,
  message: string,
  retryDelayMs?: number,
  ...more: RecoveryAction[]
): ErrorDefinition => ({
  title,
  message,
  actions: [RETRY_ACTION, ...more],
  canRetry: true,
  ...(retryDelayMs === undefined ? {} : { retryDelayMs }),
});

const final = (title: string, message: string, ...actions: RecoveryAction[]): ErrorDefinition => ({
  title,
  message,
  actions,
  canRetry: false,
});

const INVALID_CREDENTIALS = final(
  'Invalid Credentials',
  'Your API key or OAuth token is missing or invalid.',
  reauth('Update credentials'),
);

export const ERROR_DEFINITIONS: Record<ErrorCode, ErrorDefinition> = {
  invalid_api_key: final(
    'Invalid API Key',
    'Your API key was rejected. It may be invalid or expired.',
    reauth('Update API key'),
  ),
  invalid_credentials: INVALID_CREDENTIALS,
  response_too_large: final(
    'Response Too Large',
    'The tool response was too large to display inline. The full output has been saved to disk.',
  ),
  expired_oauth_token: final(
    'Session Expired',
    'Your session has expired. Please try signing in again.',
    { key: 'r', label: 'Re-authenticate', action: 'reauth' },
    settings('Switch API setup'),
  ),
  token_expired: final(
    'Workspace Session Expired',
    'Your workspace authentication has expired. Please re-authenticate the workspace.',
    workspaceMenu,
  ),
  rate_limited: retryable('Rate Limited', 'Rate limit reached. Will auto-retry shortly.', 5000),
  service_error: retryable(
    'Service Error',
    'The AI service is temporarily unavailable. This usually resolves on its own.',
    2000,
  ),
  service_unavailable: retryable(
    'Service Unavailable',
    'The AI service is experiencing issues. All credentials appear valid. Try again in a moment.',
    2000,
  ),
  network_error: retryable(
    'Connection Error',
    'Could not reach the AI service. Check your internet connection or VPN settings.',
    1000,
  ),
  proxy_error: retryable(
    'Network Proxy Error',
    'A proxy, firewall, or captive portal intercepted the API request and returned an HTML page instead of the expected response.',
    2000,
    settings('Check proxy settings'),
  ),
  mcp_auth_required: final(
    'Workspace Authentication Required',
    'Your workspace connection needs to be re-authenticated.',
    workspaceMenu,
  ),
  mcp_unreachable: retryable(
    'MCP Server Unreachable',
    'Cannot connect to the Velto MCP server. Check your network connection.',
    2000,
  ),
  billing_error: final(
    'Payment Required',
    'Your account has a billing issue. Check your provider account status.',
    reauth('Update credentials'),
  ),
  model_no_tool_support: final(
    'Model Does Not Support Tools',
    'The selected model does not support tool/function calling, which is required for Velto. Please choose a model with tool support (e.g., Claude, GPT-4, Gemini).',
    settings('Change model'),
  ),
  invalid_model: final(
    'Invalid Model',
    'The selected model was not found. Please check your model configuration in settings.',
    settings('Change model'),
  ),
  data_policy_error: final(
    'Data Policy Restriction',
    'OpenRouter blocked this request due to your data policy settings. Configure your privacy settings at openrouter.ai/settings/privacy to allow this model.',
    settings('Open Settings'),
  ),
  invalid_request: retryable('Invalid Request', 'The API rejected this request.'),
  image_too_large: final(
    'Image Too Large',
    'The image exceeds API limits (max 8000px or 5MB). Please resize or use a smaller image.',
  ),
  provider_error: retryable(
    'AI Provider Error',
    'The AI provider is experiencing issues. This usually resolves on its own — retry in a moment.',
    5000,
  ),
  queued_message_replay_failed: retryable(
    'Queued message could not be sent',
    'A message you sent while the agent was running could not be re-sent automatically. Tap retry to send it now.',
  ),
  connection_removed: retryable(
    'Connection removed',
    'The connection of this chat was removed, so nothing was sent. Retry to go on with "{{name}}", or make another connection the default first.',
    undefined,
    settings('Open Settings'),
  ),
  // Known before anything is sent, so that no second try with fresh credentials follows.
  signed_out: INVALID_CREDENTIALS,
  sdk_binary_missing: retryable(
    'Claude Code binary missing from app bundle',
    'The Claude Agent SDK binary expected on disk is not present. This usually means the app bundle is incomplete (interrupted download, partial update, or a security tool removed it). Reinstalling Velto typically fixes this.',
    1000,
  ),
  sdk_cwd_missing: retryable(
    'Branch source unavailable on this machine',
    "The folder this branched session was forked from doesn't exist on this machine. This typically happens after importing a session from another workspace. Retrying will start a fresh fork from a summary of the parent conversation.",
    1000,
  ),
  unknown_error: retryable('Error', 'Something went wrong. If this persists, check the provider status page or retry.'),
};
