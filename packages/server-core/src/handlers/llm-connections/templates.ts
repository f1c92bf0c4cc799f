/*
 * Holds the presets for built-in connections and builds a full connection record from a slug. The
 * slug selects a preset, directly or after a trailing number is cut off, and an address may switch
 * it to its variant for custom servers. Models, default model and mid-stream behavior are then
 * derived from the resulting provider, not from the preset's name. The record is returned to the
 * caller and not stored here.
 */
import {
  defaultMidStreamBehavior,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  type LlmAuthType,
  type LlmConnection,
  type LlmProviderType,
} from '@velto/shared/config/llm/llm-connections';

interface ConnectionKind {
  name: string;
  providerType: LlmProviderType;
  authType: LlmAuthType;
  piAuthProvider?: string;
}

interface ConnectionTemplate extends ConnectionKind {
  /** What differs when the connection is made for an address of the user's own. */
  withBaseUrl?: Partial<ConnectionKind>;
}

/** One for each way of setting up that a window offers; a connection's slug names the template that it came from. */
export const BUILT_IN_CONNECTION_TEMPLATES: Readonly<Record<string, ConnectionTemplate>> = {
  'anthropic-api': {
    name: 'Anthropic (API Key)',
    providerType: 'anthropic',
    authType: 'api_key',
    withBaseUrl: {
      name: 'Custom Anthropic-Compatible',
      providerType: 'pi_compat',
      authType: 'api_key_with_endpoint',
    },
  },
  'claude-max': { name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' },
  'chatgpt-plus': { name: 'ChatGPT Plus', providerType: 'pi', authType: 'oauth', piAuthProvider: 'openai-codex' },
  'github-copilot': {
    name: 'GitHub Copilot',
    providerType: 'pi',
    authType: 'oauth',
    piAuthProvider: 'github-copilot',
  },
  'grok-x': { name: 'Grok', providerType: 'pi', authType: 'oauth', piAuthProvider: 'xai' },
  'kimi-code': { name: 'Kimi Code', providerType: 'pi', authType: 'oauth', piAuthProvider: 'kimi-coding' },
  'cursor-cli': { name: 'Cursor', providerType: 'cursor', authType: 'none' },
  'pi-api-key': { name: 'API Key', providerType: 'pi', authType: 'api_key' },
};

/**
 * A plain lookup with a slug such as "constructor" would find what the object inherits. The
 * own-property check makes it undefined instead.
 */
const template = (slug: string): ConnectionTemplate | undefined =>
  Object.hasOwn(BUILT_IN_CONNECTION_TEMPLATES, slug) ? BUILT_IN_CONNECTION_TEMPLATES[slug] : undefined;

export function createBuiltInConnection(slug: string, baseUrl?: string): LlmConnection {
  // Splits "claude-max-2" into "claude-max" and "2", which yields the name "Claude Max 2". Without
  // a trailing number the pattern doesn't match, and the defaults keep the whole slug and an empty
  // number.
  const [, baseSlug = slug, number = ''] = /^(.*)-(\d+)$/.exec(slug) ?? [];
  // The whole slug goes first, so a template whose own key ends in a number would win over the
  // shortened one and keep its plain name.
  const found = template(slug) ?? template(baseSlug);
  if (!found) {
    throw new Error(
      `Unknown built-in connection slug: ${slug}. Custom connections should be created through settings.`,
    );
  }
  const { withBaseUrl, ...plain } = found;
  // The variant overrides just the fields that it names. For "anthropic-api" an address changes
  // the provider type from anthropic to pi_compat, while a template without a variant stays as it
  // is. The address itself doesn't go into the record.
  const { name, providerType, authType, piAuthProvider } = { ...plain, ...(baseUrl ? withBaseUrl : undefined) };
  return {
    slug,
    name: number && !template(slug) ? `${name} ${number}` : name,
    providerType,
    authType,
    models: getDefaultModelsForConnection(providerType, piAuthProvider),
    defaultModel: getDefaultModelForConnection(providerType, piAuthProvider),
    modelSelectionMode: providerType === 'pi' ? 'automaticallySyncedFromProvider' : undefined,
    piAuthProvider,
    midStreamBehavior: defaultMidStreamBehavior(providerType),
    createdAt: Date.now(),
  };
}
