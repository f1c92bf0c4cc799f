/*
 * Turns a source's auth settings, its credential and a call's parameters into the address and
 * headers of an HTTP request, and strikes the credential out of text. `auth.type` decides whether
 * the credential goes into the query or into a header, so a request needs both `buildUrl` and
 * `buildHeaders`, called with the same auth and credential. Nothing is sent from here and no state
 * is kept between calls.
 */
import {
  buildAuthorizationHeader,
  isBasicAuthCredential,
  isMultiHeaderCredential,
  type ApiCredential,
} from '../credentials/api-credential.ts';

export const HTTP_METHODS = ['GET', 'POST', 'PUT', 'DELETE', 'PATCH'] as const;

export interface ApiAuth {
  type: 'none' | 'bearer' | 'header' | 'query' | 'basic';
  authScheme?: string;
  headerName?: string;
  queryParam?: string;
}

export type ApiParams = Record<string, unknown>;

/**
 * Extends a query that the address already has: `/a?x=1` with `y=2` gives `/a?x=1&y=2`. An empty
 * query leaves no bare `?` behind.
 */
const withQuery = (url: string, query: string) => (query ? `${url}${url.includes('?') ? '&' : '?'}${query}` : url);

function encodeParams(params: ApiParams): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(params)) {
    // Null and undefined are left out, while false, 0 and an empty string are sent. Objects and
    // arrays go as JSON, so `[1,2]` is sent as `%5B1%2C2%5D`.
    if (value === undefined || value === null) continue;
    query.append(name, typeof value === 'object' ? JSON.stringify(value) : String(value));
  }
  return query.toString();
}

export function buildUrl(
  baseUrl: string,
  path: string,
  method: string,
  params: ApiParams | undefined,
  auth: ApiAuth | undefined,
  credential: ApiCredential,
): string {
  let url = baseUrl.replace(/\/$/, '') + (path.startsWith('/') ? path : `/${path}`);
  if (auth?.type === 'query' && auth.queryParam && typeof credential === 'string' && credential) {
    url = withQuery(url, `${auth.queryParam}=${encodeURIComponent(credential)}`);
  }
  // For methods other than GET the parameters don't reach the address, so the caller has to send
  // them in the body.
  return method === 'GET' && params ? withQuery(url, encodeParams(params)) : url;
}

export const basicAuthorization = (pair: string): string => `Basic ${Buffer.from(pair).toString('base64')}`;

function credentialHeaders(auth: ApiAuth | undefined, credential: ApiCredential): Record<string, string> {
  if (auth?.type === 'basic' && isBasicAuthCredential(credential)) {
    return { Authorization: basicAuthorization(`${credential.username}:${credential.password}`) };
  }
  if (auth?.type === 'header' && isMultiHeaderCredential(credential)) return credential;
  // A credential whose form doesn't fit the auth type, such as a record under `bearer`, adds no
  // header.
  if (typeof credential !== 'string' || !credential) return {};
  if (auth?.type === 'header') return { [auth.headerName || 'x-api-key']: credential };
  return auth?.type === 'bearer' ? { Authorization: buildAuthorizationHeader(auth.authScheme, credential) } : {};
}

/** A later header replaces an earlier one however it is spelled; `fetch` would join the two. */
export function mergeHeaders(...layers: (Record<string, string> | undefined)[]): Record<string, string> {
  const entries = layers.flatMap((layer) => Object.entries(layer ?? {}));
  // The map is keyed by the lower-case name but holds the whole entry, so the last layer's
  // spelling survives along with its value.
  return Object.fromEntries(new Map(entries.map((entry) => [entry[0].toLowerCase(), entry])).values());
}

export function buildHeaders(
  auth: ApiAuth | undefined,
  credential: ApiCredential,
  defaultHeaders?: Record<string, string>,
): Record<string, string> {
  // Defaults may change the content type, and the credential comes last so that no default header
  // replaces it.
  return mergeHeaders({ 'Content-Type': 'application/json' }, defaultHeaders, credentialHeaders(auth, credential));
}

/** Shorter values would strike out ordinary words. */
const MIN_SECRET_LENGTH = 6;

/** Services quote the key that they refuse, and `fetch` a header that it cannot send. */
export function hideCredential(text: string, credential: ApiCredential): string {
  let secrets = typeof credential === 'string' ? [credential] : Object.values(credential);
  if (isBasicAuthCredential(credential)) {
    // Many services take their key as the user name, with an empty password.
    const { username, password } = credential;
    secrets = [password || username, Buffer.from(`${username}:${password}`).toString('base64')];
  }
  // The encoded form is struck out too, because `buildUrl` writes a query key that way: `abc/def`
  // stands in the address as `abc%2Fdef`.
  return secrets
    .filter((secret) => secret.length >= MIN_SECRET_LENGTH)
    .flatMap((secret) => [secret, encodeURIComponent(secret)])
    .reduce((hidden, secret) => hidden.replaceAll(secret, '[REDACTED]'), text);
}
