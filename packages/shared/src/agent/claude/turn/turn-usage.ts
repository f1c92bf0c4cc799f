import type { TurnUsage } from '../../backend/events.ts';
import type { SDKResultMessage } from '../sdk-types.ts';

/** What one model message used, in the API's own words. */
export interface MessageTokens {
  input_tokens: number;
  cache_read_input_tokens: number;
  cache_creation_input_tokens: number;
}

type RawUsage = { [Name in keyof MessageTokens]?: number | null };

export const messageTokens = (usage: RawUsage): MessageTokens => ({
  input_tokens: usage.input_tokens ?? 0,
  cache_read_input_tokens: usage.cache_read_input_tokens ?? 0,
  cache_creation_input_tokens: usage.cache_creation_input_tokens ?? 0,
});

export const wholeInput = (tokens: MessageTokens) =>
  tokens.input_tokens + tokens.cache_read_input_tokens + tokens.cache_creation_input_tokens;

const RUN_TOTALS = {
  runInputTokens: 'inputTokens',
  runOutputTokens: 'outputTokens',
  runCacheReadTokens: 'cacheReadInputTokens',
  runCacheCreationTokens: 'cacheCreationInputTokens',
} as const;

type RunTotal = keyof typeof RUN_TOTALS;

/** `last` is the turn's last top-level model message: what the context holds now. `model` has written it. */
export function usageOfResult(result: SDKResultMessage, last: MessageTokens | undefined, model = ''): TurnUsage {
  const models = Object.entries(result.modelUsage ?? {});
  const tokens = last ?? messageTokens(result.usage);
  // The first model is the one that the conversation began with. A name may lack its date, or tell of a larger window.
  const current = models.findLast(([name]) => model && (name.startsWith(model) || model.startsWith(name)));
  const contextWindow = (current ?? models[0])?.[1].contextWindow;
  return {
    inputTokens: wholeInput(tokens),
    outputTokens: result.usage.output_tokens,
    cacheReadTokens: tokens.cache_read_input_tokens,
    cacheCreationTokens: tokens.cache_creation_input_tokens,
    costUsd: result.total_cost_usd,
    ...(contextWindow ? { contextWindow } : {}),
    ...(models.length > 0 ? runTotals(models.map(([, usage]) => usage)) : {}),
  };
}

function runTotals(models: SDKResultMessage['modelUsage'][string][]): { [Name in RunTotal]: number } {
  const sum = (name: RunTotal) => models.reduce((total, model) => total + (model[RUN_TOTALS[name]] ?? 0), 0);
  return {
    runInputTokens: sum('runInputTokens'),
    runOutputTokens: sum('runOutputTokens'),
    runCacheReadTokens: sum('runCacheReadTokens'),
    runCacheCreationTokens: sum('runCacheCreationTokens'),
  };
}
