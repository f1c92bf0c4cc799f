/*
 * Gets new tokens for a source and returns them without saving. `requestFreshTokens` picks the way
 * from the config: an API's own renewal endpoint comes first, and after that a refresh token is
 * needed for a provider's function, for discovery or for a configured token URL. Null means that
 * the source has no such way, whereas a refusal or an unusable answer is thrown. Discovery and
 * renewal each add a check of their own, on where a token is sent and on what an error may repeat.
 */
import { renewalAddressOf } from '@velto/session-tools-core/source-helpers';
import type { OAuthTokens } from '../../auth/oauth-flow.ts';
import { refreshGenericOAuthToken } from '../../auth/source-oauth/generic.ts';
import { refreshGoogleToken } from '../../auth/source-oauth/google.ts';
import { refreshMcpTokens, requireMetadata } from '../../auth/source-oauth/mcp.ts';
import { refreshMicrosoftToken } from '../../auth/source-oauth/microsoft.ts';
import { refreshSlackToken } from '../../auth/source-oauth/slack.ts';
import { readAnswer, textOf } from '../../auth/source-oauth/token-request.ts';
import { failureOf, send } from '../../auth/token-endpoint.ts';
import type { StoredCredential } from '../../credentials/types.ts';
import { EngineError, quote } from '../../i18n/say.ts';
import { isRecord } from '../../utils/is-record.ts';
import { mayReceive } from '../../utils/network/server-of.ts';
import { ADDRESS_CHANGED, hasRenewEndpoint, type ApiSourceConfig, type FolderSourceConfig } from '../types.ts';
import { buildAuthorizationHeader } from './api-credential.ts';

const MAX_REFUSAL_LENGTH = 200;

/** A refresh that can't even be asked for; its text is the whole reason. */
export class IncompleteSignInError extends EngineError {}

/** Asks whoever issued the token for a new one. Null when the source has no way to; throws when it is refused. */
export async function requestFreshTokens(
  config: FolderSourceConfig,
  stored: StoredCredential,
): Promise<OAuthTokens | null> {
  const { type, provider, api, mcp } = config;
  const { refreshToken, clientId, clientSecret } = stored;
  // Comes before the check for a refresh token, because this way trades the access token itself
  // and needs no other.
  if (api && hasRenewEndpoint({ config })) return refreshApiRenew(api, stored);
  if (!refreshToken) return null;
  if (provider === 'google') return refreshGoogleToken(refreshToken, clientId, clientSecret);
  if (provider === 'slack') return refreshSlackToken(refreshToken, clientId);
  if (provider === 'microsoft') return refreshMicrosoftToken(refreshToken);
  if (type === 'mcp') return mcp?.url ? refreshMcp(mcp.url, refreshToken, stored) : null;
  if (type !== 'api' || api?.authType !== 'oauth') return null;
  const { oauth, baseUrl } = api;
  // Without a token URL the endpoint is discovered from the base URL, as at sign-in. That works
  // only with the client ID that was stored then.
  if (!oauth?.tokenUrl) return baseUrl && clientId ? refreshMcp(baseUrl, refreshToken, stored) : null;
  // The stored client goes first, as a refresh token belongs to the client it was issued to. With
  // `||` a blank value also gives way to the config's.
  const secret = clientSecret || oauth.clientSecret;
  return refreshGenericOAuthToken(refreshToken, oauth.tokenUrl, clientId || oauth.clientId, secret);
}

/** A server may come to name another one for its sign-ins, which must not get the tokens of the first. */
async function refreshMcp(url: string, refreshToken: string, stored: StoredCredential): Promise<OAuthTokens> {
  const { clientId, clientSecret, clientAuthMethod, tokenEndpoint } = stored;
  if (!clientId) throw new IncompleteSignInError(quote<string>('Missing clientId for token refresh'));
  const metadata = await requireMetadata(url);
  const { token_endpoint: endpoint } = metadata;
  // Compares the endpoint named now with the one stored at sign-in, and has to run before
  // `refreshMcpTokens` sends the refresh token out.
  if (!mayReceive([endpoint], [tokenEndpoint ?? endpoint])) throw new IncompleteSignInError(ADDRESS_CHANGED);
  return refreshMcpTokens(metadata, refreshToken, { clientId, clientSecret, clientAuthMethod });
}

