/** Start-up migrations of model lists and default models. */
import { debug } from '../../utils/debug.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../workspaces/config.ts';
import {
  connectionModelId,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  isCustomEndpoint,
  modelSetEquals,
  type ConnectionModel,
  type ModelSelectionMode,
} from './llm-connections.ts';
import type { LegacyConfig, LegacyConnection } from './legacy-types.ts';
import { getModelById, getModelDisplayName, normalizeDeprecatedModelId, toBedrockNativeId } from '../models.ts';

/** Where retired and older Opus ids move to. */
const OPUS_DEFAULT_ID = 'claude-opus-4-8';
/** For providers that do not list it. */
const OPUS_FALLBACK_ID = 'claude-opus-4-7';
const SONNET_45 = 'claude-sonnet-4-5-20250929';
const SONNET_46 = 'claude-sonnet-4-6';

/**
 * There, as behind a proxy, users name what our list lacks: a profile of their account, or a model of this week that is
 * handed through from another provider.
 */
const OFFER_UNLISTED_MODELS: ReadonlySet<string> = new Set([
  'amazon-bedrock',
  'huggingface',
  'openrouter',
  'vercel-ai-gateway',
]);

const defaultIdsOf = ({ providerType, piAuthProvider }: LegacyConnection): string[] =>
  getDefaultModelsForConnection(providerType, piAuthProvider).map((model) => model.id);

const modelIds = (connection: Pick<LegacyConnection, 'models'>) => (connection.models ?? []).map(connectionModelId);

/** A ChatGPT sign-in needs no key, so a connection with one reaches the provider's API. */
export const shouldRepairPiApiKeyCodexProvider = (connection: LegacyConnection): boolean =>
  connection.providerType === 'pi' && connection.piAuthProvider === 'openai-codex' && connection.authType === 'api_key';

export const shouldMigratePiOpenAiProvider = (connection: LegacyConnection): boolean =>
  connection.providerType === 'pi' &&
  connection.piAuthProvider === 'openai' &&
  connection.authType === 'oauth' &&
  !connection.baseUrl?.trim();

/** Whether a list from before there were modes is the provider's own or the user's choice. */
export function inferModelSelectionMode(
  connection: Pick<LegacyConnection, 'models'>,
  providerDefaultIds: readonly string[],
): ModelSelectionMode {
  const ids = modelIds(connection);
  const isProviders = ids.length === 0 || modelSetEquals(ids, providerDefaultIds);
  return isProviders ? 'automaticallySyncedFromProvider' : 'userDefined3Tier';
}

export function backfillAllConnectionModels(config: LegacyConfig): void {
  for (const connection of config.llmConnections ?? []) backfillModels(connection);
}

function backfillModels(connection: LegacyConnection): void {
  if (shouldRepairPiApiKeyCodexProvider(connection)) connection.piAuthProvider = 'openai';
  else if (shouldMigratePiOpenAiProvider(connection)) connection.piAuthProvider = 'openai-codex';

  const { providerType, piAuthProvider } = connection;
  if (isCustomEndpoint(connection) && connection.defaultModel) return;
  const defaults = getDefaultModelsForConnection(providerType, piAuthProvider);
  const defaultIds = defaults.map((model) => model.id);
  if (providerType === 'pi' && piAuthProvider) backfillPiModels(connection, defaults, defaultIds);
  if (!connection.models?.length && defaults.length > 0) connection.models = defaults;
  if (isStaleCatalogueCopy(connection, defaultIds)) connection.models = defaults;

  connection.defaultModel ||= getDefaultModelForConnection(providerType, piAuthProvider);
  if (!connection.defaultModel) delete connection.defaultModel;
  const ids = modelIds(connection);
  if (connection.defaultModel && ids.length > 0 && !ids.includes(connection.defaultModel)) {
    connection.defaultModel = ids[0];
  }
}

