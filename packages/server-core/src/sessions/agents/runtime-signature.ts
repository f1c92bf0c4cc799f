import type { BackendContext } from '@velto/shared/agent/backend/factory';
import {
  isCompatProvider,
  serverOfConnection,
  type ConnectionModel,
  type LlmConnection,
} from '@velto/shared/config/llm/llm-connections';

type Input = Pick<BackendContext, 'connection' | 'provider' | 'authType' | 'resolvedModel'>;

interface CustomModel {
  id: string;
  contextWindow?: number;
  supportsImages?: boolean;
}

function describeModel(model: ConnectionModel): CustomModel {
  if (typeof model === 'string') return { id: model };
  const { id, contextWindow, supportsImages } = model;
  return { id, contextWindow, supportsImages: typeof supportsImages === 'boolean' ? supportsImages : undefined };
}

/** Sorted, so that another order in the settings is no change. */
export const normalizeCustomModels = ({ models = [] }: Pick<LlmConnection, 'models'>): CustomModel[] =>
  models.map(describeModel).toSorted((a, b) => a.id.localeCompare(b.id));

function endpointOf(connection: LlmConnection) {
  const { baseUrl, piAuthProvider, customEndpoint } = connection;
  const supportsImages = customEndpoint?.supportsImages;
  return {
    baseUrl,
    piAuthProvider,
    customEndpoint: customEndpoint && {
      api: customEndpoint.api,
      supportsImages: typeof supportsImages === 'boolean' ? supportsImages : undefined,
    },
    models: normalizeCustomModels(connection),
  };
}

/** Equal texts mean that a live agent already runs on these settings. */
export function buildBackendRuntimeSignature({ connection, provider, authType, resolvedModel }: Input): string {
  return JSON.stringify({
    provider,
    authType,
    resolvedModel,
    connection: connection && {
      slug: connection.slug,
      providerType: connection.providerType,
      authType: connection.authType,
      defaultModel: connection.defaultModel,
      ...(isCompatProvider(connection.providerType) ? endpointOf(connection) : {}),
    },
  });
}

/** Changes exactly with what no live agent can switch: it holds the key of the server that it was built for. */
export const buildRestartRequiredSignature = ({ connection, provider, authType }: Input): string =>
  JSON.stringify([
    provider,
    authType,
    connection?.slug,
    connection?.piAuthProvider,
    connection && serverOfConnection(connection),
  ]);
