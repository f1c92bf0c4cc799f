import { getSupportedThinkingLevels } from '@earendil-works/pi-ai';
import type { LLMQueryRequest, LLMQueryResult } from '@velto/shared/agent/backend/types';
import type { Models } from './models.ts';

function instructionsOf({ systemPrompt, outputSchema }: LLMQueryRequest): string {
  const format =
    outputSchema &&
    `Answer only with JSON that fits this schema, without a code fence:\n${JSON.stringify(outputSchema)}`;
  // Some providers refuse a request without instructions.
  return [systemPrompt || 'Reply with only the requested text.', format].filter(Boolean).join('\n\n');
}

/**
 * The interceptor finds the API of the chat's model in the environment, at the moment of each request. This question's
 * model may speak another one, and read as the chat's its answer would come out empty.
 */
const fetchAs =
  (api: string): typeof fetch =>
  (input, init) => {
    const ofChat = process.env.VELTO_PI_MODEL_API;
    process.env.VELTO_PI_MODEL_API = api;
    try {
      return fetch(input, init);
    } finally {
      process.env.VELTO_PI_MODEL_API = ofChat;
    }
  };

/** Models that think refuse it, with any API of their vendors. */
const takesTemperature = ({ api, reasoning, compat }: ReturnType<Models['find']>): boolean =>
  !(reasoning && /^(?:openai|azure-openai)-/.test(api)) &&
  (compat as { supportsTemperature?: boolean } | undefined)?.supportsTemperature !== false;

/** Some can't do without thinking. Left alone they think at length, and a short answer would find no tokens left. */
function leastThinking(model: ReturnType<Models['find']>) {
  const [least] = getSupportedThinkingLevels(model);
  return least === 'off' ? undefined : least;
}

/** One question beside the conversation, without tools. */
export async function askOnce(models: Models, name: string, request: LLMQueryRequest): Promise<LLMQueryResult> {
  const { prompt, maxTokens, temperature } = request;
  const model = models.find(name);
  const { content, stopReason, errorMessage, usage } = await models.runtime.completeSimple(
    model,
    { systemPrompt: instructionsOf(request), messages: [{ role: 'user', content: prompt, timestamp: Date.now() }] },
    {
      maxTokens,
      reasoning: leastThinking(model),
      ...(takesTemperature(model) && { temperature }),
      transport: 'sse',
      // Amazon's client has a `fetch` of its own, and refuses any other.
      ...(model.api !== 'bedrock-converse-stream' && { fetch: fetchAs(model.api) }),
    },
  );
  if (stopReason === 'error' || stopReason === 'aborted') throw new Error(errorMessage || 'No response from provider');
  return {
    text: content.map((part) => (part.type === 'text' ? part.text : '')).join(''),
    model: model.id,
    inputTokens: usage.input,
    outputTokens: usage.output,
    ...(stopReason === 'length' && { warning: 'The answer was cut off at the token limit.' }),
  };
}
