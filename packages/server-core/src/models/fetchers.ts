/*
 * Asks the backends for the models of a connection, with a time limit and a refresh interval for
 * each kind of provider. The fetchers differ in little else, since they share one request
 * function. They don't catch failures; that is left to the caller, as is acting on the interval.
 */
import { fetchBackendModels } from '@velto/shared/agent/backend/connection-checks';
import type { ModelFetchCredentials, ModelFetchResult } from '@velto/shared/agent/backend/drivers/types';
import type { LlmConnection, LlmProviderType } from '@velto/shared/config/llm/llm-connections';
import { getFetcherRuntime, modelLog } from './fetcher-platform.ts';

const MINUTE = 60_000;
const ANTHROPIC_TIMEOUT_MS = 30_000;
export const COPILOT_REFRESH_INTERVAL_MS = 60 * MINUTE;

export interface ModelFetcher {
  /** Zero for lists that change only with an update of the application. */
  refreshIntervalMs: number;
  fetchModels(connection: LlmConnection, credentials: ModelFetchCredentials): Promise<ModelFetchResult>;
}

export const isCopilotConnection = (connection: LlmConnection): boolean =>
  connection.providerType === 'pi' && connection.piAuthProvider === 'github-copilot';

/**
 * Being async, it turns the error of a platform that isn't set yet into a rejected promise, so
 * callers have one way of failing to handle.
 */
async function fetchWithin(
  timeoutMs: number,
  connection: LlmConnection,
  credentials: ModelFetchCredentials,
): Promise<ModelFetchResult> {
  return fetchBackendModels({ connection, credentials, hostRuntime: getFetcherRuntime(), timeoutMs });
}

const AnthropicModelFetcher: ModelFetcher = {
  refreshIntervalMs: 60 * MINUTE,
  async fetchModels(connection, credentials) {
    const fetched = await fetchWithin(ANTHROPIC_TIMEOUT_MS, connection, credentials);
    const ids = fetched.models.map((model) => model.id);
    modelLog().info(`Fetched ${ids.length} Anthropic models: ${ids.join(', ')}`);
    return fetched;
  },
};

/**
 * Zero would also keep Copilot's list from being refreshed, though that one changes. Its
 * connections therefore get COPILOT_REFRESH_INTERVAL_MS from the refresh service instead, and a
 * longer time limit here.
 */
const PiModelFetcher: ModelFetcher = {
  refreshIntervalMs: 0,
  fetchModels: (connection, credentials) =>
    fetchWithin(isCopilotConnection(connection) ? 30_000 : 15_000, connection, credentials),
};

const CursorModelFetcher: ModelFetcher = {
  refreshIntervalMs: 24 * 60 * MINUTE,
  fetchModels: (connection, credentials) => fetchWithin(20_000, connection, credentials),
};

/** Endpoints of the user's own have none: the user names their models. */
export const MODEL_FETCHERS: Partial<Record<LlmProviderType, ModelFetcher>> = {
  anthropic: AnthropicModelFetcher,
  pi: PiModelFetcher,
  cursor: CursorModelFetcher,
};
