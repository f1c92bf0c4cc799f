import type { ConnectionModel } from '../../../config/llm-connections.ts';
import { getAllPiModels, getPiModelsForAuthProvider, getPiProviderBaseUrl } from '../../../config/models-pi.ts';
import { resolveRipgrepPath } from '../runtime-paths.ts';
import { fetchCopilotModels } from './copilot-models.ts';
import type { BackendDriver, FetchModelsArgs, ModelFetchResult, TestConnectionArgs } from './types.ts';

/** What the coding-agent server needs to know of a model on an endpoint of the user's own. */
function toCustomModel(model: ConnectionModel) {
  if (typeof model === 'string') return model;
  const { id, contextWindow, supportsImages } = model;
  const known = {
    ...(contextWindow && { contextWindow }),
    ...(typeof supportsImages === 'boolean' && { supportsImages }),
  };
  return Object.keys(known).length > 0 ? { id, ...known } : id;
}

async function fetchModels({ connection, credentials, timeoutMs }: FetchModelsArgs): Promise<ModelFetchResult> {
  const { piAuthProvider } = connection;
  const githubToken = credentials.oauthRefreshToken ?? credentials.oauthAccessToken;
  if (piAuthProvider === 'github-copilot' && githubToken) {
    return { models: await fetchCopilotModels(githubToken, timeoutMs) };
  }
  const models = piAuthProvider ? getPiModelsForAuthProvider(piAuthProvider) : getAllPiModels();
  if (models.length === 0) throw new Error(`No Pi models found for provider: ${piAuthProvider ?? 'all'}`);
  return { models };
}

async function testConnection({ connection, model, apiKey, baseUrl, timeoutMs }: TestConnectionArgs) {
  const { piAuthProvider, customEndpoint } = connection ?? {};
  if (!piAuthProvider) return null;
  const address = baseUrl?.trim() || undefined;
  if (!address && !getPiProviderBaseUrl(piAuthProvider)) {
    return { success: false, error: 'Could not determine API endpoint for provider' };
  }
  const { askPiModel } = await import('../../pi/ask-model.ts');
  return askPiModel({ piAuthProvider, model, apiKey, baseUrl: address, customEndpoint, timeoutMs });
}

export const piDriver: BackendDriver = {
  provider: 'pi',
  buildRuntime({ context: { connection }, hostRuntime, resolvedPaths, providerOptions }) {
    const { piServerPath: piServer, interceptorBundlePath: interceptor, nodeRuntimePath: node } = resolvedPaths;
    return {
      paths: { piServer, interceptor, node, ripgrep: resolveRipgrepPath(hostRuntime) },
      piAuthProvider: providerOptions?.piAuthProvider || connection?.piAuthProvider,
      baseUrl: connection?.baseUrl,
      customEndpoint: connection?.customEndpoint,
      customModels: connection?.models?.map(toCustomModel),
    };
  },
  fetchModels,
  // Whether a credential is stored was tested before; asking the provider would cost the user money each time.
  validateStoredConnection: async () => ({ success: true }),
  testConnection,
};
