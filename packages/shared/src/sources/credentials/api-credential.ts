import { isRecord } from '../../utils/is-record.ts';
import type { FolderSourceConfig } from '../types.ts';

interface BasicAuthCredential {
  username: string;
  password: string;
}

/** Header names with their values. */
type MultiHeaderCredential = Record<string, string>;

/** A plain text is a key or a token. */
export type ApiCredential = string | BasicAuthCredential | MultiHeaderCredential;

export function isBasicAuthCredential(credential: unknown): credential is BasicAuthCredential {
  return isRecord(credential) && 'username' in credential && 'password' in credential;
}

export function isMultiHeaderCredential(credential: unknown): credential is MultiHeaderCredential {
  return isRecord(credential) && !isBasicAuthCredential(credential);
}

/** An empty scheme sends the bare token. */
export function buildAuthorizationHeader(scheme: string | undefined, token: string): string {
  return scheme === '' ? token : `${scheme ?? 'Bearer'} ${token}`;
}

/** The stored text in the form that the source sends it in. */
export function readApiCredential({ type, api, mcp }: FolderSourceConfig, value: string): ApiCredential {
  const fields = parseTextRecord(value);
  const headerNames = api?.headerNames ?? mcp?.headerNames ?? [];
  if (headerNames.length > 0 && headerNames.every((name) => Object.hasOwn(fields, name))) return fields;
  const isPair = type === 'api' && api?.authType === 'basic' && fields.username && 'password' in fields;
  return isPair ? fields : value;
}

/** The texts of a JSON object; empty for anything else. */
export function parseTextRecord(json: string, onUnreadable?: () => void): Record<string, string> {
  try {
    const parsed: unknown = JSON.parse(json);
    const entries = isRecord(parsed) ? Object.entries(parsed) : [];
    return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string'));
  } catch {
    // The parser's message quotes the text, which is a secret.
    onUnreadable?.();
    return {};
  }
}
