import { say, tellFailure } from '../../i18n/say.ts';
import { messageOf } from '../../utils/message-of.ts';
import { query } from './sdk.ts';
import { getDefaultOptions } from './options.ts';
import { debug } from '../../utils/debug.ts';
import { withCredentials } from '../../config/llm/auth-env.ts';
import { parseValidationError } from '../../config/llm/error-texts.ts';
import { getDefaultSummarizationModel } from '../../config/models.ts';
import type { ConnectionCheckResult } from '../backend/drivers/types.ts';

/** A busy machine needs long to start the program. A server can send one endless answer, which the program keeps. */
const TIMEOUT_MS = 60_000;

interface AnthropicCheck {
  model?: string;
  apiKey?: string;
  oauthToken?: string;
  baseUrl?: string;
}

function checkOptions({ apiKey, oauthToken, baseUrl }: AnthropicCheck) {
  const { env, ...executable } = getDefaultOptions();
  const own = {
    ...(apiKey && { ANTHROPIC_API_KEY: apiKey }),
    ...(!apiKey && oauthToken && { CLAUDE_CODE_OAUTH_TOKEN: oauthToken }),
    ...(baseUrl && { ANTHROPIC_BASE_URL: baseUrl }),
    // Otherwise a refused key is tried again for three minutes.
    CLAUDE_CODE_MAX_RETRIES: '0',
  };
  return { ...executable, env: withCredentials(env, own) };
}

/** Proves with one short question that a credential works. Never rejects. */
export async function validateAnthropicConnection(
  check: AnthropicCheck,
  timeoutMs = TIMEOUT_MS,
): Promise<ConnectionCheckResult> {
  const { model, apiKey, oauthToken, baseUrl } = check;
  debug('[llm-validation] Validating connection', {
    model,
    hasApiKey: Boolean(apiKey),
    hasOAuthToken: Boolean(oauthToken),
    baseUrl,
  });
  const abortController = new AbortController();
  const timer = setTimeout(() => abortController.abort(), timeoutMs);
  try {
    const messages = query({
      prompt: 'hi',
      options: {
        ...checkOptions(check),
        model: model ?? getDefaultSummarizationModel(),
        maxTurns: 1,
        abortController,
        systemPrompt: 'Reply with OK.',
        tools: [],
        settingSources: [],
        persistSession: false,
      },
    });
    for await (const message of messages) {
      if (message.type !== 'assistant') continue;
      if (!message.error) break;
      return tellFailure(parseValidationError(describeError(message)));
    }
    return { success: true };
  } catch (error) {
    debug('[llm-validation] Validation failed:', error);
    if (abortController.signal.aborted) return tellFailure(say('engine.setup.timeout'));
    return tellFailure(parseValidationError(messageOf(error)));
  } finally {
    clearTimeout(timer);
    abortController.abort();
  }
}

interface FailedMessage {
  error?: string;
  message: { content: unknown };
}

/** The kind of error, such as "authentication_failed", and the text, which has the status and the provider's words. */
function describeError({ error, message }: FailedMessage): string {
  const blocks = Array.isArray(message.content) ? (message.content as { text?: string }[]) : [];
  return [error, ...blocks.map((block) => block.text)].filter(Boolean).join(' ');
}
