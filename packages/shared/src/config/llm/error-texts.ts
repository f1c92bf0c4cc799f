import { type EngineText, quote, say } from '../../i18n/say.ts';

/** Turns what a provider or a network layer says into a sentence that a user can act on. */

/** The first row counts that has one of its words in the lower-cased message, and none of the words after its text. */
type Row = [words: string[], text: EngineText | ((message: string) => EngineText), unless?: string[]];

const UNTRUSTED = say('engine.setup.certificate');
const UNREACHABLE = say('engine.setup.unreachable');

/** What is wrong where the internet connection is not: a local server that doesn't run, say. */
export function describeUnreachable(message: string): EngineText | undefined {
  if (/certificate/i.test(message)) return UNTRUSTED;
  return /econnrefused/i.test(message) ? UNREACHABLE : undefined;
}

// Before 'fetch failed', which Node says for these as well.
const COMMON_ROWS: Row[] = [
  [['407', 'proxy authentication required'], say('engine.proxyError.password')],
  [
    [
      'self-signed certificate',
      'self signed certificate',
      'unable to verify',
      'certificate has expired',
      'err_tls_cert',
    ],
    UNTRUSTED,
  ],
  [['unexpected token', 'is not valid json', 'unexpected end of json'], say('engine.setup.noModelApi')],
  [['econnrefused', 'enotfound', 'eai_again', 'fetch failed', 'connection error'], UNREACHABLE],
  [['connection test timed out'], say('engine.setup.timeout')],
];

const VALIDATION_ROWS: Row[] = [
  ...COMMON_ROWS,
  [['401', 'unauthorized', 'authentication', 'invalid api key'], say('engine.setup.authFailed')],
  [['403', 'forbidden', 'permission'], say('engine.setup.accessDenied')],
  [['429', 'rate limit', 'quota'], say('engine.setup.quota')],
  [['402', 'credit', 'billing', 'insufficient'], say('engine.setup.billing')],
  [['model not found', 'invalid model'], say('engine.setup.modelNotFound')],
  [['404'], say('engine.setup.messagesApi'), ['model']],
  [['500', '502', '503', 'service unavailable'], say('engine.setup.unavailable')],
];

const SETUP_TEST_ROWS: Row[] = [
  ...COMMON_ROWS,
  [['no api key found for'], say('engine.setup.providerMismatch')],
  [['401', 'unauthorized', 'authentication', 'invalid api key'], say('engine.setup.invalidKey')],
  [['404'], say('engine.setup.endpoint'), ['model']],
  [['404'], describeMissingModel],
  // Another try doesn't fill an empty account, of which the provider tells more.
  [['429', 'rate limit'], say('engine.setup.rateLimit'), ['quota']],
  [['403'], say('engine.setup.noPermission')],
];

function translate(rows: Row[], message: string, fallbackLength: number): EngineText {
  const lower = message.toLowerCase();
  // A status stands alone: "req_01a404" and port 4010 are none.
  const numbers: string[] = lower.match(/\b\d+\b/g) ?? [];
  const has = (word: string) => (/^\d/.test(word) ? numbers.includes(word) : lower.includes(word));
  const text = rows.find(([words, , unless]) => words.some(has) && !unless?.some(has))?.[1];
  if (text === undefined) return quote((messageInJson(message) ?? message).slice(0, fallbackLength));
  return typeof text === 'function' ? text(message) : text;
}

/** Only real keys: what a user types for a server that wants some key may be any word of the text. */
export const withoutSecret = (text: string, secret: string): string =>
  secret.length >= 8 ? text.replaceAll(secret, '••••') : text;

/** For checks of a stored connection. */
export const parseValidationError = (message: string): EngineText => translate(VALIDATION_ROWS, message, 200);

/** For tests of a connection that is being set up. */
export const parseTestConnectionError = (message: string): EngineText => translate(SETUP_TEST_ROWS, message, 300);

/** The sentence that a provider wraps in a JSON body, also with other text around it. */
export function messageInJson(text: string): string | undefined {
  const start = text.indexOf('{');
  if (start < 0) return undefined;
  try {
    const body = JSON.parse(text.slice(start, text.lastIndexOf('}') + 1)) as {
      error?: { message?: unknown };
      message?: unknown;
    };
    const message = body.error?.message ?? body.message;
    return typeof message === 'string' && message.trim() ? message.trim() : undefined;
  } catch {
    return undefined;
  }
}

function describeMissingModel(message: string): EngineText {
  const detail = extractProviderDetail(message);
  return detail ? say('engine.setup.modelMissing', { detail }) : say('engine.setup.modelName');
}

const ESCAPES: Readonly<Record<string, string>> = { r: ' ', n: ' ', t: ' ', '"': '"', '\\': '\\' };

/** The provider's own sentence out of an error text with a JSON body in it, which may be escaped once more. */
export function extractProviderDetail(message: string): string {
  const text = message
    .replace(/\\([rnt"\\])/g, (_, character: string) => ESCAPES[character]!)
    .replace(/\s+/g, ' ')
    .trim();
  for (const key of ['message', 'error']) {
    const value = new RegExp(`"${key}"\\s*:\\s*"([^"]{4,300})"`).exec(text)?.[1];
    if (value) return value.trim();
  }
  const rest = text.replace(/^[\s{}[\]":,\\]+/, '');
  return rest.length < 4 || /^[{"]/.test(rest) ? '' : rest.slice(0, 240);
}
