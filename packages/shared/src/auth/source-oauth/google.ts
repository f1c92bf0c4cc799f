/*
 * Signs in with Google and renews the access token. A flow is prepared with a client and scopes,
 * the user agrees in the browser, and `exchange` trades the code for tokens and looks up the email
 * address. `startGoogleOAuth` runs the whole path, while the prepare and exchange functions serve
 * a caller that handles the browser step itself.
 */
import { EngineError, say } from '../../i18n/say.ts';
import { googleOAuthConfig } from '../oauth-config.ts';
import { attempt, redirectUriOf } from '../oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthExchangeParams,
  OAuthExchangeResult,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { authorizeInBrowser, type BrowserSignInOptions, type CallbackQuery } from './browser-sign-in.ts';
import { failureOf } from '../token-endpoint.ts';
import { getGoogleScopes, type ScopeChoice } from './scopes.ts';
import {
  codeGrant,
  getAccount,
  postGrant,
  prepareCodeFlow,
  readAnswer,
  refreshGrant,
  refusalOf,
  textOf,
  tokensOf,
} from './token-request.ts';

const NOT_CONFIGURED = say('engine.signIn.noGoogleClient');
const NO_CLIENT_FOR_REFRESH =
  'Google OAuth credentials not available for token refresh. Credentials must be stored with the token or set via environment variables.';
const NOT_VERIFIED = `Google has blocked this app (not yet verified).

To fix this, add your own Google OAuth credentials to the source config:
  "googleOAuthClientId": "...",
  "googleOAuthClientSecret": "..."

See: https://console.cloud.google.com/apis/credentials`;

interface GoogleOAuthOptions extends ScopeChoice {
  clientId?: string;
  clientSecret?: string;
}

/**
 * Given values go before the configured ones, and an empty string counts as not given. The result
 * is undefined unless both an id and a secret are found, so callers need a single check.
 */
function clientOf(ownId?: string, ownSecret?: string) {
  const config = googleOAuthConfig();
  const client = { clientId: ownId || config.clientId, clientSecret: ownSecret || config.clientSecret };
  return client.clientId && client.clientSecret ? client : undefined;
}

export function isGoogleOAuthConfigured(clientId?: string, clientSecret?: string): boolean {
  return clientOf(clientId, clientSecret) !== undefined;
}

export function prepareGoogleOAuth(options: GoogleOAuthOptions & OAuthCallback): PreparedOAuthFlow {
  const client = clientOf(options.clientId, options.clientSecret);
  if (!client) throw new EngineError(NOT_CONFIGURED);
  const { authUrl: page, tokenUrl: tokenEndpoint } = googleOAuthConfig();
  // Offline access makes Google issue a refresh token. Without the consent prompt, a user who
  // agreed before might get none on signing in again.
  const query = { scope: getGoogleScopes(options).join(' '), access_type: 'offline', prompt: 'consent' };
  const redirectUri = redirectUriOf(options);
  return prepareCodeFlow(page, query, { ...client, tokenEndpoint, redirectUri, provider: 'google' });
}

async function exchange(params: OAuthExchangeParams) {
  // `params` is passed twice: it supplies the code for the grant and the client that
  // authenticates.
  const response = await postGrant(googleOAuthConfig().tokenUrl, codeGrant(params), params);
  if (!response.ok) throw new Error(`Token exchange failed: ${await refusalOf(response)}`);
  const tokens = tokensOf(await readAnswer(response));
  return { ...tokens, email: await lookUpEmail(tokens.accessToken) };
}

/** The address is only shown, so a sign-in does not fail for want of it. */
async function lookUpEmail(accessToken: string): Promise<string | undefined> {
  try {
    // The catch covers a failed request as well as an unreadable answer. An answer without an
    // email gives undefined too.
    return textOf((await readAnswer(await getAccount(googleOAuthConfig().accountUrl, accessToken))).email);
  } catch {
    return undefined;
  }
}

export function exchangeGoogleOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  const client = { oauthClientId: params.clientId, oauthClientSecret: params.clientSecret };
  return attempt(async () => ({ ...(await exchange(params)), ...client }), 'Google OAuth exchange failed');
}

export async function refreshGoogleToken(
  token: string,
  clientId?: string,
  clientSecret?: string,
): Promise<OAuthTokens> {
  const client = clientOf(clientId, clientSecret);
  if (!client) throw new Error(NO_CLIENT_FOR_REFRESH);
  const response = await postGrant(googleOAuthConfig().tokenUrl, refreshGrant(token), client);
  if (!response.ok) throw failureOf(response, 'Failed to refresh Google token');
  const { accessToken, expiresAt } = tokensOf(await readAnswer(response));
  // No refresh token is returned, so the caller must keep the one it passed in.
  return { accessToken, expiresAt };
}

/**
 * Both signs are needed: access_denied with "app not verified" gives the advice, while
 * access_denied without a description, as when a user declines, gives undefined.
 */
const explainRefusal = ({ error, error_description = '' }: CallbackQuery) =>
  error === 'access_denied' && /verif/i.test(error_description) ? NOT_VERIFIED : undefined;

export function startGoogleOAuth(options: GoogleOAuthOptions & BrowserSignInOptions = {}) {
  return attempt(async () => {
    // The port comes from `authorizeInBrowser`, so the flow can only be prepared in a callback. It
    // overrides a port in `options`.
    const prepare = (callbackPort: number) => prepareGoogleOAuth({ ...options, callbackPort });
    const params = await authorizeInBrowser(options, prepare, explainRefusal);
    // `params` holds the client that was really used, whether given or configured, and the caller
    // gets it back for later refreshes.
    return { ...(await exchange(params)), clientId: params.clientId, clientSecret: params.clientSecret };
  }, 'Unknown error during Google OAuth');
}
