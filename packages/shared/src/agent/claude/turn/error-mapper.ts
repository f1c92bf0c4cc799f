import {
  ERROR_DEFINITIONS,
  getProviderMetadata,
  isUsedUp,
  RETRY_ACTION,
  type RecoveryAction,
  type TypedError,
} from '../../errors.ts';
import { COMPACT, CONTEXT_FULL, DECLINED } from '../../errors/refusals.ts';
import { describeUnreachable } from '../../../config/llm/error-texts.ts';
import type { StoredApiError } from '../../../interceptor-common.ts';

/** An API error as the SDK told it. */
export interface ActualApiError {
  errorType: string;
  message: string;
  requestId?: string;
}

export interface SdkErrorContext {
  capturedApiError?: StoredApiError;
  actualError?: ActualApiError;
  userTurnHadAttachments?: boolean;
  providerType?: string;
  piAuthProvider?: string;
}

export type FailureKind = 'provider' | 'network' | 'unknown';
type ErrorRecord = Omit<TypedError, 'providerInfo' | 'originalError'>;

const PROVIDER_HINTS = [
  'internal server error',
  'overloaded',
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'api_error',
  'overloaded_error',
  'upstream',
];
const NETWORK_HINTS = [
  'fetch failed',
  'network',
  'econnrefused',
  'enotfound',
  'timed out',
  'timeout',
  'dns',
  'connection reset',
  'econnreset',
  'connection refused',
  // A sign-in page of a hotel's network, say, or a wrong address.
  'malformed response',
];
const ONE_M_CONTEXT_HINTS = ['context-1m', 'context_1m'];
const ONE_M_TIER_PHRASES = ['context', '1m', 'extended', '200k', '1000k'];
const CONTEXT_OVERFLOW_HINTS = [
  'context window',
  'context_window',
  'exceeds the context',
  'prompt is too long',
  'prompt exceeds',
  'too many tokens',
  'maximum context',
  'context length',
  'input is too long',
];
const DECLINED_HINTS = ['safeguards flagged', 'legal/aup'];
const ATTACHMENT_REJECTION_HINTS = ['image', 'attachment', 'media', 'unsupported format', 'could not process'];

const SETTINGS: RecoveryAction = { key: 's', label: 'Settings', action: 'settings' };

const matches = (text: string | undefined, hints: string[]) => {
  const lower = (text ?? '').toLowerCase();
  return hints.some((hint) => lower.includes(hint));
};

const evidenceText = ({ capturedApiError, actualError }: SdkErrorContext) =>
  `${capturedApiError?.message ?? ''} ${actualError?.message ?? ''}`;

export function buildApiDetails({ capturedApiError, actualError }: SdkErrorContext): string[] {
  const details: string[] = [];
  if (capturedApiError) {
    const { status, statusText, message } = capturedApiError;
    details.push(`Status: ${[status, statusText].filter(Boolean).join(' ')}`);
    if (message && message !== statusText) details.push(`API message: ${message}`);
  }
  if (actualError?.message) details.push(`Error: ${actualError.message}`);
  if (actualError?.errorType) details.push(`Type: ${actualError.errorType}`);
  if (actualError?.requestId) details.push(`Request ID: ${actualError.requestId}`);
  return details;
}

export function classifyFailure(kind: string, context: SdkErrorContext): FailureKind {
  const text = evidenceText(context);
  const isProvider =
    (context.capturedApiError?.status ?? 0) >= 500 ||
    matches(context.actualError?.errorType, ['api_error', 'overloaded', 'server_error']) ||
    matches(text, PROVIDER_HINTS);
  const isNetwork = matches(text, NETWORK_HINTS);
  if (isProvider) return 'provider';
  if (isNetwork) return 'network';
  return kind === 'server_error' ? 'provider' : 'unknown';
}

export function isOneMContextError(context: SdkErrorContext): boolean {
  const text = evidenceText(context);
  return matches(text, ONE_M_CONTEXT_HINTS) || (matches(text, ['tier']) && matches(text, ONE_M_TIER_PHRASES));
}

const retryable = (
  code: TypedError['code'],
  title: string,
  message: string,
  details: string[],
  retryDelayMs: number,
): ErrorRecord => ({ code, title, message, details, actions: [RETRY_ACTION], canRetry: true, retryDelayMs });

const providerRecord = (details: string[]) =>
  retryable(
    'provider_error',
    'AI Provider Issue',
    'The AI provider may be experiencing temporary issues. Please retry in a moment.',
    [...details, 'Your credentials and local setup may still be correct.'],
    5000,
  );

const networkRecord = (details: string[], context: SdkErrorContext) =>
  retryable(
    'network_error',
    'Connection Error',
    describeUnreachable(evidenceText(context)) ??
      'Unable to connect to the API server. Check your internet connection.',
    [...details, 'Verify your network connection is active', 'Firewall or VPN may be blocking the connection'],
    2000,
  );

const unknownRecord = (details: string[]) =>
  retryable(
    'unknown_error',
    'Unknown Error',
    'An unexpected error occurred.',
    [...details, 'This may be a temporary issue', 'Check your network connection'],
    2000,
  );

