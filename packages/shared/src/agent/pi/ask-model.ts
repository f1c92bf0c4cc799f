/** One short question to a provider through the coding agent's library, to see whether a credential works. */
import type { Api, AssistantMessage, Context, Model, ProviderStreams } from '@earendil-works/pi-ai';
import { anthropicMessagesApi } from '@earendil-works/pi-ai/api/anthropic-messages.lazy';
import { openAICompletionsApi } from '@earendil-works/pi-ai/api/openai-completions.lazy';
import { openAIResponsesApi } from '@earendil-works/pi-ai/api/openai-responses.lazy';
import { normalizeContext } from '@earendil-works/pi-ai/utils/transcript';
import type { CustomEndpointApi, CustomEndpointConfig } from '../../config/llm/llm-connections.ts';
import { providerLibrary } from '../../config/models/provider-library.ts';
import { tellFailure } from '../../i18n/say.ts';
import { keepSecrets } from '../../utils/network/secret-fetch.ts';
import type { ConnectionCheckResult } from '../backend/drivers/types.ts';
import { undoShellHeaders } from './shell-headers.ts';

interface ModelQuestion {
  piAuthProvider: string;
  /** With or without the prefix "pi/". */
  model: string;
  apiKey: string;
  baseUrl?: string;
  customEndpoint?: CustomEndpointConfig;
  timeoutMs: number;
}

const ENDPOINT_APIS: Readonly<Record<CustomEndpointApi, () => ProviderStreams>> = {
  'anthropic-messages': anthropicMessagesApi,
  'openai-completions': openAICompletionsApi,
  'openai-responses': openAIResponsesApi,
};

/** The library has no entry for a model of the user's own server; none of these values changes the request. */
const endpointModel = (id: string, api: Api, provider: string, baseUrl: string): Model<Api> => ({
  id,
  name: id,
  api,
  provider,
  baseUrl,
  reasoning: false,
  input: ['text'],
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  contextWindow: 8192,
  maxTokens: 1024,
});

/** Where the user's shell chooses Google's cloud for programs, its client asks under paths that Gemini doesn't know. */
const askGemini = (address: string): typeof fetch => {
  const base = address.replace(/\/$/, '');
  const wrong = `${base}/publishers/google/models/`;
  return (input, init) =>
    fetch(
      typeof input === 'string' && input.startsWith(wrong) ? `${base}/models/${input.slice(wrong.length)}` : input,
      init,
    );
};

async function ask(question: ModelQuestion): Promise<AssistantMessage> {
  const { piAuthProvider, customEndpoint, baseUrl = '', timeoutMs } = question;
  const id = question.model.replace(/^pi\//, '');
  const context: Context = { messages: [{ role: 'user', content: 'Say ok', timestamp: Date.now() }] };
  // Servers on this machine often want some key, whatever it is.
  const apiKey = question.apiKey || 'not-needed';
  const optionsFor = ({ api, baseUrl: usualAddress }: Model<Api>) => ({
    apiKey,
    // Amazon's client has one of its own, and signs in anew for each server.
    ...(api !== 'bedrock-converse-stream' && { fetch: keepSecrets(askGemini(baseUrl || usualAddress)) }),
    headers: undoShellHeaders(api, apiKey),
    // The address in the user's shell would count more than this one, and get the key.
    env: { AZURE_OPENAI_BASE_URL: baseUrl, AZURE_OPENAI_API_VERSION: 'v1' },
    maxTokens: 64,
    maxRetries: 0,
    signal: AbortSignal.timeout(timeoutMs),
  });
  if (customEndpoint) {
    const model = endpointModel(id, customEndpoint.api, piAuthProvider, baseUrl);
    return ENDPOINT_APIS[customEndpoint.api]()
      .streamSimple(model, normalizeContext(context), optionsFor(model))
      .result();
  }
  const models = providerLibrary().builtinModels();
  const model = models.getModel(piAuthProvider, id) ?? models.getModels(piAuthProvider)[0];
  if (!model) throw new Error(`No models known for provider: ${piAuthProvider}`);
  // An unknown model borrows the entry of another, but is asked itself: a mistyped name must not pass.
  return models.completeSimple(
    { ...model, ...(id && { id }), ...(baseUrl && { baseUrl }) },
    context,
    optionsFor(model),
  );
}

export async function askPiModel(question: ModelQuestion): Promise<ConnectionCheckResult> {
  try {
    const { stopReason, errorMessage } = await ask(question);
    if (stopReason === 'aborted') return { success: false, error: 'Connection test timed out' };
    if (stopReason === 'error') return { success: false, error: errorMessage || 'No response from provider' };
    return { success: true };
  } catch (error) {
    return tellFailure(error);
  }
}
