/** Turns what a provider or a network layer says into a sentence that a user can act on. */

/** The first row counts that has one of its words in the lower-cased message, and none of the words after its text. */
type Row = [words: string[], text: string | ((message: string) => string), unless?: string[]];

const UNTRUSTED =
  "The server's certificate cannot be verified. Check the URL, or trust the certificate's issuer on this machine.";
const UNREACHABLE = 'Cannot connect to API server. Check the URL and ensure the server is running.';

/** What is wrong where the internet connection is not: a local server that doesn't run, say. */
export function describeUnreachable(message: string): string | undefined {
  if (/certificate/i.test(message)) return UNTRUSTED;
  return /econnrefused/i.test(message) ? UNREACHABLE : undefined;
}

// Before "fetch failed", which Node says for these as well.
const COMMON_ROWS: Row[] = [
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
  [
    ['unexpected token', 'is not valid json', 'unexpected end of json'],
    'The server did not answer like a model API. Check the URL.',
  ],
  [['econnrefused', 'enotfound', 'eai_again', 'fetch failed', 'connection error'], UNREACHABLE],
  [['connection test timed out'], 'The server did not answer in time. Check the URL, or try again later.'],
];

const VALIDATION_ROWS: Row[] = [
  ...COMMON_ROWS,
  [
    ['401', 'unauthorized', 'authentication', 'invalid api key'],
    'Authentication failed. Check your API key or OAuth token.',
  ],
  [['403', 'forbidden', 'permission'], 'Access denied. Check your API key permissions.'],
  [['429', 'rate limit', 'quota'], 'Rate limited or quota exceeded. Try again later.'],
  [['402', 'credit', 'billing', 'insufficient'], 'Billing issue. Check your account credits or payment method.'],
  [['model not found', 'invalid model'], 'Model not found. Check the connection configuration.'],
  [['404'], 'Endpoint not found. Ensure the server supports the Anthropic Messages API.', ['model']],
  [['500', '502', '503', 'service unavailable'], 'API temporarily unavailable. Try again in a few seconds.'],
];

const SETUP_TEST_ROWS: Row[] = [
  ...COMMON_ROWS,
  [
    ['no api key found for'],
    'Provider mismatch during setup. Select a provider preset in Velto Backend API Key mode, or use Anthropic API Key mode for arbitrary compatible endpoints.',
  ],
  [['401', 'unauthorized', 'authentication', 'invalid api key'], 'Invalid API key'],
  [['404'], 'API endpoint not found. Check the URL.', ['model']],
  [['404'], describeMissingModel],
  // Another try doesn't fill an empty account, of which the provider tells more.
  [['429', 'rate limit'], 'Rate limit exceeded. Please try again.', ['quota']],
  [['403'], 'API key does not have permission to access this resource'],
];

function translate(rows: Row[], message: string, fallbackLength: number): string {
  const lower = message.toLowerCase();
  // A status stands alone: "req_01a404" and port 4010 are none.
  const numbers: string[] = lower.match(/\b\d+\b/g) ?? [];
  const has = (word: string) => (/^\d/.test(word) ? numbers.includes(word) : lower.includes(word));
  const text = rows.find(([words, , unless]) => words.some(has) && !unless?.some(has))?.[1];
  if (text === undefined) return (messageInJson(message) ?? message).slice(0, fallbackLength);
  return typeof text === 'string' ? text : text(message);
}

/** Only real keys: what a user types for a server that wants some key may be any word of the text. */
export const withoutSecret = (text: string, secret: string): string =>
  secret.length >= 8 ? text.replaceAll(secret, '••••') : text;

/** For checks of a stored connection. */
export const parseValidationError = (message: string): string => translate(VALIDATION_ROWS, message, 200);

/** For tests of a connection that is being set up. */
export const parseTestConnectionError = (message: string): string => translate(SETUP_TEST_ROWS, message, 300);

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

function describeMissingModel(message: string): string {
  const detail = extractProviderDetail(message);
  return detail ? `Model not found — ${detail}` : 'Model not found. Check the model name and try again.';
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
