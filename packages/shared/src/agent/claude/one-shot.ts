import { tmpdir } from 'node:os';
import { isAdaptiveThinkingAlwaysOnModel } from '../../config/models.ts';
import { messageOf } from '../../utils/message-of.ts';
import { query } from './sdk.ts';
import type { LLMQueryRequest, LLMQueryResult } from '../backend/types.ts';
import type { SDKMessage, SDKResultMessage, SdkQueryOptions } from './sdk-types.ts';
import { isRefusedKey } from './turn/api-retry.ts';

const ONLY_THE_TEXT = 'Reply with ONLY the requested text. No explanation.';

/** A question has no tools, no settings of the user and leaves no session behind. */
const BARE: SdkQueryOptions = {
  tools: [],
  settingSources: [],
  strictMcpConfig: true,
  permissionMode: 'default',
  persistSession: false,
  // The model is told of it, and the application may have been started in a project that is none of its business.
  cwd: tmpdir(),
  // A model may have written the question: its "/config" would run, and its "@path" would attach a file.
  verbatimPrompts: true,
};

/** Thinking takes its tokens from those of the answer, and its smallest budget is more than a short answer may have. */
const withoutThinking = (model: string): SdkQueryOptions =>
  isAdaptiveThinkingAlwaysOnModel(model)
    ? { thinking: { type: 'adaptive' }, effort: 'low' }
    : { thinking: { type: 'disabled' } };

export const ERROR_SUBTYPE_LABELS: Record<string, string> = {
  error_max_turns: 'Model stopped at max turns',
  error_max_budget_usd: 'Model stopped at budget cap',
  error_max_structured_output_retries: 'Structured output retries exhausted',
  error_during_execution: 'Model errored during execution',
};

type FailedResult = Exclude<SDKResultMessage, { subtype: 'success' }>;

export function summarizeSdkError(result: Pick<FailedResult, 'subtype' | 'errors'>): string {
  const label = ERROR_SUBTYPE_LABELS[result.subtype] ?? `Model stopped early (${result.subtype})`;
  return result.errors?.length ? `${label}: ${result.errors.join(', ')}` : label;
}

/** `defaults` are the executable and its environment. */
export async function runMiniCompletion(
  prompt: string,
  model: string,
  defaults: SdkQueryOptions,
): Promise<string | null> {
  const options = { ...defaults, ...BARE, ...withoutThinking(model), model, maxTurns: 1, systemPrompt: ONLY_THE_TEXT };
  const messages = query({ prompt, options });
  const { text } = await consumeLlmQueryMessages(messages);
  return text || null;
}

export function queryLlm(
  request: LLMQueryRequest,
  model: string,
  defaults: SdkQueryOptions,
  onDebug?: (message: string) => void,
): Promise<LLMQueryResult> {
  const { prompt, systemPrompt, maxTokens, temperature, outputSchema } = request;
  if (temperature !== undefined) onDebug?.(`[queryLlm] temperature ${temperature} is not supported, using the default`);
  const options: SdkQueryOptions = {
    ...defaults,
    ...BARE,
    ...withoutThinking(model),
    ...(maxTokens ? { env: { ...defaults.env, CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(maxTokens) } } : {}),
    model,
    // An answer in a given form takes several.
    maxTurns: 10,
    systemPrompt: systemPrompt ?? ONLY_THE_TEXT,
    ...(outputSchema ? { outputFormat: { type: 'json_schema', schema: outputSchema } } : {}),
  };
  return consumeLlmQueryMessages(query({ prompt, options }), onDebug);
}

/** Gives what there is when a query breaks off; rejects only when there is nothing. */
export async function consumeLlmQueryMessages(
  messages: AsyncIterable<SDKMessage>,
  onDebug?: (message: string) => void,
): Promise<LLMQueryResult> {
  const answer: { text: string; structured?: unknown; warning?: string } = { text: '' };
  try {
    for await (const message of messages) collect(message, answer, onDebug);
  } catch (error) {
    const reason = messageOf(error);
    onDebug?.(`[queryLlm] SDK threw: ${reason} (accumulated ${answer.text.length} chars of partial text)`);
    if (!answer.text.trim() && answer.structured === undefined) throw error;
    answer.warning = `Model stopped early: ${reason}`;
  }
  const { text, structured, warning } = answer;
  return {
    text: structured === undefined ? text.trim() : JSON.stringify(structured, null, 2),
    ...(warning ? { warning } : {}),
  };
}

function collect(
  message: SDKMessage,
  answer: { text: string; structured?: unknown; warning?: string },
  onDebug?: (message: string) => void,
): void {
  if (isRefusedKey(message)) throw new Error('API Error: 401 The key or sign-in was refused');
  // The text of a failed message is the error, not an answer.
  if (message.type === 'assistant' && !message.error) {
    const blocks = message.message.content as { type: string; text?: string }[];
    answer.text += blocks.map((block) => (block.type === 'text' ? (block.text ?? '') : '')).join('');
  }
  if (message.type !== 'result') return;
  if (message.subtype !== 'success') {
    answer.warning = summarizeSdkError(message);
    const { subtype, num_turns, stop_reason, errors = [] } = message;
    onDebug?.(
      `[queryLlm] SDK result subtype=${subtype} num_turns=${num_turns} stop_reason=${stop_reason} errors=${JSON.stringify(errors)}`,
    );
  } else if (message.is_error) throw new Error(message.result || 'The model could not be reached');
  else answer.structured = message.structured_output;
}
