/** Start-up migrations of connections whose provider type, or whole form, is from an older version. */
import {
  connectionModelId,
  getDefaultModelsForConnection,
  isValidProviderAuthCombination,
  type ConnectionModel,
  type LlmAuthType,
  type LlmConnection,
  type LlmProviderType,
} from './llm-connections.ts';
import type { LegacyConfig, LegacyConnection } from './legacy-types.ts';
import { getModelProvider, toBedrockNativeId } from '../models.ts';

/**
 * These fields follow from the old `authType` alone. The models, the creation time, the address
 * and the default model depend on the file or the clock, so `createFirstConnection` adds them.
 */
type FirstConnection = Pick<
  LlmConnection,
  'slug' | 'name' | 'providerType' | 'authType' | 'piAuthProvider' | 'modelSelectionMode' | 'customEndpoint'
>;

/**
 * Connections made here are marked as synced with their provider, so their model list does not
 * count as the user's own choice.
 */
const viaPi = (slug: string, name: string, authType: LlmAuthType, piAuthProvider: string): FirstConnection => ({
  slug,
  name,
  providerType: 'pi',
  authType,
  piAuthProvider,
  modelSelectionMode: 'automaticallySyncedFromProvider',
});

/** What the single setting `authType` stood for. */
const FIRST_CONNECTIONS: Readonly<Record<string, FirstConnection>> = {
  oauth_token: { slug: 'claude-max', name: 'Claude Max', providerType: 'anthropic', authType: 'oauth' },
  codex_oauth: viaPi('codex', 'ChatGPT Plus (via Pi)', 'oauth', 'openai-codex'),
  codex_api_key: viaPi('codex-api', 'OpenAI API (via Pi)', 'api_key', 'openai'),
  api_key: { slug: 'anthropic-api', name: 'Anthropic (API Key)', providerType: 'anthropic', authType: 'api_key' },
};

/**
 * It shares the slug `anthropic-api` with the plain API key entry, so `migrateLegacyCredentials`
 * can store the old key under one slug, whichever of the two was created.
 */
const FIRST_ENDPOINT: FirstConnection = {
  slug: 'anthropic-api',
  name: 'Custom Anthropic-Compatible',
  providerType: 'pi_compat',
  authType: 'api_key_with_endpoint',
  customEndpoint: { api: 'anthropic-messages' },
};

/** Gives a file from before there were connections its list, with the connection that its settings describe. */
export function createFirstConnection(config: LegacyConfig): void {
  // The list is set before the early returns. A file without a known `authType` still ends up with
  // an empty list, and so counts as migrated at the next start.
  config.llmConnections = [];
  const { authType, anthropicBaseUrl, customModel } = config;
  // `Object.hasOwn` keeps a value such as `toString` from finding something on the prototype, and
  // it is what makes the `!` below hold.
  if (!authType || !Object.hasOwn(FIRST_CONNECTIONS, authType)) return;
  // A base URL changes the provider type only for `api_key`. With `oauth_token` the type stays
  // `anthropic`, though the URL is still copied into the connection.
  const first = authType === 'api_key' && anthropicBaseUrl ? FIRST_ENDPOINT : FIRST_CONNECTIONS[authType]!;
  const { slug, providerType } = first;
  if (!isValidProviderAuthCombination(providerType, first.authType)) {
    console.warn(
      `[config] Legacy migration created invalid provider/auth combination: providerType=${providerType}, ` +
        `authType=${first.authType} (slug: ${slug}). Skipping migration for this connection.`,
    );
    return;
  }
  // The spread copies the shared table entry instead of changing it. An empty or absent URL or
  // model adds no key at all. A `customModel` is taken over as written, even if retired:
  // `claude-opus-4-6` lands in `defaultModel` here and a later step replaces it.
  config.llmConnections.push({
    ...first,
    models: getDefaultModelsForConnection(providerType, first.piAuthProvider),
    createdAt: Date.now(),
    ...(anthropicBaseUrl && { baseUrl: anthropicBaseUrl }),
    ...(customModel && { defaultModel: customModel }),
  });
  // Set only after the push, so the default names a connection that is in the list.
  config.defaultLlmConnection = slug;
}

