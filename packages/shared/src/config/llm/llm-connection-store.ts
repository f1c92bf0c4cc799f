/** The LLM connections in `config.json`. Every read parses the file anew, so a returned record is the caller's own. */
import { getCredentialManager, registerConnectionServers } from '../../credentials/manager.ts';
import { LLM_CREDENTIAL_TYPES, type LlmCredentialType } from '../../credentials/types.ts';
import { debug } from '../../utils/debug.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../workspaces/config.ts';
import {
  connectionModelId,
  isPiProvider,
  modelSetEquals,
  serverOfConnection,
  type LlmConnection,
} from './llm-connections.ts';
import { loadStoredConfig, readStoredConfig, saveConfig } from '../storage.ts';
import type { StoredConfig } from '../types.ts';

/** An absent field keeps its stored value; null takes an optional one away. */
export type LlmConnectionUpdate = { [Field in keyof LlmConnection]?: LlmConnection[Field] | null };

const REQUIRED_FIELDS = ['name', 'providerType', 'type', 'authType', 'createdAt'] as const;
const OPTIONAL_FIELDS = [
  'baseUrl',
  'models',
  'defaultModel',
  'modelSelectionMode',
  'piAuthProvider',
  'customEndpoint',
  'awsRegion',
  'midStreamBehavior',
  'oauthAccountUuid',
  'oauthAccountEmail',
  'oauthOrganizationUuid',
  'oauthOrganizationName',
  'oauthProfileVerifiedAt',
  'lastUsedAt',
] as const;

/** Files hold null for what was taken away; readers see the field as absent. */
function withoutNulls(connection: LlmConnection): LlmConnection {
  return Object.fromEntries(
    Object.entries(connection).filter(([, value]) => value !== null),
  ) as unknown as LlmConnection;
}

export const getLlmConnections = (): LlmConnection[] => (readStoredConfig()?.llmConnections ?? []).map(withoutNulls);

export const getLlmConnection = (slug: string): LlmConnection | null =>
  getLlmConnections().find((connection) => connection.slug === slug) ?? null;

/** What no new connection may be called. */
export function getUsedSlugs(): string[] {
  const { llmConnections = [], removedLlmConnections = [] } = readStoredConfig() ?? {};
  return [...llmConnections.map(({ slug }) => slug), ...removedLlmConnections];
}

registerConnectionServers((slug) => {
  const connection = getLlmConnection(slug);
  return connection ? [serverOfConnection(connection)] : [];
});

export const getDefaultLlmConnection = (): string | null => readStoredConfig()?.defaultLlmConnection ?? null;

export function loadDefaultLlmConnection(): LlmConnection | null {
  const slug = getDefaultLlmConnection();
  return slug ? getLlmConnection(slug) : null;
}

/** Points the application default at a stored connection; true when that changed it. */
export function ensureDefaultLlmConnection(config: StoredConfig): boolean {
  const connections = config.llmConnections ?? [];
  const first = connections[0];
  if (!first || connections.some(({ slug }) => slug === config.defaultLlmConnection)) return false;
  config.defaultLlmConnection = first.slug;
  return true;
}

export function addLlmConnection(connection: Omit<LlmConnection, 'createdAt'> & { createdAt?: number }): boolean {
  const config = readStoredConfig();
  if (!config) return false;
  config.llmConnections ??= [];
  if (config.llmConnections.some(({ slug }) => slug === connection.slug)) return false;
  config.llmConnections.push({ ...connection, createdAt: connection.createdAt || Date.now() });
  ensureDefaultLlmConnection(config);
  saveConfig(config);
  return true;
}

/** Changes one stored connection; false when there is no file or no such connection, and then nothing is written. */
function changeStored(slug: string, change: (config: StoredConfig, list: LlmConnection[], index: number) => void) {
  const config = readStoredConfig();
  const list = config?.llmConnections;
  const index = list?.findIndex((connection) => connection.slug === slug) ?? -1;
  if (!config || !list || index < 0) return false;
  change(config, list, index);
  saveConfig(config);
  return true;
}

