import { type EngineText, say } from '../../i18n/say.ts';
import type { ActionDraft, ErrorCode, ErrorDraft } from './typed-error.ts';

type ErrorDefinition = Pick<
  ErrorDraft,
  'title' | 'message' | 'actions' | 'canRetry' | 'retryDelayMs' | 'isUnexplained'
>;

export const RETRY_ACTION: ActionDraft = { key: 'r', label: say('engine.action.retry'), action: 'retry' };

const settings = (label: EngineText): ActionDraft => ({ key: 's', label, command: '/settings', action: 'settings' });
const reauth = (label: EngineText): ActionDraft => ({ key: 's', label, action: 'reauth' });
const workspaceMenu: ActionDraft = { key: 'w', label: say('engine.action.workspaceMenu'), command: '/workspace' };

const retryable = (
  title: EngineText,
  message: EngineText,
  retryDelayMs?: number,
  ...more: ActionDraft[]
): ErrorDefinition => ({
  title,
  message,
  actions: [RETRY_ACTION, ...more],
  canRetry: true,
  ...(retryDelayMs === undefined ? {} : { retryDelayMs }),
});

const final = (title: EngineText, message: EngineText, ...actions: ActionDraft[]): ErrorDefinition => ({
  title,
  message,
  actions,
  canRetry: false,
});

const INVALID_CREDENTIALS = final(
  say('engine.invalidCredentials.title'),
  say('engine.invalidCredentials.message'),
  reauth(say('engine.action.updateCredentials')),
);

export const ERROR_DEFINITIONS: Record<ErrorCode, ErrorDefinition> = {
  invalid_api_key: final(
    say('engine.invalidApiKey.title'),
    say('engine.invalidApiKey.message'),
    reauth(say('engine.action.updateKey')),
  ),
  invalid_credentials: INVALID_CREDENTIALS,
  response_too_large: final(say('engine.responseTooLarge.title'), say('engine.responseTooLarge.message')),
  expired_oauth_token: final(
    say('engine.sessionExpired.title'),
    say('engine.sessionExpired.message'),
    { key: 'r', label: say('engine.action.reauthenticate'), action: 'reauth' },
    settings(say('engine.action.switchSetup')),
  ),
  token_expired: final(say('engine.workspaceExpired.title'), say('engine.workspaceExpired.message'), workspaceMenu),
  rate_limited: retryable(say('engine.rateLimited.title'), say('engine.rateLimited.message'), 5000),
  service_error: retryable(say('engine.serviceError.title'), say('engine.serviceError.message'), 2000),
  service_unavailable: retryable(
    say('engine.serviceUnavailable.title'),
    say('engine.serviceUnavailable.message'),
    2000,
  ),
  network_error: retryable(say('engine.networkError.title'), say('engine.networkError.message'), 1000),
  proxy_error: retryable(
    say('engine.proxyError.title'),
    say('engine.proxyError.message'),
    2000,
    settings(say('engine.action.proxySettings')),
  ),
  mcp_auth_required: final(say('engine.mcpAuthRequired.title'), say('engine.mcpAuthRequired.message'), workspaceMenu),
  mcp_unreachable: retryable(say('engine.mcpUnreachable.title'), say('engine.mcpUnreachable.message'), 2000),
  billing_error: final(
    say('engine.billing.title'),
    say('engine.billing.message'),
    reauth(say('engine.action.updateCredentials')),
  ),
  model_no_tool_support: final(
    say('engine.noToolSupport.title'),
    say('engine.noToolSupport.message'),
    settings(say('engine.action.changeModel')),
  ),
  invalid_model: final(
    say('engine.invalidModel.title'),
    say('engine.invalidModel.message'),
    settings(say('engine.action.changeModel')),
  ),
  data_policy_error: final(
    say('engine.dataPolicy.title'),
    say('engine.dataPolicy.message'),
    settings(say('engine.action.openSettings')),
  ),
  invalid_request: {
    ...retryable(say('engine.invalidRequest.title'), say('engine.invalidRequest.message')),
    isUnexplained: true,
  },
  image_too_large: final(say('engine.imageTooLarge.title'), say('engine.imageTooLarge.message')),
  provider_error: retryable(say('engine.provider.title'), say('engine.provider.message'), 5000),
  queued_message_replay_failed: retryable(say('engine.replayFailed.title'), say('engine.replayFailed.message')),
  connection_removed: retryable(
    say('engine.connectionRemoved.title'),
    // `ConnectionRemovedError` knows it.
    say('engine.connectionRemoved.message', { name: '' }),
    undefined,
    settings(say('engine.action.openSettings')),
  ),
  // Known before anything is sent, so that no second try with fresh credentials follows.
  signed_out: INVALID_CREDENTIALS,
  sdk_binary_missing: retryable(say('engine.binaryMissing.title'), say('engine.binaryMissing.message'), 1000),
  sdk_cwd_missing: retryable(say('engine.branchSourceMissing.title'), say('engine.branchSourceMissing.message'), 1000),
  unknown_error: retryable(say('engine.unknown.title'), say('engine.unknown.message')),
};
