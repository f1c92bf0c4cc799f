import type { ModelFetchCredentials } from '@velto/shared/agent/backend/drivers/types';
import { getValidClaudeOAuthToken } from '@velto/shared/auth/claude-token';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { isAnthropicProvider } from '@velto/shared/config/llm/llm-connections';
import { getCredentialManager } from '@velto/shared/credentials/manager';

/** The secrets with which a provider is asked for a connection's models. */
export async function readModelCredentials(slug: string): Promise<ModelFetchCredentials> {
  const manager = getCredentialManager();
  const apiKey = (await manager.getLlmApiKey(slug)) ?? undefined;
  const connection = getLlmConnection(slug);
  // A pasted access token is kept like a key, but the provider refuses it as one.
  if (connection?.authType === 'bearer_token') return { oauthAccessToken: apiKey };
  if (connection?.authType !== 'oauth') return { apiKey };
  if (isAnthropicProvider(connection.providerType)) {
    // The stored token lives for hours, the list is asked for all day.
    return { oauthAccessToken: (await getValidClaudeOAuthToken(slug)).accessToken ?? undefined };
  }
  const tokens = await manager.getLlmOAuth(slug);
  return { oauthAccessToken: tokens?.accessToken, oauthRefreshToken: tokens?.refreshToken };
}