/** The old settings have become connections; the old default model is kept for the connection it belongs to. */
export function removeLegacyKeys(config: LegacyConfig): void {
  // Example: `claude-sonnet-5` becomes `modelDefaults.anthropic`. An entry for the same provider
  // is overwritten and the others stay. A model whose provider is not known is filed under
  // `anthropic`.
  if (config.model) {
    const provider = getModelProvider(config.model) ?? 'anthropic';
    config.modelDefaults = { ...config.modelDefaults, [provider]: config.model };
  }
  // This must come after `createFirstConnection` and the block above have read the keys. Once they
  // are gone, a further pass changes nothing here.
  for (const key of ['authType', 'anthropicBaseUrl', 'customModel', 'model'] as const) delete config[key];
}

/**
 * Returns what has to change for the move to Pi, or undefined for a connection to leave alone,
 * such as `openai` with the authentication `none`. Without a `name` in the result, as for
 * `openai_compat`, the connection keeps its own.
 */
function piReplacement({ providerType, authType }: LegacyConnection): Partial<LegacyConnection> | undefined {
  if (providerType === 'openai' && authType === 'oauth') {
    return { piAuthProvider: 'openai-codex', name: 'ChatGPT Plus (via Pi)' };
  }
  if (providerType === 'openai' && (authType === 'api_key' || authType === 'api_key_with_endpoint')) {
    return { piAuthProvider: 'openai', name: 'OpenAI API (via Pi)' };
  }
  if (providerType === 'openai_compat') return { piAuthProvider: 'openai' };
  if (providerType === 'copilot') return { piAuthProvider: 'github-copilot', name: 'GitHub Copilot (via Pi)' };
  return undefined;
}

/** The models are dropped with the old backend; the backfill gives the connection its provider's own. */
export function migrateCodexCopilotToPi(config: LegacyConfig): void {
  for (const connection of config.llmConnections ?? []) {
    const replacement = piReplacement(connection);
    if (!replacement) continue;
    // The new provider type also makes the step repeatable, since `piReplacement` finds nothing to
    // do for `pi`.
    Object.assign(connection, replacement, { providerType: 'pi' });
    delete connection.codexPath;
    delete connection.defaultModel;
    delete connection.models;
  }
  if (config.openaiVariant) delete config.openaiVariant;
}

export function migrateModelDefaultsToConnections(config: LegacyConfig): void {
  const { modelDefaults, llmConnections: connections } = config;
  // Without a list of connections the defaults stay in the file, as there is nothing to hand them
  // to.
  if (!modelDefaults || !connections) return;
  const applicationDefault = connections.find(({ slug }) => slug === config.defaultLlmConnection);
  // The application's default connection goes first, so with several Anthropic connections the old
  // default model lands on the one in use. Otherwise the first Anthropic connection in the list
  // gets it.
  const anthropic =
    applicationDefault?.providerType === 'anthropic'
      ? applicationDefault
      : connections.find(({ providerType }) => providerType === 'anthropic');
  const openai = connections.find(({ providerType }) => providerType === 'openai' || providerType === 'openai_compat');
  if (modelDefaults.anthropic && anthropic) anthropic.defaultModel = modelDefaults.anthropic;
  if (modelDefaults.openai && openai) openai.defaultModel = modelDefaults.openai;
  // Removed even if no connection took a value. Were it kept, each start would overwrite a model
  // that the user has chosen since.
  delete config.modelDefaults;
}

/**
 * The prefix is taken off for the conversion and put back after it, so an id keeps the form, with
 * or without `pi/`, in which it was stored.
 */
const normalizePiBedrockId = (id: string): string =>
  id.startsWith('pi/') ? `pi/${toBedrockNativeId(id.slice('pi/'.length))}` : toBedrockNativeId(id);

/**
 * Runs again on each pass for a Bedrock connection, so the ids settle only because converting a
 * native id a second time must give the same id.
 */
