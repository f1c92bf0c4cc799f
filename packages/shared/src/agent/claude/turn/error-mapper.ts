/*
 * Turns the SDK's coarse error kind, with whatever is known of the API's answer, into a typed
 * error with title, message, details and actions. The kind may first be sharpened by the status in
 * the message; then the raw facts are collected as details, the failure is put down to provider or
 * network, and the entry for the kind in MAPPINGS builds the record. Much rests on searching the
 * texts for hints, so the order of the checks decides when several fit. No state is kept between
 * calls.
 */
import { type EngineText, quote, say, tell } from '../../../i18n/say.ts';
import {
  ERROR_DEFINITIONS,
  getProviderMetadata,
  isUsedUp,
  RETRY_ACTION,
  type ActionDraft,
  type ErrorDraft,
  type TypedError,
} from '../../errors.ts';
import { isProxyLogin } from '../../errors/proxy-page.ts';
import { COMPACT, CONTEXT_FULL, DECLINED } from '../../errors/refusals.ts';
import { describeUnreachable } from '../../../config/llm/error-texts.ts';
import type { StoredApiError } from '../../../interceptor-common.ts';

/** An API error as the SDK told it. */
export interface ActualApiError {
  errorType: string;
  message: string;
  requestId?: string;
}

/**
 * Every field may be absent. With an empty context the kind alone picks the record.
 */
export interface SdkErrorContext {
  capturedApiError?: StoredApiError;
  actualError?: ActualApiError;
  userTurnHadAttachments?: boolean;
  /** How the connection signs in. */
  authType?: string;
  providerType?: string;
  piAuthProvider?: string;
}

type FailureKind = 'provider' | 'network' | 'unknown';
type ErrorRecord = Omit<ErrorDraft, 'providerInfo' | 'originalError'>;
type Details = EngineText[];

/**
 * All hints have to be in lower case, since matches() lowers only the text that it searches.
 */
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
/**
 * These words are too common to count by themselves, so they are looked for only in a text that
 * also has "tier".
 */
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

const SETTINGS: ActionDraft = { key: 's', label: say('engine.action.settings'), action: 'settings' };

const matches = (text: string | undefined, hints: string[]) => {
  const lower = (text ?? '').toLowerCase();
  return hints.some((hint) => lower.includes(hint));
};

/**
 * Both messages are searched as one text, so a hint counts whichever source it came from.
 */
const evidenceText = ({ capturedApiError, actualError }: SdkErrorContext) =>
  `${capturedApiError?.message ?? ''} ${actualError?.message ?? ''}`;

/** For the provider's support, which needs them as they are. */
const line = (name: string, value: string) => quote([name, value].join(': '));

/**
 * The result is empty when nothing is known, and invalidRequestHints relies on that.
 */
export function buildApiDetails({ capturedApiError, actualError }: SdkErrorContext): Details {
  const details: Details = [];
  if (capturedApiError) {
    const { status, statusText, message } = capturedApiError;
    details.push(line('Status', [status, statusText].filter(Boolean).join(' ')));
    // Some answers repeat the status text as their message; it is then listed only once.
    if (message && message !== statusText) details.push(line('API message', message));
  }
  if (actualError?.message) details.push(line('Error', actualError.message));
  if (actualError?.errorType) details.push(line('Type', actualError.errorType));
  if (actualError?.requestId) details.push(line('Request ID', actualError.requestId));
  return details;
}

/**
 * Provider signs win over network signs: a 502 with "fetch failed" is 'provider', as the server
 * did answer. Without any sign, "server_error" still counts as 'provider', and other kinds as
 * 'unknown'.
 */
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

/**
 * For example "your tier allows 200k only" fits through "tier" and "200k", while "200k" alone
 * doesn't.
 */
export function isOneMContextError(context: SdkErrorContext): boolean {
  const text = evidenceText(context);
  return matches(text, ONE_M_CONTEXT_HINTS) || (matches(text, ['tier']) && matches(text, ONE_M_TIER_PHRASES));
}

const retryable = (
  code: TypedError['code'],
  title: EngineText,
  message: EngineText,
  details: Details,
  retryDelayMs: number,
): ErrorRecord => ({ code, title, message, details, actions: [RETRY_ACTION], canRetry: true, retryDelayMs });

const providerRecord = (details: Details) =>
  retryable(
    'provider_error',
    say('engine.provider.issueTitle'),
    say('engine.provider.issue'),
    [...details, say('engine.provider.setupFine')],
    5000,
  );

/**
 * The general message is used only when describeUnreachable() has nothing more precise to say
 * about the text.
 */
