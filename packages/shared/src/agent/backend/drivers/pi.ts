/*
 * Lists models, checks connections and prepares the runtime settings for the Pi agent, which
 * reaches many providers. Models come from the library, except for a Copilot account with a token,
 * whose own list is fetched. Both checks put a question to a model through the same function, but
 * one takes values as they are being entered and the other reads the stored key.
 */
import { tell } from '../../../i18n/say.ts';
import { toCustomModel } from '../../../config/llm/llm-connections.ts';
import { parseValidationError, withoutSecret } from '../../../config/llm/error-texts.ts';
import { getAllPiModels, getPiModelsForAuthProvider, getPiProviderBaseUrl } from '../../../config/models/models-pi.ts';
import { resolveRipgrepPath } from '../runtime-paths.ts';
import { fetchCopilotModels } from './copilot-models.ts';
import type {
  BackendDriver,
  FetchModelsArgs,
  ModelFetchResult,
  TestConnectionArgs,
  ValidateStoredArgs,
} from './types.ts';

/**
 * Holds for stored connections; the connection test gets its limit from the caller.
 */
const VALIDATION_TIMEOUT_MS = 45_000;

async function fetchModels({ connection, credentials, timeoutMs }: FetchModelsArgs): Promise<ModelFetchResult> {
  const { piAuthProvider } = connection;
  // The refresh token goes first, as it is the one that the Copilot listing exchanges for a
  // short-lived token. Without either, Copilot is served from the library's list like other
  // providers.
  const githubToken = credentials.oauthRefreshToken ?? credentials.oauthAccessToken;
  if (piAuthProvider === 'github-copilot' && githubToken) {
    return { models: await fetchCopilotModels(githubToken, timeoutMs, connection.models) };
  }
  const models = piAuthProvider ? getPiModelsForAuthProvider(piAuthProvider) : getAllPiModels();
  if (models.length === 0) throw new Error(`No Pi models found for provider: ${piAuthProvider ?? 'all'}`);
  return { models };
}

async function testConnection({ connection, model, apiKey, baseUrl, timeoutMs }: TestConnectionArgs) {
  const { piAuthProvider, customEndpoint } = connection ?? {};
  // Null means no verdict: without a provider there is nothing to ask.
  if (!piAuthProvider) return null;
  // An address of spaces counts as none, so the provider must then have one of its own.
  const address = baseUrl?.trim() || undefined;
  if (!address && !getPiProviderBaseUrl(piAuthProvider)) {
    return { success: false, error: 'Could not determine API endpoint for provider' };
  }
  // Loaded only when a check runs, so listing models or building a runtime doesn't need it.
  const { askPiModel } = await import('../../pi/ask-model.ts');
  return askPiModel({ piAuthProvider, model, apiKey, baseUrl: address, customEndpoint, timeoutMs });
}

/** A key is tried as it was at its set-up. Of a sign-in or an AWS account it is only known that it is stored. */
async function validateStoredConnection({ slug, connection, credentialManager }: ValidateStoredArgs) {
  const { authType, baseUrl, customEndpoint, defaultModel: model = '' } = connection;
  // An own endpoint without a named provider is asked as "openai"; with neither of them the
  // connection is reported as untried.
  const piAuthProvider = connection.piAuthProvider ?? (customEndpoint && 'openai');
  if (!piAuthProvider || ['oauth', 'iam_credentials', 'environment'].includes(authType)) {
    return { success: true, isUntried: true };
  }
  // Both a connection without a key and a key that isn't found give an empty text, and the
  // question is asked all the same.
  const apiKey = (authType !== 'none' && (await credentialManager.getLlmApiKey(slug))) || '';
  const { askPiModel } = await import('../../pi/ask-model.ts');
  const question = { piAuthProvider, model, apiKey, baseUrl: baseUrl || undefined, customEndpoint };
  const { success, error = '' } = await askPiModel({ ...question, timeoutMs: VALIDATION_TIMEOUT_MS });
  // The key is taken out before the error is parsed, since a provider may repeat it in its answer.
  return success ? { success } : tell({ success, error: parseValidationError(withoutSecret(error, apiKey)) });
}

export const piDriver: BackendDriver = {
  provider: 'pi',
  // A provider given by the caller goes before the connection's. The flag for the shell's account
  // is left out altogether unless the connection takes its credentials from the environment.
  buildRuntime({ context: { connection }, hostRuntime, resolvedPaths, providerOptions }) {
    const { piServerPath: piServer, interceptorBundlePath: interceptor, nodeRuntimePath: node } = resolvedPaths;
    return {
      paths: { piServer, interceptor, node, ripgrep: resolveRipgrepPath(hostRuntime) },
      piAuthProvider: providerOptions?.piAuthProvider || connection?.piAuthProvider,
      baseUrl: connection?.baseUrl,
      awsRegion: connection?.awsRegion,
      customEndpoint: connection?.customEndpoint,
      customModels: connection?.models?.map(toCustomModel),
      ...(connection?.authType === 'environment' && { usesShellAccount: true }),
    };
  },
  fetchModels,
  validateStoredConnection,
  testConnection,
};