function writeBedrockIds(connection: LegacyConnection): void {
  // Text entries stay text. An object is copied with the new id, so its other fields survive and
  // the original is not changed.
  const rewrite = (model: ConnectionModel) =>
    typeof model === 'string'
      ? normalizePiBedrockId(model)
      : { ...model, id: normalizePiBedrockId(connectionModelId(model)) };
  if (connection.defaultModel) connection.defaultModel = normalizePiBedrockId(connection.defaultModel);
  if (connection.models) connection.models = connection.models.map(rewrite);
}

export function migrateLegacyProviderTypes(config: LegacyConfig): void {
  for (const connection of config.llmConnections ?? []) {
    if (connection.providerType === 'bedrock') {
      // A provider that is already recorded wins; the default fills only an empty one.
      connection.piAuthProvider ||= 'amazon-bedrock';
      connection.providerType = 'pi';
      writeBedrockIds(connection);
    } else if (connection.providerType === 'vertex') {
      // Only the two provider fields change, so an `authType` such as `service_account_file` is
      // kept.
      Object.assign(connection, { providerType: 'pi', piAuthProvider: 'google-vertex' });
    } else if (connection.providerType === 'anthropic_compat') {
      Object.assign(connection, { providerType: 'pi_compat', customEndpoint: { api: 'anthropic-messages' } });
    } else if (connection.providerType === 'pi' && connection.piAuthProvider === 'amazon-bedrock') {
      // Connections that were moved to Pi earlier may still hold ids in the old form, so these are
      // rewritten too.
      writeBedrockIds(connection);
    }
  }
}

/** "Velto Backend (OpenAI)" as "OpenAI". */
export function migrateVeltoBackendConnectionNames(config: LegacyConfig): void {
  for (const connection of config.llmConnections ?? []) {
    // The anchors demand that the whole name has this form. `Velto Backend ( Groq )` gives `Groq`
    // after the trim; with only spaces in the brackets the result is empty and the name stays.
    const name = /^Velto Backend \((.+)\)$/.exec(connection.name ?? '')?.[1]?.trim();
    if (name) connection.name = name;
  }
}

const CONNECTION_TYPES: Readonly<Record<string, LlmProviderType>> = {
  anthropic: 'anthropic',
  openai: 'pi',
  copilot: 'pi',
  cursor: 'cursor',
};

/**
 * An own endpoint outweighs the type: `openai` with one gives `pi_compat`, without one `pi`. A
 * type that is not in the table becomes `anthropic`.
 */
const migrateConnectionType = (type: string, hasCustomEndpoint: boolean): LlmProviderType =>
  hasCustomEndpoint ? 'pi_compat' : (CONNECTION_TYPES[type] ?? 'anthropic');

/**
 * The order of the checks decides. `none` survives even with an endpoint, while `oauth` with an
 * endpoint turns into `api_key_with_endpoint`. A value that is not recognised counts as an API
 * key.
 */
function migrateAuthType(authType: string, hasCustomEndpoint: boolean): LlmAuthType {
  if (authType === 'none') return 'none';
  if (hasCustomEndpoint) return 'api_key_with_endpoint';
  return authType === 'oauth' || authType === 'oauth_token' ? 'oauth' : 'api_key';
}

/** A connection of the oldest shape, which knew a `type` and no provider type. */
interface OldestConnection {
  slug: string;
  name: string;
  type: string;
  authType: string;
  createdAt: number;
  baseUrl?: string;
  models?: ConnectionModel[];
  defaultModel?: string;
  lastUsedAt?: number;
}

export function migrateLlmConnection(legacy: OldestConnection): LlmConnection {
  const { slug, name, type, baseUrl, models, defaultModel, createdAt, lastUsedAt } = legacy;
  // An Anthropic record with a base URL does not count as a custom endpoint. It stays `anthropic`
  // with its plain authentication type, and the URL is carried over.
  const hasCustomEndpoint = Boolean(baseUrl) && type !== 'anthropic';
  const providerType = migrateConnectionType(type, hasCustomEndpoint);
  const authType = migrateAuthType(legacy.authType, hasCustomEndpoint);
  return { slug, name, providerType, type, authType, baseUrl, models, defaultModel, createdAt, lastUsedAt };
}