export function updateLlmConnection(slug: string, updates: LlmConnectionUpdate): boolean {
  return changeStored(slug, (_config, list, index) => {
    const stored = list[index]!;
    const updated = {
      slug: stored.slug,
      ...Object.fromEntries(REQUIRED_FIELDS.map((field) => [field, updates[field] ?? stored[field]])),
      ...Object.fromEntries(
        OPTIONAL_FIELDS.map((field) => [field, updates[field] === undefined ? stored[field] : updates[field]]),
      ),
    } as LlmConnection;
    list[index] = updated;
    logPiModelChange(stored, updated, updates);
  });
}

const modelIds = (connection: LlmConnectionUpdate) => (connection.models ?? []).map(connectionModelId);

const describeModels = (connection: LlmConnection) => ({
  modelSelectionMode: connection.modelSelectionMode,
  defaultModel: connection.defaultModel,
  modelCount: modelIds(connection).length,
  models: modelIds(connection).slice(0, 5),
});

/** Model lists of "pi" connections have several writers; this tells who changed one. */
function logPiModelChange(before: LlmConnection, after: LlmConnection, updates: LlmConnectionUpdate): void {
  const isSame =
    modelSetEquals(modelIds(before), modelIds(after)) &&
    before.defaultModel === after.defaultModel &&
    before.modelSelectionMode === after.modelSelectionMode;
  if (!isPiProvider(after.providerType) || isSame) return;
  debug('[storage] updateLlmConnection(pi) changed', {
    slug: after.slug,
    before: describeModels(before),
    after: describeModels(after),
    update: {
      fields: Object.keys(updates),
      defaultModel: updates.defaultModel,
      modelSelectionMode: updates.modelSelectionMode,
      modelCount: updates.models?.length,
    },
    caller: new Error().stack
      ?.split('\n')
      .slice(4, 9)
      .map((frame) => frame.trim()),
  });
}

/** Secrets are removed after the answer; one that stays behind is logged. */
export function deleteLlmConnection(slug: string): boolean {
  const deleted = changeStored(slug, (config, list, index) => {
    list.splice(index, 1);
    config.removedLlmConnections = [...new Set([...(config.removedLlmConnections ?? []), slug])];
    if (config.defaultLlmConnection !== slug) return;
    delete config.defaultLlmConnection;
    ensureDefaultLlmConnection(config);
  });
  if (!deleted) return false;
  forgetWorkspaceDefaults((defaultSlug) => defaultSlug === slug, 'Failed to clean up workspace references:');
  for (const type of LLM_CREDENTIAL_TYPES) void deleteCredential(type, slug);
  return true;
}

/** Removes the default connection of every workspace that names a connection which is gone. */
export function forgetWorkspaceDefaults(isGone: (slug: string) => boolean, failure: string): void {
  for (const { rootPath } of loadStoredConfig()?.workspaces ?? []) {
    try {
      const config = loadWorkspaceConfig(rootPath);
      const slug = config?.defaults?.defaultLlmConnection;
      if (!config?.defaults || !slug || !isGone(slug)) continue;
      delete config.defaults.defaultLlmConnection;
      saveWorkspaceConfig(rootPath, config);
    } catch (error) {
      console.error(failure, error);
    }
  }
}

const CREDENTIAL_NAMES: Readonly<Record<LlmCredentialType, string>> = {
  llm_api_key: 'API key',
  llm_oauth: 'OAuth',
  llm_iam: 'IAM',
  llm_service_account: 'service account',
};

async function deleteCredential(type: LlmCredentialType, connectionSlug: string): Promise<void> {
  try {
    await getCredentialManager().delete({ type, connectionSlug });
    if (type === 'llm_oauth') await getCredentialManager().deleteClaudeOAuthOf(connectionSlug);
  } catch (error) {
    const name = CREDENTIAL_NAMES[type];
    console.error(`[storage] Failed to delete ${name} credential for connection '${connectionSlug}':`, error);
  }
}

export const setDefaultLlmConnection = (slug: string): boolean =>
  changeStored(slug, (config) => (config.defaultLlmConnection = slug));

export function touchLlmConnection(slug: string): void {
  changeStored(slug, (_config, list, index) => (list[index]!.lastUsedAt = Date.now()));
}
