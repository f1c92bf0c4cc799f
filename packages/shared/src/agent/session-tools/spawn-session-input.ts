import { getDefaultLlmConnection, getLlmConnections } from '../../config/llm/llm-connection-store.ts';
import { connectionModelId } from '../../config/llm/llm-connections.ts';
import type { PermissionMode } from '../../permissions/mode-types.ts';
import { expandPath } from '../../utils/paths.ts';
import type { SpawnSessionHelp, SpawnSessionRequest } from '../backend/types.ts';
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

/** `folder` is the agent's own, from which it names others. */
export function toSpawnSessionRequest(input: Record<string, unknown>, folder: string): SpawnSessionRequest {
  const { help: _help, prompt, workingDirectory, ...rest } = input;
  if (typeof prompt !== 'string' || !prompt.trim()) {
    throw new Error('prompt is required when not in help mode. Call with help=true to see available options.');
  }
  const hasDirectory = typeof workingDirectory === 'string' && workingDirectory !== '';
  return {
    ...(rest as Partial<SpawnSessionRequest>),
    prompt,
    ...(hasDirectory && { workingDirectory: expandPath(workingDirectory, folder) }),
  };
}