function backfillPiModels(connection: LegacyConnection, defaults: ConnectionModel[], defaultIds: string[]): void {
  const { slug, piAuthProvider, modelSelectionMode: storedMode } = connection;
  const mode =
    piAuthProvider === 'github-copilot'
      ? 'automaticallySyncedFromProvider'
      : (storedMode ?? inferModelSelectionMode(connection, defaultIds));
  if (mode !== storedMode) {
    const modelCount = connection.models?.length ?? 0;
    debug('[storage] backfill mode inferred', { slug, piAuthProvider, from: storedMode, to: mode, modelCount });
    connection.modelSelectionMode = mode;
  }
  if (defaultIds.length === 0) return;
  const ids = modelIds(connection);
  if (mode === 'automaticallySyncedFromProvider') {
    // Copilot has told what this account may use. The library's list would take the chosen default away.
    const isAccounts = piAuthProvider === 'github-copilot' && mode === storedMode && ids.length > 0;
    if (!isAccounts && !modelSetEquals(ids, defaultIds)) connection.models = defaults;
    return;
  }
  const mayBeUnlisted = OFFER_UNLISTED_MODELS.has(piAuthProvider!) || connection.baseUrl?.trim();
  if (!storedMode || !mayBeUnlisted) keepListedModels(connection, ids, defaultIds);
  if (connection.models?.length) return;
  debug('[storage] backfill userDefined fallback-to-defaults', { slug, piAuthProvider, count: defaultIds.length });
  connection.models = defaults;
}

/** Of the models that a user picked, the ones that the provider still lists. */
function keepListedModels(connection: LegacyConnection, ids: string[], defaultIds: string[]): void {
  const canonical = ids.map((id) => {
    if (defaultIds.includes(id) || id.startsWith('pi/')) return id;
    return defaultIds.includes(`pi/${id}`) ? `pi/${id}` : id;
  });
  const listed = canonical.filter((id) => defaultIds.includes(id));
  if (modelSetEquals(canonical, ids) && listed.length === canonical.length) return;
  debug('[storage] backfill userDefined filtered', {
    slug: connection.slug,
    piAuthProvider: connection.piAuthProvider,
    counts: [ids.length, canonical.length, listed.length],
    before: ids.slice(0, 5),
    after: listed.slice(0, 5),
  });
  connection.models = listed;
}

/** An old copy of the built-in list lacks the models that were added at its front since. */
function isStaleCatalogueCopy(connection: LegacyConnection, defaultIds: string[]): boolean {
  const { providerType, baseUrl, customEndpoint } = connection;
  if (providerType !== 'anthropic' || baseUrl?.trim() || customEndpoint) return false;
  const ids = modelIds(connection);
  if (ids.length === 0 || ids.length >= defaultIds.length) return false;
  return defaultIds.slice(-ids.length).every((id, index) => id === ids[index]);
}

