import { getDefaultLlmConnection, getLlmConnections } from '../../config/llm/llm-connection-store.ts';
import { connectionModelId } from '../../config/llm/llm-connections.ts';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import type { SpawnSessionHelp } from '../backend/types.ts';
import type { SourceManager } from '../managers/source-manager.ts';

/** What an agent can choose from for a session that it starts. */
export function buildSpawnSessionHelp(sourceManager: SourceManager, permissionMode: PermissionMode): SpawnSessionHelp {
  const active = sourceManager.getActiveSlugs();
  const defaultConnection = getDefaultLlmConnection();
  return {
    connections: getLlmConnections().map(({ slug, name, providerType, models = [], defaultModel }) => ({
      slug,
      name,
      isDefault: slug === defaultConnection,
      providerType,
      models: models.map(connectionModelId),
      ...(defaultModel ? { defaultModel } : {}),
    })),
    sources: sourceManager.getAllSources().map(({ config }) => ({
      slug: config.slug,
      name: config.name,
      type: config.type,
      enabled: active.has(config.slug),
    })),
    defaults: { defaultConnection, permissionMode },
  };
}