const networkRecord = (details: Details, context: SdkErrorContext) =>
  retryable(
    'network_error',
    say('engine.networkError.title'),
    describeUnreachable(evidenceText(context)) ?? say('engine.networkError.unreachable'),
    [...details, say('engine.networkError.verifyConnection'), say('engine.networkError.firewall')],
    2000,
  );

const unknownRecord = (details: Details) => ({
  ...retryable(
    'unknown_error',
    say('engine.unknown.errorTitle'),
    say('engine.unknown.unexpected'),
    [...details, say('engine.unknown.temporary'), say('engine.unknown.checkNetwork')],
    2000,
  ),
  isUnexplained: true,
});

/**
 * The narrow causes come first, each with its own advice. The long context precedes the overflow
 * because a text can fit both: "context-1m: prompt is too long" must lead to the settings. What
 * fits none is offered for a retry and marked as unexplained.
 */
function invalidRequest(details: Details, context: SdkErrorContext): ErrorRecord {
  if (isOneMContextError(context)) {
    return {
      code: 'invalid_request',
      title: say('engine.context.extendedTitle'),
      message: say('engine.context.extended'),
      details: [...details, say('engine.context.disableExtended'), say('engine.context.newOrCompact')],
      actions: [SETTINGS, COMPACT],
      canRetry: false,
    };
  }
  if (matches(evidenceText(context), CONTEXT_OVERFLOW_HINTS))
    return { ...CONTEXT_FULL, details: [...details, ...CONTEXT_FULL.details] };
  if (matches(evidenceText(context), DECLINED_HINTS)) return { ...DECLINED, details };
  const hints = invalidRequestHints(details, context);
  const { title, message } = ERROR_DEFINITIONS.invalid_request;
  return { ...retryable('invalid_request', title, message, [...details, ...hints], 1000), isUnexplained: true };
}

/**
 * An attachment in the user's turn is enough for the advice on attachments, even if the API's text
 * says nothing of one.
 */
function invalidRequestHints(details: Details, context: SdkErrorContext): Details {
  const isAboutAttachments =
    context.userTurnHadAttachments === true || matches(evidenceText(context), ATTACHMENT_REJECTION_HINTS);
  const hints = isAboutAttachments
    ? [say('engine.invalidRequest.removeAttachments'), say('engine.invalidRequest.imageFormats')]
    : [say('engine.invalidRequest.tooLong')];
  const noInfo = say('engine.invalidRequest.noDetails');
  // The last hint says that no details are known, so it would be wrong beside any that are listed.
  return details.length > 0 ? hints : [...hints, noInfo];
}

type Mapping = (details: Details, context: SdkErrorContext, failure: FailureKind) => ErrorRecord;

/**
 * Used for the kind "unknown", where only the signs in the texts can tell what failed.
 */
const byFailure: Record<FailureKind, Mapping> = {
  provider: providerRecord,
  network: networkRecord,
  unknown: unknownRecord,
};

/** What the vendor tells people, such as when a plan's limit resets; the API's own answers are for programmers. */
const vendorWords = ({ actualError }: SdkErrorContext): EngineText | undefined =>
  actualError?.message && !actualError.message.startsWith('API Error') ? quote(actualError.message) : undefined;

/**
 * A limit's own words are preferred. From "API Error: Request rejected (429) · Usage limit
 * reached" the part after the " · " is quoted, provided isUsedUp() accepts it; with "Slow down"
 * the general message stays. The general line about resetting is left out when such words are
 * shown. The API details are not listed here.
 */
const rateLimited: Mapping = (_details, context) => {
  const rejection = context.actualError?.message.split(' · ')[1];
  const limit = vendorWords(context) ?? (rejection && isUsedUp(rejection) ? quote(rejection) : undefined);
  return retryable(
    'rate_limited',
    say('engine.rateLimit.title'),
    limit ?? say('engine.rateLimit.message'),
    [...(limit ? [] : [say('engine.rateLimit.resets')]), say('engine.rateLimit.upgrade')],
    5000,
  );
};

/** Only the user can settle it, with the vendor. */
const accountRefused: Mapping = (details, context) => ({
  code: 'billing_error',
  title: say('engine.auth.title'),
  message: vendorWords(context) ?? ERROR_DEFINITIONS.billing_error.message,
  details,
  actions: [{ key: 's', label: say('engine.action.updateCredentials'), action: 'reauth' }],
  canRetry: false,
});

/**
 * This is a constant, not a function of the details, so what the API said doesn't appear in its
 * list.
 */
