/*
 * Signs in with Microsoft as a public client, which has an id but no secret. The prepared flow
 * leads to the consent page, and `exchange` trades the code for tokens and then asks Graph who
 * signed in. `startMicrosoftOAuth` joins these steps, and `refreshMicrosoftToken` renews the
 * tokens later.
 */
import { engineError } from '../../i18n/say.ts';
import { microsoftOAuthConfig } from '../oauth-config.ts';
import { attempt, redirectUriOf } from '../oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthExchangeParams,
  OAuthExchangeResult,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { authorizeInBrowser, type BrowserSignInOptions } from './browser-sign-in.ts';
import { failureOf } from '../token-endpoint.ts';
import { getMicrosoftScopes, type ScopeChoice } from './scopes.ts';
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

export const isMicrosoftOAuthConfigured = (): boolean => Boolean(microsoftOAuthConfig().clientId);

export function prepareMicrosoftOAuth(options: ScopeChoice & OAuthCallback): PreparedOAuthFlow {
  if (!isMicrosoftOAuthConfigured()) {
    throw engineError('engine.signIn.noMicrosoftClient');
  }
  const { authUrl: page, tokenUrl: tokenEndpoint, clientId } = microsoftOAuthConfig();
  // With response_mode query the code arrives in the address's query. A fragment would stay in the
  // browser and not reach the callback server.
  const query = { scope: getMicrosoftScopes(options).join(' '), response_mode: 'query', prompt: 'consent' };
  const redirectUri = redirectUriOf(options);
  return prepareCodeFlow(page, query, { clientId, tokenEndpoint, redirectUri, provider: 'microsoft' });
}

async function exchange(params: OAuthExchangeParams) {
  const { tokenUrl, accountUrl, clientId } = microsoftOAuthConfig();
  // The id is taken from the config, not from `params`, and no secret is sent.
  const response = await postGrant(tokenUrl, codeGrant(params), { clientId });
  if (!response.ok) throw new Error(`Token exchange failed: ${await refusalOf(response)}`);
  const tokens = tokensOf(await readAnswer(response));
  const account = await getAccount(accountUrl, tokens.accessToken);
  // Unlike the Google sign-in, this one fails without the account, and the tokens just received
  // are not returned.
  if (!account.ok) throw new Error('Failed to get user info from Microsoft Graph');
  const { mail, userPrincipalName } = await readAnswer(account);
  // Graph gives null for `mail` on accounts without a mailbox, so the sign-in name comes next.
  return { ...tokens, email: textOf(mail) ?? textOf(userPrincipalName) ?? 'unknown' };
}

export function exchangeMicrosoftOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  return attempt(() => exchange(params), 'Microsoft OAuth exchange failed');
}

export async function refreshMicrosoftToken(refreshToken: string): Promise<OAuthTokens> {
  const { tokenUrl, clientId } = microsoftOAuthConfig();
  const response = await postGrant(tokenUrl, refreshGrant(refreshToken), { clientId });
  if (!response.ok) throw failureOf(response, 'Failed to refresh Microsoft token');
  // If the answer carries a new refresh token, it is in the result, and the caller should store
  // it.
  return tokensOf(await readAnswer(response));
}

export function startMicrosoftOAuth(options: ScopeChoice & BrowserSignInOptions = {}) {
  const prepare = (callbackPort: number) => prepareMicrosoftOAuth({ ...options, callbackPort });
  return attempt(
    async () => exchange(await authorizeInBrowser(options, prepare)),
    'Unknown error during Microsoft OAuth',
  );
}
