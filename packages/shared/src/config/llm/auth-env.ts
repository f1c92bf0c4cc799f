/** How the Claude backend gets a connection's credential: through environment variables. Main process only. */
import { say } from '../../i18n/say.ts';
import type { CredentialManager } from '../../credentials/manager.ts';
import { isAnthropicProvider, type LlmConnection } from './llm-connections.ts';

/** Variables that would send the agent to Bedrock instead of the connection's own endpoint. */
export const CLAUDE_BEDROCK_ROUTING_ENV_KEYS = [
  'CLAUDE_CODE_USE_BEDROCK',
  'AWS_BEARER_TOKEN_BEDROCK',
  'ANTHROPIC_BEDROCK_BASE_URL',
] as const;

export const MANAGED_ANTHROPIC_AUTH_ENV_KEYS = [
  'ANTHROPIC_API_KEY',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  ...CLAUDE_BEDROCK_ROUTING_ENV_KEYS,
  'AWS_REGION',
  'AWS_ACCESS_KEY_ID',
  'AWS_SECRET_ACCESS_KEY',
  'AWS_SESSION_TOKEN',
] as const;

const routingKeys: ReadonlySet<string> = new Set(CLAUDE_BEDROCK_ROUTING_ENV_KEYS);

/** What the process was started with; routing to Bedrock is never taken over. */
const MANAGED_ANTHROPIC_AUTH_ENV_BASELINE: ReadonlyMap<string, string | undefined> = new Map(
  MANAGED_ANTHROPIC_AUTH_ENV_KEYS.map((key) => [key, routingKeys.has(key) ? undefined : process.env[key]]),
);

export function resetManagedAnthropicAuthEnvVars(): void {
  for (const [key, value] of MANAGED_ANTHROPIC_AUTH_ENV_BASELINE) {
    if (value === undefined) delete process.env[key];
    else process.env[key] = value;
  }
}

export function clearClaudeBedrockRoutingEnvVars(): void {
  for (const key of CLAUDE_BEDROCK_ROUTING_ENV_KEYS) delete process.env[key];
}

/**
 * Everything that tells the executable where to send a conversation, or in whose name, and the models of that server:
 * another one may not know them, and sub-agents would fail there.
 */
export const CLAUDE_ROUTING_ENV_KEYS = [
  'ANTHROPIC_API_KEY',
  'ANTHROPIC_AUTH_TOKEN',
  'ANTHROPIC_BASE_URL',
  'ANTHROPIC_CUSTOM_HEADERS',
  'ANTHROPIC_DEFAULT_FABLE_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_FEDERATION_RULE_ID',
  'ANTHROPIC_IDENTITY_TOKEN',
  'ANTHROPIC_IDENTITY_TOKEN_FILE',
  'ANTHROPIC_PROFILE',
  'ANTHROPIC_UNIX_SOCKET',
  'CLAUDE_CODE_API_KEY_FILE_DESCRIPTOR',
  'CLAUDE_CODE_CLIENT_DATA_URL',
  'CLAUDE_CODE_CUSTOM_OAUTH_URL',
  'CLAUDE_CODE_EXTRA_BODY',
  'CLAUDE_CODE_EXTRA_METADATA',
  'CLAUDE_CODE_OAUTH_REFRESH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN',
  'CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR',
  'CLAUDE_CODE_SUBAGENT_MODEL',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
  'CLAUDE_CODE_USE_ANTHROPIC_GOOGLE_CLOUD',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_GATEWAY',
  'CLAUDE_CODE_USE_MANTLE',
  'CLAUDE_CODE_USE_VERTEX',
] as const;

/** Makes the executable take its credentials from its environment, not from a settings file or a sign-in of its own. */
export const HOST_MANAGED = { CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST: '1' };

/**
 * The one way of credentials into the environment of an agent, a single question or a test. Whatever else routes is
 * taken out: an address from the user's shell would get this key, and a token from there would go to this address.
 */
export function withCredentials(env: Record<string, string>, own: Record<string, string>): Record<string, string> {
  const cleared = { ...env };
  for (const name of CLAUDE_ROUTING_ENV_KEYS) delete cleared[name];
  return { ...cleared, ...HOST_MANAGED, ...own };
}

interface ResolvedAuthEnv {
  envVars: Record<string, string>;
  success: boolean;
  warning?: string;
}

type ClaudeTokenSource = (slug: string) => Promise<{ accessToken?: string | null; unreachable?: string }>;

type MissingSecret = 'engine.connection.noKey' | 'engine.connection.noToken' | 'engine.connection.noSignIn';

/**
 * The variables that carry a connection's credential. Each agent passes its own to its subprocess: written into
 * the process environment, they would reach whichever agent starts next.
 */
export async function resolveAuthEnvVars(
  connection: Pick<LlmConnection, 'providerType' | 'authType' | 'baseUrl'>,
  slug: string,
  credentials: Pick<CredentialManager, 'getLlmApiKey'>,
  getValidOAuthToken: ClaudeTokenSource,
): Promise<ResolvedAuthEnv> {
  const envVars: Record<string, string> = {};
  if (!isAnthropicProvider(connection.providerType)) return { envVars, success: true };
  if (connection.baseUrl) envVars.ANTHROPIC_BASE_URL = connection.baseUrl;

  const carry = (name: string, secret: string | null | undefined, missing: MissingSecret): ResolvedAuthEnv =>
    secret
      ? { envVars: { ...envVars, [name]: secret }, success: true }
      : { envVars, success: false, warning: say(missing, { connection: slug }).words };

  switch (connection.authType) {
    case 'api_key':
    case 'api_key_with_endpoint': {
      // The agent refuses to start without any key, also for a server that asks for none.
      const key = (await credentials.getLlmApiKey(slug)) ?? (connection.baseUrl ? 'not-needed' : null);
      return carry('ANTHROPIC_API_KEY', key, 'engine.connection.noKey');
    }
    case 'bearer_token':
      return carry('CLAUDE_CODE_OAUTH_TOKEN', await credentials.getLlmApiKey(slug), 'engine.connection.noToken');
    case 'oauth': {
      const { accessToken, unreachable } = await getValidOAuthToken(slug);
      // Without a network, nobody has to sign in again.
      if (!accessToken && unreachable) return { envVars, success: false, warning: unreachable };
      return carry('CLAUDE_CODE_OAUTH_TOKEN', accessToken, 'engine.connection.noSignIn');
    }
    default:
      return { envVars, success: true };
  }
}
