const REDACTED = '[REDACTED]';
const MAX_KNOWN = 50;
/** Shorter values would also blank out ordinary words. */
const MIN_LENGTH = 8;

const SECRET_HEADER = /authorization|cookie|api[-_]?key|secret|(^|[-_])token$/i;
/** Sign-in, token refresh and key creation: their bodies are secrets as a whole. */
const TOKEN_PATH = /\/(oauth2?|oidc|(device)?auth|device|login|tokens?|credentials|keys?)(\/|$)/i;
const TOKEN_HOST = /^(auth|login|oauth2?|sso)\./i;

const SECRET_MEMBER =
  /((?:access|refresh|id|session|auth|bearer)[-_]?token|client[-_]?secret|api[-_]?key|code[-_]?verifier|password)(\\*["']?\s*[:=]\s*\\*["']?)[^"'&\s\\,}]+/gi;
const SECRET_QUERY = /([?&](?:key|code|token|sig|signature|x-amz-[a-z-]+)=)[^&\s"'\\]+/gi;
const URL_LOGIN = /(:\/\/)[^/\s"'@]+@/g;

/** Credentials seen on this process's requests, oldest first: services like to repeat them in their errors. */
const known = new Set<string>();

export type HeadersInitType = Headers | [string, string][] | Record<string, string>;

export function headerPairs(headers: unknown): [string, string][] {
  if (!headers || typeof headers !== 'object') return [];
  const isList = Symbol.iterator in headers;
  return isList ? [...(headers as Iterable<[string, string]>)] : Object.entries(headers as Record<string, string>);
}

const isSecretHeader = (name: string): boolean => SECRET_HEADER.test(name);

export const redactHeader = ([name, value]: [string, string]): [string, string] => [
  name,
  isSecretHeader(name) ? REDACTED : value,
];

export function isTokenEndpoint(url: string): boolean {
  const parsed = URL.parse(url);
  return parsed !== null && (TOKEN_PATH.test(parsed.pathname) || TOKEN_HOST.test(parsed.hostname));
}

export function rememberSecrets(headers: unknown): void {
  for (const [name, value] of headerPairs(headers)) {
    if (!isSecretHeader(name)) continue;
    // "Bearer <key>": the key is repeated without its scheme.
    const secret = String(value).split(' ').at(-1) ?? '';
    if (secret.length < MIN_LENGTH) continue;
    known.delete(secret);
    known.add(secret);
  }
  // Signed requests carry a new value each time.
  while (known.size > MAX_KNOWN) known.delete(known.values().next().value!);
}

/** Blanks out this process's own credentials and nothing else, so the text stays what it was. */
export function redactKnownSecrets(text: string): string {
  let result = text;
  for (const secret of known) result = result.replaceAll(secret, REDACTED);
  return result;
}

/** For what is written down: also blanks out what only looks like a credential. */
export function redactSecrets(text: string): string {
  return redactKnownSecrets(text)
    .replace(SECRET_MEMBER, `$1$2${REDACTED}`)
    .replace(SECRET_QUERY, `$1${REDACTED}`)
    .replace(URL_LOGIN, `$1${REDACTED}@`);
}
