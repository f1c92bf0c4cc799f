import { type EngineText, quote, say, tell } from '../../i18n/say.ts';
import { messageInJson } from '../../config/llm/error-texts.ts';
import { messageOf } from '../../utils/message-of.ts';
import { ERROR_DEFINITIONS } from './definitions.ts';
import { getProviderMetadata } from './provider-metadata.ts';
import { buildProxyErrorMessage, containsAny, isLikelyProxyInterception, isProxyLogin } from './proxy-page.ts';
import type { ErrorCode, TypedError } from './typed-error.ts';

interface ProviderContext {
  providerType?: string;
  piAuthProvider?: string;
}

/** The message with its causes and a child process's output: any of them can hold the real reason. */
export function extractErrorMessages(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const { stdout, stderr, output } = error as { stdout?: unknown; stderr?: unknown; output?: unknown };
  const outputs = [stdout, stderr, output].filter((text) => typeof text === 'string');
  const cause = error.cause && error.cause !== error ? [extractErrorMessages(error.cause)] : [];
  return [error.message, ...cause, ...outputs].join(' ');
}

/** A status stands alone: "214012 tokens" tells of no 401, and neither does the id of a request. */
const any =
  (...hints: (string | number)[]) =>
  (text: string) =>
    hints.some((hint) =>
      typeof hint === 'string' ? text.includes(hint) : new RegExp(`(?<![a-z\\d])${hint}(?![a-z\\d])`).test(text),
    );

const TESTS: [ErrorCode | ((text: string) => ErrorCode), (text: string) => boolean][] = [
  ['data_policy_error', any('data policy', 'privacy')],
  [
    'model_no_tool_support',
    any(
      'no endpoints found that support tool use',
      'does not support tool',
      'tool_use is not supported',
      'function calling not available',
      'tools are not supported',
      "doesn't support tool",
      'tool use is not supported',
    ),
  ],
  [
    'invalid_model',
    (text) =>
      any('is not a valid model', 'invalid model', 'model identifier is invalid', 'no endpoints found for')(text) ||
      /model_?not_?found|\bmodels?\b(?:[^.{}]|\.\b){0,80}\bnot (?:found|exist)/.test(text),
  ],
  ['proxy_error', (text) => isLikelyProxyInterception(text) || isProxyLogin(text)],
  ['billing_error', any(402, 'payment required')],
  [
    (text) => (containsAny(text, ['oauth', 'token', 'session']) ? 'expired_oauth_token' : 'invalid_api_key'),
    any(
      401,
      'unauthorized',
      'invalid api key',
      'invalid x-api-key',
      'authentication failed',
      'token is expired',
      'token expired',
    ),
  ],
  ['rate_limited', any(429, 'rate limit', 'too many requests')],
  ['service_error', any(500, 502, 503, 504, 'internal server error', 'service unavailable')],
  ['network_error', any('network', 'econnrefused', 'enotfound', 'fetch failed', 'connection')],
  ['mcp_auth_required', (text) => text.includes('mcp') && any('auth', 401)(text)],
  [
    'image_too_large',
    (text) =>
      text.includes('image') &&
      containsAny(text, ['dimension', '8000', '5mb']) &&
      containsAny(text, ['exceed', 'too large']),
  ],
  [
    (text) => (containsAny(text, ['api', 'key', 'credential']) ? 'invalid_api_key' : 'service_error'),
    any('exited with code', 'process exited'),
  ],
  ['invalid_request', (text) => text.includes('invalid_request_error') || /(?<![a-z\d])400 /.test(text)],
];

function classify(lower: string): ErrorCode {
  const found = TESTS.find(([, matches]) => matches(lower))?.[0];
  if (found === undefined) return 'unknown_error';
  return typeof found === 'function' ? found(lower) : found;
}

export function extractProviderMessage(text: string): string | undefined {
  return messageInJson(text) ?? quotedPhrase(text) ?? textAfterStatus(text);
}

const quotedPhrase = (text: string) => /"([^"]{12,})"/.exec(text)?.[1]?.trim();

function textAfterStatus(text: string): string | undefined {
  const rest = text.replace(/^[^\d]*\d{3}[:\s]+/, '').trim();
  return rest.length >= 24 && rest !== text.trim() ? rest : undefined;
}

function modelWithoutTools(text: string): string | undefined {
  const name = '([\\w\\-/:.]+)';
  const found =
    new RegExp(`model[:\\s]+["']?${name}`, 'i').exec(text) ??
    new RegExp(`["']${name}["']\\s+does not support`, 'i').exec(text);
  return found?.[1];
}

function messageFor(code: ErrorCode, message: string, fullText: string): EngineText {
  const standard = ERROR_DEFINITIONS[code].message;
  const words = code === 'billing_error' && extractProviderMessage(fullText);
  if (words) return quote(words);
  if (code === 'proxy_error') return buildProxyErrorMessage(message, fullText);
  if (code !== 'model_no_tool_support') return standard;
  const model = modelWithoutTools(fullText);
  if (!model) return standard;
  return say('engine.noToolSupport.named', { model });
}

/** Turns any failure into the record that windows show. Never fails. */
export function parseError(error: unknown, providerContext?: ProviderContext): TypedError {
  const fullText = extractErrorMessages(error);
  const message = messageOf(error);
  const code = classify(fullText.toLowerCase());
  const providerInfo =
    providerContext && getProviderMetadata(providerContext.providerType ?? 'anthropic', providerContext.piAuthProvider);
  return tell({
    code,
    ...ERROR_DEFINITIONS[code],
    message: messageFor(code, message, fullText),
    originalError: message,
    ...(providerInfo ? { providerInfo } : {}),
  });
}

/** Recognises the one-line error texts of the Claude SDK. */
export function parseSDKErrorText(text: string): TypedError | undefined {
  const line = text.trim();
  if (/[\r\n]/.test(line)) return undefined;
  if (line.startsWith('API Error:')) {
    const status = /^API Error:\s*(\d{3})/.exec(line)?.[1];
    return parseError(new Error(status ? `${status} ${line}` : line));
  }
  return line.includes(' · ') && line.length < 200 ? parseError(new Error(line)) : undefined;
}

export const isSDKErrorText = (text: string) => parseSDKErrorText(text) !== undefined;
/** Providers answer an empty account like too many requests, but waiting a moment doesn't fill it. */
export const isUsedUp = (text: string): boolean => /quota|billing|budget|balance|usage limit/i.test(text);
export const isBillingError = (error: TypedError) => error.code === 'billing_error';
export const canAutoRetry = (error: TypedError) => error.canRetry && error.retryDelayMs !== undefined;
