import { isAbsolute } from 'node:path';
import { type ClosedPart, closedParts } from '../sources/closed-parts.ts';
import { isSecretName } from '../sources/open-words.ts';
import { isRecord } from '../utils/is-record.ts';

interface Access {
  env?: Record<string, string>;
  headers?: Record<string, string>;
  url?: string;
  args?: string[];
}

/** The names also fit PROJECT_KEY=PLATFORM and KEY_FILE=/etc/key, whose values belong in a result. */
const looksSecret = (value: string) =>
  value.length >= (/\d/.test(value) ? 8 : 12) && !/\s/.test(value) && !(isAbsolute(value) && /[.-]/.test(value));

/** A result may speak of all else that an option names, such as a folder's id. */
const isSecret = ({ text, name }: ClosedPart) => isSecretName(name) || (name.length < 2 && /\d/.test(text));

/** As they may come back or be quoted; the longest first. */
export const inEachSpelling = (secrets: readonly string[]): string[] =>
  [...new Set(secrets)]
    .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret)])
    .toSorted((a, b) => b.length - a.length);

/** What a server was given to prove who asks. */
export function secretsOf({ env, headers, url = '', args = [] }: Access): string[] {
  const query = URL.parse(url)?.searchParams ?? [];
  const named = [...Object.entries(env ?? {}), ...Object.entries(headers ?? {}), ...query].flatMap(([name, value]) => [
    isSecretName(name) ? value.replace(/^(?:Bearer|Basic|Token) /i, '') : '',
    URL.parse(value)?.password ?? '',
  ]);
  const inWords = [...closedParts([url]), ...closedParts(args)].flat().filter(isSecret);
  return inEachSpelling([...named, ...inWords.map(({ text }) => text)].filter(looksSecret));
}

/** Every text in the value without the secrets, since results go to the model and into the chat's file. */
export function hideSecrets<T>(value: T, secrets: readonly string[]): T {
  if (secrets.length === 0) return value;
  const hide = (part: unknown): unknown => {
    if (typeof part === 'string') return secrets.reduce((text, secret) => text.replaceAll(secret, '[REDACTED]'), part);
    if (Array.isArray(part)) return part.map(hide);
    return isRecord(part) ? Object.fromEntries(Object.entries(part).map(([key, field]) => [key, hide(field)])) : part;
  };
  return hide(value) as T;
}

/** An error that quotes a secret is replaced, since its stack and its cause quote it too. */
export function hideSecretsInError(error: unknown, secrets: readonly string[]): unknown {
  if (!(error instanceof Error)) return error;
  const message = hideSecrets(error.message, secrets);
  return message === error.message ? error : new Error(message);
}