function invalidRequest(details: string[], context: SdkErrorContext): ErrorRecord {
  if (isOneMContextError(context)) {
    return {
      code: 'invalid_request',
      title: '1M Context Not Available',
      message:
        'The request exceeded the standard 200K context window, and 1M context is not available on your API tier.',
      details: [
        ...details,
        'Disable "1M context" in Settings → AI',
        'Or start a new conversation, or run /compact to reduce context',
      ],
      actions: [SETTINGS, COMPACT],
      canRetry: false,
    };
  }
  if (matches(evidenceText(context), CONTEXT_OVERFLOW_HINTS))
    return { ...CONTEXT_FULL, details: [...details, ...CONTEXT_FULL.details] };
  if (matches(evidenceText(context), DECLINED_HINTS)) return { ...DECLINED, details };
  const hints = invalidRequestHints(details, context);
  return retryable(
    'invalid_request',
    'Invalid Request',
    'The API rejected this request.',
    [...details, ...hints],
    1000,
  );
}

function invalidRequestHints(details: string[], context: SdkErrorContext): string[] {
  const isAboutAttachments =
    context.userTurnHadAttachments === true || matches(evidenceText(context), ATTACHMENT_REJECTION_HINTS);
  const hints = isAboutAttachments
    ? ['Try removing any attachments and resending', 'Check if images are in a supported format (PNG, JPEG, GIF, WebP)']
    : ['If this keeps repeating, the conversation may have grown too large — try /compact or start a new session'];
  const noInfo = "No detailed error info available — check the app's main process log for the raw response";
  return details.length > 0 ? hints : [...hints, noInfo];
}

type Mapping = (details: string[], context: SdkErrorContext, failure: FailureKind) => ErrorRecord;

const byFailure: Record<FailureKind, Mapping> = {
  provider: providerRecord,
  network: networkRecord,
  unknown: unknownRecord,
};

/** What the vendor tells people, such as when a plan's limit resets; the API's own answers are for programmers. */
const vendorWords = ({ actualError }: SdkErrorContext): string | undefined =>
  actualError?.message && !actualError.message.startsWith('API Error') ? actualError.message : undefined;

const rateLimited: Mapping = (_details, context) => {
  const rejection = context.actualError?.message.split(' · ')[1];
  const limit = vendorWords(context) ?? (rejection && isUsedUp(rejection) ? rejection : undefined);
  return retryable(
    'rate_limited',
    'Rate Limit Exceeded',
    limit ?? 'Too many requests. Please wait a moment before trying again.',
    [...(limit ? [] : ['Rate limits reset after a short period']), 'Consider upgrading your plan for higher limits'],
    5000,
  );
};

/** Only the user can settle it, with the vendor. */
const accountRefused: Mapping = (details, context) => ({
  code: 'billing_error',
  title: 'Authentication Failed',
  message: vendorWords(context) ?? ERROR_DEFINITIONS.billing_error.message,
  details,
  actions: [{ key: 's', label: 'Update credentials', action: 'reauth' }],
  canRetry: false,
});

const MAPPINGS: Record<string, Mapping> = {
  authentication_failed: () => ({
    ...retryable(
      'invalid_api_key',
      'Authentication Failed',
      'Unable to authenticate. Your API key may be invalid or expired.',
      ['Check your API key in settings', 'Ensure your API key has not been revoked'],
      1000,
    ),
    actions: [{ key: 's', label: 'Update credentials', action: 'reauth' }, RETRY_ACTION],
  }),
  billing_error: (_details, context) => ({
    code: 'billing_error',
    title: 'Billing Error',
    message: vendorWords(context) ?? 'Your account has a billing issue.',
    details: ['Check your account billing status'],
    actions: [{ key: 's', label: 'Update credentials', action: 'reauth' }],
    canRetry: false,
  }),
  oauth_org_not_allowed: accountRefused,
  account_on_hold: accountRefused,
  verification_required: accountRefused,
  rate_limit: rateLimited,
  invalid_request: invalidRequest,
  server_error: (details, context, failure) =>
    failure === 'network' ? networkRecord(details, context) : providerRecord(details),
  max_output_tokens: () =>
    retryable(
      'invalid_request',
      'Output Too Large',
      'The response exceeded the maximum output token limit.',
      ['Try breaking the task into smaller parts', 'Reduce the scope of the request'],
      1000,
    ),
  overloaded: providerRecord,
  model_not_found: (details) => ({ code: 'invalid_model', ...ERROR_DEFINITIONS.invalid_model, details }),
  unknown: (details, context, failure) => byFailure[failure](details, context, failure),
};

const KINDS_BY_STATUS: Record<string, string> = { 400: 'invalid_request', 402: 'billing_error' };

/** The SDK calls a refused request "unknown" unless it knows the reason. */
function kindOf(kind: string, { actualError }: SdkErrorContext): string {
  const status = /^API Error: (\d+)\b/.exec(actualError?.message ?? '')?.[1] ?? '';
  return (kind === 'unknown' && KINDS_BY_STATUS[status]) || kind;
}

/** Sharpens the coarse error kind of the SDK with what is known of the API's answer. Never fails. */
export function mapClaudeSdkAssistantError(sdkKind: string, context: SdkErrorContext): TypedError {
  const kind = kindOf(sdkKind, context);
  const details = buildApiDetails(context);
  const mapping = Object.hasOwn(MAPPINGS, kind) ? (MAPPINGS[kind] as Mapping) : unknownRecord;
  const providerInfo = getProviderMetadata(context.providerType ?? 'anthropic', context.piAuthProvider);
  return {
    ...mapping(details, context, classifyFailure(kind, context)),
    ...(context.actualError?.message ? { originalError: context.actualError.message } : {}),
    ...(providerInfo ? { providerInfo } : {}),
  };
}
