import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import type { LlmConnectionSetup, TestLlmConnectionParams } from '@velto/shared/protocol/llm-connections';

export interface ConnectionFormValues {
  apiKey: string;
  baseUrl: string;
  model: string;
}

export const NEW_CONNECTION_SLUG = 'anthropic-api';

/** What a form for an existing connection begins with. Its key is never shown again. */
export function fromConnection(connection?: LlmConnectionWithStatus): ConnectionFormValues {
  const { baseUrl = '', models = [], defaultModel = '' } = connection ?? {};
  // One that offers several models found them itself; naming one here would take the others away.
  return { apiKey: '', baseUrl, model: baseUrl && models.length === 1 ? defaultModel : '' };
}

export function toConnectionSetup(values: ConnectionFormValues, slug = NEW_CONNECTION_SLUG): LlmConnectionSetup {
  const { apiKey, baseUrl, model } = trim(values);
  return {
    slug,
    credential: apiKey,
    baseUrl: baseUrl || null,
    ...(baseUrl &&
      model && { models: [model], defaultModel: model, customEndpoint: { api: 'anthropic-messages' as const } }),
  };
}

export function toConnectionTest(values: ConnectionFormValues): TestLlmConnectionParams {
  const { apiKey, baseUrl, model } = trim(values);
  return {
    provider: 'anthropic',
    apiKey,
    ...(baseUrl && { baseUrl }),
    ...(baseUrl && model && { model, customEndpoint: { api: 'anthropic-messages' as const } }),
  };
}

const trim = ({ apiKey, baseUrl, model }: ConnectionFormValues): ConnectionFormValues => ({
  apiKey: apiKey.trim(),
  baseUrl: baseUrl.trim(),
  model: model.trim(),
});

/** A server on this machine may want no key. */
export function isComplete({ apiKey, baseUrl }: ConnectionFormValues): boolean {
  const host = URL.parse(baseUrl.trim())?.hostname;
  return apiKey.trim() !== '' || host === 'localhost' || host === '127.0.0.1' || host === '[::1]';
}