/** The id under which a connection's provider serves a model, with retired Opus models moved on. */
export function normalizeConnectionModelId(
  connection: LegacyConnection,
  id: string,
  defaultIds: readonly string[] = defaultIdsOf(connection),
): string {
  const current = normalizeDeprecatedModelId(id);
  if (connection.providerType !== 'pi') return current;
  const { piAuthProvider } = connection;
  const hasPrefix = current.startsWith('pi/');
  const bareId = current.replace(/^pi\//, '');
  const listedForm = (modelId: string) => (defaultIds.includes(`pi/${modelId}`) ? `pi/${modelId}` : modelId);
  const isBedrock = piAuthProvider === 'amazon-bedrock';
  const native = isBedrock ? toBedrockNativeId(bareId) : bareId;
  const candidate = hasPrefix ? `pi/${native}` : listedForm(native);
  const isOpus = bareId === OPUS_DEFAULT_ID || (isBedrock && native.endsWith(`.${OPUS_DEFAULT_ID}`));
  if (!isOpus) return isBedrock ? candidate : current;
  const fallback = listedForm(isBedrock ? toBedrockNativeId(OPUS_FALLBACK_ID) : OPUS_FALLBACK_ID);
  return !defaultIds.includes(candidate) && defaultIds.includes(fallback) ? fallback : candidate;
}

/** An entry under another id. What the user or the provider said about the model stays. */
export function withUpdatedModelEntry(
  connection: LegacyConnection,
  entry: ConnectionModel,
  newId: string,
): ConnectionModel {
  const known = connection.providerType === 'anthropic' && newId === OPUS_DEFAULT_ID && getModelById(newId);
  if (known) return { ...known };
  if (typeof entry === 'string') return newId;
  const isOldName = /Opus 4\.[56]/.test(entry.name);
  return { ...entry, id: newId, ...(isOldName && { name: getModelDisplayName(newId.replace(/^pi\//, '')) }) };
}

export function migrateLegacyOpusToDefaultOpus(config: LegacyConfig): void {
  for (const connection of config.llmConnections ?? []) {
    const isKnown = connection.providerType === 'anthropic' || connection.providerType === 'pi';
    if (isKnown && !isCustomEndpoint(connection)) moveOpus(connection, !config.olderModelsMoved);
  }
}

function moveOpus(connection: LegacyConnection, movesOlder: boolean): void {
  const defaultIds = defaultIdsOf(connection);
  if (connection.defaultModel) {
    const id = normalizeConnectionModelId(connection, connection.defaultModel, defaultIds);
    const isOlder = movesOlder && connection.providerType === 'anthropic' && id === OPUS_FALLBACK_ID;
    connection.defaultModel = isOlder ? OPUS_DEFAULT_ID : id;
  }
  if (!Array.isArray(connection.models)) return;
  const models = new Map<string, ConnectionModel>();
  for (const entry of connection.models) {
    const id = connectionModelId(entry);
    const newId = normalizeConnectionModelId(connection, id, defaultIds);
    if (!models.has(newId)) models.set(newId, newId === id ? entry : withUpdatedModelEntry(connection, entry, newId));
  }
  const { defaultModel } = connection;
  const missing = defaultModel && !models.has(defaultModel) ? [getModelById(defaultModel) ?? defaultModel] : [];
  connection.models = [...missing, ...models.values()];
}

export function migrateSonnet45ToSonnet46(config: LegacyConfig): void {
  if (config.olderModelsMoved) return;
  for (const connection of config.llmConnections ?? []) {
    if (connection.providerType !== 'anthropic' || isCustomEndpoint(connection)) continue;
    if (connection.defaultModel === SONNET_45) connection.defaultModel = SONNET_46;
    if (!modelIds(connection).includes(SONNET_45)) continue;
    const others = connection.models!.filter((model) => connectionModelId(model) !== SONNET_45);
    const hasSuccessor = modelIds({ models: others }).includes(SONNET_46);
    connection.models = hasSuccessor ? others : connection.models!.map(toSonnet46);
  }
}

function toSonnet46(model: ConnectionModel): ConnectionModel {
  if (connectionModelId(model) !== SONNET_45) return model;
  return typeof model === 'string'
    ? SONNET_46
    : { ...model, id: SONNET_46, ...(model.name && { name: model.name.replace('4.5', '4.6') }) };
}

const SUCCESSORS: ReadonlyMap<string, string> = new Map([
  [OPUS_FALLBACK_ID, OPUS_DEFAULT_ID],
  [SONNET_45, SONNET_46],
]);

/**
 * Each workspace's own file is written at once, and only when its default model moves. One that can't be written keeps
 * its model: the others, and the start, must not wait for someone to unlock a folder.
 */
export function migrateWorkspaceModels(config: LegacyConfig, movesOlder: boolean): void {
  for (const { rootPath } of config.workspaces) {
    const workspace = loadWorkspaceConfig(rootPath);
    const model = workspace?.defaults?.model;
    if (!workspace || !model) continue;
    const slug = workspace.defaults?.defaultLlmConnection ?? config.defaultLlmConnection;
    if (config.llmConnections?.some((connection) => connection.slug === slug && isCustomEndpoint(connection))) continue;
    const current = normalizeDeprecatedModelId(model);
    const moved = movesOlder ? (SUCCESSORS.get(current) ?? current) : current;
    if (moved === model) continue;
    try {
      saveWorkspaceConfig(rootPath, { ...workspace, defaults: { ...workspace.defaults, model: moved } });
    } catch (error) {
      console.error(`Failed to update the default model of ${rootPath}:`, error);
    }
  }
}
