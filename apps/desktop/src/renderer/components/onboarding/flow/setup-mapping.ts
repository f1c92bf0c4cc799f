import {
  connectionModelId,
  type LlmConnection,
  type LlmConnectionWithStatus,
} from '@velto/shared/config/llm/llm-connections';
import type { LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import type {
  ApiKeyInitialValues,
  ApiKeyMethod,
  ApiKeySubmitData,
  ApiSetupMethod,
  ProviderChoice,
} from '../records.ts';

export const CHOICE_TO_METHOD: Readonly<Record<ProviderChoice, ApiSetupMethod>> = {
  claude: 'claude_oauth',
  chatgpt: 'pi_chatgpt_oauth',
  copilot: 'pi_copilot_oauth',
  grok: 'pi_xai_oauth',
  kimi: 'pi_kimi_oauth',
  cursor: 'cursor_cli',
  api_key: 'pi_api_key',
  local: 'anthropic_api_key',
};

/** Each also names the template from which the server makes the connection. */
export const BASE_SLUG_FOR_METHOD: Readonly<Record<ApiSetupMethod, string>> = {
  anthropic_api_key: 'anthropic-api',
  claude_oauth: 'claude-max',
  pi_chatgpt_oauth: 'chatgpt-plus',
  pi_copilot_oauth: 'github-copilot',
  pi_xai_oauth: 'grok-x',
  pi_kimi_oauth: 'kimi-code',
  cursor_cli: 'cursor-cli',
  pi_api_key: 'pi-api-key',
};

export const isApiKeyMethod = (method: ApiSetupMethod): method is ApiKeyMethod =>
  method === 'anthropic_api_key' || method === 'pi_api_key';

export function resolveSlugForMethod(
  method: ApiSetupMethod,
  editingSlug: string | null | undefined,
  existingSlugs: ReadonlySet<string>,
): string {
  if (editingSlug) return editingSlug;
  const base = BASE_SLUG_FOR_METHOD[method];
  let slug = base;
  for (let number = 2; existingSlugs.has(slug); number++) slug = `${base}-${number}`;
  return slug;
}

export type SetupOptions = Omit<ApiKeySubmitData, 'apiKey' | 'models'> &
  Pick<LlmConnectionSetup, 'credential' | 'models' | 'oauthIdentity' | 'anthropicAuthType'>;

export function apiSetupMethodToConnectionSetup(
  method: ApiSetupMethod,
  options: SetupOptions,
  slug: string,
): LlmConnectionSetup {
  const { credential, models, customEndpoint, connectionDefaultModel: defaultModel } = options;
  // Null, not absent: an absent address keeps the stored one, and the new key would go to the old server.
  const withKey = { slug, credential, baseUrl: options.baseUrl ?? null, defaultModel, models, customEndpoint };
  switch (method) {
    case 'anthropic_api_key':
      return withKey;
    case 'pi_api_key': {
      const { piAuthProvider, modelSelectionMode, iamCredentials, awsRegion, bedrockAuthMethod } = options;
      return { ...withKey, piAuthProvider, modelSelectionMode, iamCredentials, awsRegion, bedrockAuthMethod };
    }
    case 'claude_oauth':
      return { slug, credential, oauthIdentity: options.oauthIdentity, anthropicAuthType: options.anthropicAuthType };
    case 'cursor_cli':
      return { slug };
    default:
      return { slug, credential };
  }
}

const SIGN_IN_METHODS = new Map<string | undefined, ApiSetupMethod>([
  ['openai-codex', 'pi_chatgpt_oauth'],
  ['openai', 'pi_chatgpt_oauth'],
  ['github-copilot', 'pi_copilot_oauth'],
  ['xai', 'pi_xai_oauth'],
  ['kimi-coding', 'pi_kimi_oauth'],
]);

/** The way in which a stored connection gets a new key or sign-in. */
export function getSetupMethodForConnection({ providerType, authType, piAuthProvider }: LlmConnection): ApiSetupMethod {
  if (providerType === 'cursor') return 'cursor_cli';
  if (providerType === 'anthropic') return authType === 'oauth' ? 'claude_oauth' : 'anthropic_api_key';
  return (authType === 'oauth' && SIGN_IN_METHODS.get(piAuthProvider)) || 'pi_api_key';
}

/** What the key form of a stored connection begins with. The key itself never comes back into a page. */
export function getEditInitialValues(connection: LlmConnectionWithStatus): ApiKeyInitialValues {
  const { baseUrl, customEndpoint, defaultModel, piAuthProvider } = connection;
  const models = (connection.models ?? []).map(connectionModelId).filter(Boolean);
  const followsProvider = connection.modelSelectionMode === 'automaticallySyncedFromProvider';
  // The first of the typed models becomes the default, and the provider's list begins with any.
  const typed = followsProvider && defaultModel ? [...new Set([defaultModel, ...models])] : models;
  return {
    baseUrl,
    connectionDefaultModel: typed.join(', ') || defaultModel,
    activePreset: customEndpoint && baseUrl?.trim() ? 'custom' : piAuthProvider,
    // A list that follows the provider is no choice of tiers: only its default was chosen.
    models: followsProvider ? [defaultModel ?? ''] : models,
    customApi: customEndpoint?.api,
    awsRegion: connection.awsRegion,
    hasStoredKey: connection.isAuthenticated && connection.authType !== 'none',
    bedrockAuthMethod: connection.authType === 'environment' ? 'environment' : undefined,
  };
}
