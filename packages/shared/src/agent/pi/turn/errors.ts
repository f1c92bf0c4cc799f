import { type EngineText, quote, say, tell } from '../../../i18n/say.ts';
import type { AgentEvent } from '../../backend/types.ts';
import { describeUnreachable, messageInJson } from '../../../config/llm/error-texts.ts';
import {
  extractProviderMessage,
  isUsedUp,
  parseError,
  RETRY_ACTION,
  type ErrorDraft,
  type TypedError,
} from '../../errors.ts';
import { ERROR_DEFINITIONS } from '../../errors/definitions.ts';
import { isProxyLogin } from '../../errors/proxy-page.ts';
import { CONTEXT_FULL, DECLINED } from '../../errors/refusals.ts';

const retryable = (
  code: TypedError['code'],
  title: EngineText,
  message: EngineText,
  retryDelayMs: number,
): ErrorDraft => ({
  code,
  title,
  message,
  actions: [RETRY_ACTION],
  canRetry: true,
  retryDelayMs,
});

const INVALID_KEY: ErrorDraft = {
  code: 'invalid_api_key',
  title: say('engine.invalidApiKey.title'),
  message: say('engine.invalidApiKey.rejected'),
  actions: [{ key: 's', label: say('engine.action.updateKey'), action: 'reauth' }],
  canRetry: false,
};

/** There is no key, and its user only has to sign in again. */
const SIGNED_OUT: ErrorDraft = { code: 'expired_oauth_token', ...ERROR_DEFINITIONS.expired_oauth_token };

/** Many providers tell it like any other refused request. */
const UNPAID: ErrorDraft = { code: 'billing_error', ...ERROR_DEFINITIONS.billing_error };

/** Whole words and numbers: "generate" is no rate limit, and "140100 tokens" no refused key. */
const ROWS: [RegExp, ErrorDraft][] = [
  [
    /content.?filter|content management policy|usage policy|\bflagged\b(?<!\baccount[\w ]*)|prompt blocked|refused to complete|stopped with: (?:safety|sensitive|prohibited)/i,
    DECLINED,
  ],
  [/api key|unauthorized|\b401\b|authentication|provider is not configured/i, INVALID_KEY],
  [/credit balance|insufficient (?:balance|credit|funds)|out of credits/i, UNPAID],
  [
    /(?<![a-z])rate|\b429\b|^throttling/i,
    retryable('rate_limited', say('engine.rateLimited.title'), say('engine.rateLimit.message'), 5000),
  ],
  [
    // Not every "context": a local server that was started with too little for a first message says what to do itself.
    /context (?:window|overflow)|(?:max|maximum|model's) context length|context_length|prompt (?:is )?too long|too many tokens|input is too long|reduce the length|maximum prompt length|input token count|^[^\d{]*413\b/i,
    CONTEXT_FULL,
  ],
  [
    /^[^\d{]*5\d\d\b|\b50[023]\b|service|overloaded|^provider (?:returned|finish_reason|stopped)/i,
    retryable('service_error', say('engine.serviceError.title'), say('engine.serviceError.tryAgain'), 2000),
  ],
  [
    /network|econnrefused|econnreset|etimedout|fetch failed|connection error|socket hang up|^terminated|^[\w ]*(?:timed out|ended (?:without|before))/i,
    retryable('network_error', say('engine.networkError.title'), say('engine.networkError.noServer'), 1000),
  ],
];

/** A page says much that is not about the request, such as which service protects it. */
const beforePage = (text: string): string => text.split(/<(?:!doctype|html)/i, 1)[0]!;

/** Another try mends none of these, unlike a request that only came at a bad time. */
export const isRefusedRequest = (text: string): boolean => /^[^\d{]*4(?!08|09|25|29)\d\d\b/.test(text);

export function parsePiError(text: string, authType?: string): TypedError {
  const [, found] = ROWS.find(([pattern]) => pattern.test(beforePage(text))) ?? [];
  const row = found === INVALID_KEY && authType === 'oauth' ? SIGNED_OUT : found;
  // "Proxy Authentication Required" says nothing of the provider's key.
  if (!row || isProxyLogin(beforePage(text).toLowerCase())) return parseError(new Error(text));
  const told = row === UNPAID ? extractProviderMessage(text) : undefined;
  const message = (row.code === 'network_error' && describeUnreachable(text)) || (told ? quote(told) : row.message);
  return tell({ ...row, message, canRetry: row.canRetry || authType === 'oauth', originalError: text });
}

/** What the provider said, in place of the JSON that it came in. */
function inWords(text: string): string {
  const said = messageInJson(text);
  return said ? text.slice(0, text.indexOf('{')) + said : text;
}

/** A local server calls a lack of memory a failure of its own, yet no other try helps. */
const LACKS_MEMORY = /requires more system memory/i;
const TOO_MANY_TOOLS = /'tools'\W+(?:array too long|maximum)|more than \d+ tools/i;

const failed = (message: EngineText): AgentEvent => ({ type: 'error', ...tell({ message }) });

export function toErrorEvent(text: string, authType?: string): AgentEvent {
  const error = parsePiError(text, authType);
  if (TOO_MANY_TOOLS.test(text)) return failed(say('engine.notice.tooManyTools', { reason: inWords(text) }));
  if (error.code === 'unknown_error' || LACKS_MEMORY.test(text)) return failed(quote(inWords(text)));
  const limit = error.code === 'rate_limited' && isUsedUp(text) && extractProviderMessage(text);
  return { type: 'typed_error', error: limit ? { ...error, ...tell({ message: quote(limit) }) } : error };
}

/** A new token may help. */
export const isRefusedToken = (text: string): boolean =>
  /api key|\b4[02]1\b|unauthorized|misdirected|authentication/i.test(text) ||
  (/token/i.test(text) && /expired/i.test(text));
