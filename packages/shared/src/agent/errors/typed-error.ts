export type ErrorCode =
  | 'invalid_api_key'
  | 'invalid_credentials'
  | 'response_too_large'
  | 'expired_oauth_token'
  | 'token_expired'
  | 'rate_limited'
  | 'service_error'
  | 'service_unavailable'
  | 'network_error'
  | 'proxy_error'
  | 'mcp_auth_required'
  | 'mcp_unreachable'
  | 'billing_error'
  | 'model_no_tool_support'
  | 'invalid_model'
  | 'data_policy_error'
  | 'invalid_request'
  | 'image_too_large'
  | 'provider_error'
  | 'queued_message_replay_failed'
  | 'connection_removed'
  | 'signed_out'
  | 'sdk_binary_missing'
  | 'sdk_cwd_missing'
  | 'unknown_error';

/** A button offered with an error. */
export interface RecoveryAction {
  key: string;
  label: string;
  /** The slash command that does the same. */
  command?: string;
  action?: 'retry' | 'settings' | 'reauth' | 'open_url';
  url?: string;
  sourceSlug?: string;
}

export interface ProviderMetadata {
  name: string;
  statusPageUrl?: string;
  dashboardUrl: string;
}

export interface TypedError {
  code: ErrorCode;
  title: string;
  message: string;
  /** Technical lines, shown on request. */
  details?: string[];
  actions: RecoveryAction[];
  canRetry: boolean;
  retryDelayMs?: number;
  originalError?: string;
  providerInfo?: ProviderMetadata;
}
