import type { AirBlock, AirBlockUsage } from '@velto/shared/air/spec';
import { roundHalfUp } from './format.ts';

interface CostSplit {
  inputUsd?: number;
  outputUsd?: number;
}

/** What a conversation has cost so far. */
export interface AirNodeUsage extends CostSplit {
  /** With what was written to the cache, which is paid too. */
  input: number;
  output: number;
  cached: number;
  /** Model and tools together. */
  cost?: number;
  toolCost?: number;
}

type Priced = Pick<AirBlockUsage, 'inputTokens' | 'outputTokens' | 'cacheCreationTokens' | 'costUsd'>;
type Spender = Pick<AirBlock, 'id' | 'ranAt' | 'usage'>;

const W_INPUT = 1;
const W_OUTPUT = 5;
const W_CACHE_WRITE = 1.25;

/**
 * Only the total is reported, and 0 by a model without a known price. The halves are estimates, rounded as they are
 * shown so that they add up to it.
 */
export function splitCost({ inputTokens, outputTokens, cacheCreationTokens = 0, costUsd }: Priced): CostSplit {
  const inputWeight = inputTokens * W_INPUT + cacheCreationTokens * W_CACHE_WRITE;
  const weight = inputWeight + outputTokens * W_OUTPUT;
  if (!costUsd || weight <= 0) return {};
  const unit = costUsd >= 0.01 ? 100 : 10_000;
  const total = roundHalfUp(costUsd * unit);
  const input = Math.min(Math.max(roundHalfUp(((costUsd * inputWeight) / weight) * unit), 0), total);
  return { inputUsd: input / unit, outputUsd: (total - input) / unit };
}

/** Each answer's own model cost, by block id: old records hold the running total of their session. */
export function correctedCosts(blocks: readonly Spender[]): Map<string, number> {
  const costs = new Map<string, number>();
  let running = 0;
  for (const { id, usage } of blocks.toSorted((a, b) => (a.ranAt ?? 0) - (b.ranAt ?? 0))) {
    if (typeof usage?.costUsd !== 'number') continue;
    costs.set(id, usage.perRun ? usage.costUsd : Math.max(0, usage.costUsd - running));
    if (!usage.perRun) running = usage.costUsd;
  }
  return costs;
}

export function nodeUsage(blocks: readonly Spender[], corrected = correctedCosts(blocks)): AirNodeUsage | undefined {
  const usages = blocks.flatMap(({ id, usage }) =>
    usage ? [{ ...usage, costUsd: corrected.get(id) ?? usage.costUsd }] : [],
  );
  if (usages.length === 0) return undefined;
  const sum = (field: Exclude<keyof AirBlockUsage, 'perRun'>) =>
    usages.reduce((total, usage) => total + (usage[field] ?? 0), 0);
  const model = {
    inputTokens: sum('inputTokens'),
    outputTokens: sum('outputTokens'),
    cacheCreationTokens: sum('cacheCreationTokens'),
    costUsd: sum('costUsd'),
  };
  const toolCost = sum('toolCostUsd');
  const cost = model.costUsd + toolCost;
  return {
    input: model.inputTokens + model.cacheCreationTokens,
    output: model.outputTokens,
    cached: sum('cachedTokens'),
    ...(cost > 0 && { cost }),
    ...(toolCost > 0 && { toolCost }),
    ...splitCost(model),
  };
}