/**
 * Builds new arrays and objects on the way down, so the config that holds the template is not
 * changed. Object keys and values such as numbers pass through: with the token `abc`, `{ old:
 * ['{{token}}'], n: 1 }` becomes `{ old: ['abc'], n: 1 }`.
 */
export function substituteTokenInBody<T>(body: T, token: string): T {
  // As a function, or a "$" in the token would be read as a pattern.
  if (typeof body === 'string') return body.replaceAll('{{token}}', () => token) as T;
  if (Array.isArray(body)) return body.map((item: unknown) => substituteTokenInBody(item, token)) as T;
  if (!isRecord(body)) return body;
  const entries = Object.entries(body).map(([key, value]) => [key, substituteTokenInBody(value, token)]);
  return Object.fromEntries(entries) as T;
}

/** Trades the current token for a new one at the API's own endpoint. */
export async function refreshApiRenew(api: ApiSourceConfig, stored: StoredCredential): Promise<OAuthTokens | null> {
  const url = renewalAddressOf(api);
  if (!api.renewEndpoint || !url) return null;
  const { method = 'POST', body, fallbackTtlSecs } = api.renewEndpoint;
  const { tokenField = 'access_token', expiresInField = 'expires_in' } = api.renewEndpoint;
  // `fetch` throws on a GET request with a body, so a configured body is left out there.
  const hasBody = body !== undefined && method.toUpperCase() !== 'GET';
  const response = await send(url, {
    method,
    headers: headersFor(api, stored.value),
    body: hasBody ? JSON.stringify(substituteTokenInBody(body, stored.value)) : undefined,
  });
  if (!response.ok) {
    // The reason is written to `config.json`, and a refusal may quote the token.
    const refusal = (await response.text()).replaceAll(stored.value, '[token]');
    // The cut has to follow the masking: a token that straddled the limit would otherwise be
    // split, no longer match, and leave its first part in the message.
    throw failureOf(response, `Renew endpoint returned ${response.status}: ${refusal.slice(0, MAX_REFUSAL_LENGTH)}`);
  }
  const answer = await readAnswer(response);
  const accessToken = textOf(answer[tokenField]);
  if (!accessToken) throw new Error(`Renew response missing "${tokenField}" field`);
  const lifetime = answer[expiresInField];
  // Only a positive number counts as a lifetime, so `0` or the text `"3600"` gives way to the
  // fallback. The unit is seconds: 3600 puts the expiry 3,600,000 milliseconds from now.
  const seconds = typeof lifetime === 'number' && lifetime > 0 ? lifetime : fallbackTtlSecs;
  return { accessToken, expiresAt: seconds ? Date.now() + seconds * 1000 : stored.expiresAt };
}

/**
 * Later entries win. A default header may replace the content type, the built authorization
 * replaces a default one, and the renewal endpoint's own headers replace them all.
 */
function headersFor({ defaultHeaders, authScheme, renewEndpoint }: ApiSourceConfig, token: string): Headers {
  const entries = [
    ...Object.entries({ 'Content-Type': 'application/json', ...defaultHeaders }),
    ['Authorization', buildAuthorizationHeader(authScheme, token)],
    ...Object.entries(substituteTokenInBody(renewEndpoint?.headers ?? {}, token)),
  ] as [string, string][];
  // Lower-casing lets names that differ only in case overwrite each other. Otherwise `Headers`
  // would join the values of `Authorization` and `authorization` with a comma.
  return new Headers(Object.fromEntries(entries.map(([name, value]) => [name.toLowerCase(), value])));
}
