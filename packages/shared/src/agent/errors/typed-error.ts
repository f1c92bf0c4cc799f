import type { EngineWords, Untold } from '../../i18n/say.ts';
import type { Said } from '@velto/core/said';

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
interface RecoveryAction {
  key: string;
  label: EngineWords;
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
  title: EngineWords;
  message: EngineWords;
  /** Technical lines, shown on request. */
  details?: EngineWords[];
  actions: RecoveryAction[];
  canRetry: boolean;
  /** Only the words of the model's server tell what went wrong. */
  isUnexplained?: boolean;
  retryDelayMs?: number;
  originalError?: string;
  providerInfo?: ProviderMetadata;
  said?: Said;
}

/** An error that is still being put together. */
export type ErrorDraft = Untold<Omit<TypedError, 'said'>>;
export type ActionDraft = ErrorDraft['actions'][number];
