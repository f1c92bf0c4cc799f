import { say, tellFailure } from '../../../i18n/say.ts';
import { getValidClaudeOAuthToken } from '../../../auth/claude-token.ts';
import type { LlmConnection } from '../../../config/llm/llm-connections.ts';
import { getNetworkProxySettings } from '../../../config/proxy.ts';
import { validateAnthropicConnection } from '../../claude/connection-validation.ts';
import type { CredentialManager } from '../../../credentials/manager.ts';
import { getProxyForUrl } from '../../../interceptor/proxy.ts';
import { applyAnthropicRuntimeBootstrap } from '../runtime-paths.ts';
import { DEFAULT_BASE_URL, fetchAnthropicModels } from './anthropic-models.ts';
import type { BackendDriver, ConnectionCheckResult } from './types.ts';

/** Local servers want some key, whatever it is. */
const PLACEHOLDER_KEY = 'none';

const NO_NETWORK = ['EAI_AGAIN', 'ENETUNREACH', 'ENOTFOUND'];

/** Without a network, Claude's program asks its makers for their settings for twenty seconds before it says so. */
async function findOffline(baseUrl: string | undefined): Promise<ConnectionCheckResult | null> {
  // A proxy may be the one way out, and this process need not use the one of the environment or of the settings.
  if (baseUrl || getProxyForUrl(DEFAULT_BASE_URL) || getNetworkProxySettings()?.enabled) return null;
  const request = fetch(DEFAULT_BASE_URL, { method: 'HEAD', signal: AbortSignal.timeout(3000) });
  const failure = await request.then(
    () => undefined,
    (error: Error) => error.cause as NodeJS.ErrnoException | undefined,
  );
  if (!NO_NETWORK.includes(failure?.code ?? '')) return null;
  return tellFailure(say('engine.networkError.unreachable'));
}

async function checkSignIn(slug: string): Promise<ConnectionCheckResult> {
  const { accessToken, migrationRequired, unreachable } = await getValidClaudeOAuthToken(slug);
  // The token may have been revoked since, which only a question would tell.
  if (accessToken) return { success: true, isUntried: true };
  const error = migrationRequired?.message ?? unreachable ?? say('engine.connection.expired').words;
  return { success: false, error };
}

type Secret = { apiKey?: string; oauthToken?: string; baseUrl?: string } | { error: string };

async function readSecret(slug: string, connection: LlmConnection, manager: CredentialManager): Promise<Secret> {
  const missing = { error: 'Could not retrieve credentials' };
  if (connection.authType === 'none') return { apiKey: PLACEHOLDER_KEY };
  if (connection.authType === 'environment') {
    const apiKey = process.env.ANTHROPIC_API_KEY;
    // The agents of this connection take the address from the environment too, and the key was given for that one.
    const baseUrl = process.env.ANTHROPIC_BASE_URL;
    return apiKey
      ? { apiKey, ...(baseUrl && { baseUrl }) }
      : { error: 'ANTHROPIC_API_KEY environment variable not set' };
  }
  const stored = await manager.getLlmApiKey(slug);
  if (!stored) return missing;
  return connection.authType === 'bearer_token' ? { oauthToken: stored } : { apiKey: stored };
}

export const anthropicDriver: BackendDriver = {
  provider: 'anthropic',
  initializeHostRuntime: ({ hostRuntime, resolvedPaths }) =>
    applyAnthropicRuntimeBootstrap(hostRuntime, resolvedPaths, { strict: false }),
  prepareRuntime: ({ hostRuntime, resolvedPaths }) => applyAnthropicRuntimeBootstrap(hostRuntime, resolvedPaths),
  buildRuntime: () => ({}),
  fetchModels: fetchAnthropicModels,
  async validateStoredConnection({ slug, connection, credentialManager }) {
    if (connection.providerType === 'anthropic' && connection.authType === 'oauth') return checkSignIn(slug);
    const secret = await readSecret(slug, connection, credentialManager);
    if ('error' in secret) return { success: false, error: secret.error };
    const check = { model: connection.defaultModel, baseUrl: connection.baseUrl || undefined, ...secret };
    return (await findOffline(check.baseUrl)) ?? validateAnthropicConnection(check);
  },
  testConnection: ({ baseUrl }) => findOffline(baseUrl),
};
