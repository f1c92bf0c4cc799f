import type { OAuthTokens } from '../../auth/oauth-flow.ts';
import { refreshGenericOAuthToken } from '../../auth/source-oauth/generic.ts';
import { refreshGoogleToken } from '../../auth/source-oauth/google.ts';
import { refreshMcpTokens, requireMetadata } from '../../auth/source-oauth/mcp.ts';
import { refreshMicrosoftToken } from '../../auth/source-oauth/microsoft.ts';
import { refreshSlackToken } from '../../auth/source-oauth/slack.ts';
import type { StoredCredential } from '../../credentials/types.ts';
import { mayReceive } from '../../utils/network/server-of.ts';
import { ADDRESS_CHANGED, hasRenewEndpoint, type FolderSourceConfig } from '../types.ts';
import { refreshApiRenew } from './renew.ts';

/** A refresh that can't even be asked for; its text is the whole reason. */
export class IncompleteSignInError extends Error {}

/** Asks whoever issued the token for a new one. Null when the source has no way to; throws when it is refused. */
export async function requestFreshTokens(
  config: FolderSourceConfig,
  stored: StoredCredential,
): Promise<OAuthTokens | null> {
  const { type, provider, api, mcp } = config;
  const { refreshToken, clientId, clientSecret } = stored;
  if (api && hasRenewEndpoint({ config })) return refreshApiRenew(api, stored);
  if (!refreshToken) return null;
  if (provider === 'google') return refreshGoogleToken(refreshToken, clientId, clientSecret);
  if (provider === 'slack') return refreshSlackToken(refreshToken, clientId);
  if (provider === 'microsoft') return refreshMicrosoftToken(refreshToken);
  if (type === 'mcp') return mcp?.url ? refreshMcp(mcp.url, refreshToken, stored) : null;
  if (type !== 'api' || api?.authType !== 'oauth') return null;
  const { oauth, baseUrl } = api;
  if (!oauth?.tokenUrl) return baseUrl && clientId ? refreshMcp(baseUrl, refreshToken, stored) : null;
  const secret = clientSecret || oauth.clientSecret;
  return refreshGenericOAuthToken(refreshToken, oauth.tokenUrl, clientId || oauth.clientId, secret);
}

/** A server may come to name another one for its sign-ins, which must not get the tokens of the first. */
async function refreshMcp(url: string, refreshToken: string, stored: StoredCredential): Promise<OAuthTokens> {
  const { clientId, clientSecret, clientAuthMethod, tokenEndpoint } = stored;
  if (!clientId) throw new IncompleteSignInError('Missing clientId for token refresh');
  const { token_endpoint: endpoint } = await requireMetadata(url);
  if (!mayReceive([endpoint], [tokenEndpoint ?? endpoint])) throw new IncompleteSignInError(ADDRESS_CHANGED);
  return refreshMcpTokens(endpoint, refreshToken, { clientId, clientSecret, clientAuthMethod });
}