const keyRefused: ErrorRecord = {
  ...retryable(
    'invalid_api_key',
    say('engine.auth.title'),
    say('engine.auth.unable'),
    [say('engine.auth.checkKey'), say('engine.auth.notRevoked')],
    1000,
  ),
  actions: [{ key: 's', label: say('engine.action.updateCredentials'), action: 'reauth' }, RETRY_ACTION],
};

/** There is no key that could be wrong. */
const signInExpired = (details: Details): ErrorRecord => ({
  code: 'expired_oauth_token',
  ...ERROR_DEFINITIONS.expired_oauth_token,
  details,
});

/** Only the server knows which country, or what unpaid bill, it refuses. A mere 401 tells no more than we do. */
const hasReason = ({ actualError }: SdkErrorContext): boolean =>
  /^API Error: 40[23]\b/.test(actualError?.message ?? '');

/**
 * The keys are the SDK's error kinds, after kindOf(). A kind without an entry is treated by
 * unknownRecord.
 */
const MAPPINGS: Record<string, Mapping> = {
  // Only 'oauth' leads to the expired sign-in; a missing authType is treated like a key.
  authentication_failed: (details, context) => ({
    ...(context.authType === 'oauth' ? signInExpired(details) : keyRefused),
    isUnexplained: hasReason(context),
  }),
  billing_error: (_details, context) => ({
    isUnexplained: hasReason(context),
    code: 'billing_error',
    title: say('engine.billing.errorTitle'),
    message: vendorWords(context) ?? say('engine.billing.issue'),
    details: [say('engine.billing.checkStatus')],
    actions: [{ key: 's', label: say('engine.action.updateCredentials'), action: 'reauth' }],
    canRetry: false,
  }),
  oauth_org_not_allowed: accountRefused,
  account_on_hold: accountRefused,
  verification_required: accountRefused,
  rate_limit: rateLimited,
  invalid_request: invalidRequest,
  // For this kind classifyFailure() doesn't return 'unknown', so what isn't the network is the
  // provider.
  server_error: (details, context, failure) =>
    failure === 'network' ? networkRecord(details, context) : providerRecord(details),
  // It shares the code of an invalid request but has its own title, and its advice is to ask for
  // less.
  max_output_tokens: () =>
    retryable(
      'invalid_request',
      say('engine.output.title'),
      say('engine.output.message'),
      [say('engine.output.smallerParts'), say('engine.output.reduceScope')],
      1000,
    ),
  overloaded: providerRecord,
  model_not_found: (details) => ({ code: 'invalid_model', ...ERROR_DEFINITIONS.invalid_model, details }),
  // The proxy's demand for a password is checked before the failure kind, which would give it the
  // words of a network, provider or unknown error.
  unknown: (details, context, failure) =>
    isProxyLogin(evidenceText(context).toLowerCase())
      ? { code: 'proxy_error', ...ERROR_DEFINITIONS.proxy_error, message: say('engine.proxyError.password'), details }
      : byFailure[failure](details, context, failure),
};

/**
 * Only these two statuses replace "unknown". A 407, for instance, keeps that kind and so reaches
 * the proxy check there.
 */
const KINDS_BY_STATUS: Record<string, string> = { 400: 'invalid_request', 402: 'billing_error' };

/** The SDK calls a refused request "unknown" unless it knows the reason. */
function kindOf(kind: string, { actualError }: SdkErrorContext): string {
  // For "API Error: 402 no credit" this gives "402" and so 'billing_error'. Without a number it is
  // empty, finds no entry and leaves the kind as it was.
  const status = /^API Error: (\d+)\b/.exec(actualError?.message ?? '')?.[1] ?? '';
  return (kind === 'unknown' && KINDS_BY_STATUS[status]) || kind;
}

/** Sharpens the coarse error kind of the SDK with what is known of the API's answer. Never fails. */
export function mapClaudeSdkAssistantError(sdkKind: string, context: SdkErrorContext): TypedError {
  const kind = kindOf(sdkKind, context);
  const details = buildApiDetails(context);
  // The kind is a string from outside. Without the check for an own key, one like "constructor"
  // would find an inherited member instead of a mapping.
  const mapping = Object.hasOwn(MAPPINGS, kind) ? (MAPPINGS[kind] as Mapping) : unknownRecord;
  const providerInfo = getProviderMetadata(context.providerType ?? 'anthropic', context.piAuthProvider);
  // The two optional fields are spread in only when there is a value, so the error carries no key
  // that is undefined. They come last, after the mapping's own fields.
  return tell({
    ...mapping(details, context, classifyFailure(kind, context)),
    ...(context.actualError?.message ? { originalError: context.actualError.message } : {}),
    ...(providerInfo ? { providerInfo } : {}),
  });
}
