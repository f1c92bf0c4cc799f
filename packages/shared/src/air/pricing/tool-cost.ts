/*
 * Works out the US dollars for one tool call from the text of its result. The parsed result is
 * first searched for a stated cost; failing that, extractUsage brings three shapes of result to
 * one form, priceForModel finds the model's row, and priceUsage multiplies the two. Where that
 * gives nothing above 0, the flat price applies.
 */
import { attempt } from '@velto/core/attempt';
import { isRecord } from '../../utils/is-record.ts';
import { priceForModel, type PriceIndex, type PriceRow } from './prices.ts';

export interface ToolCall {
  toolName?: string;
  toolInput?: unknown;
  toolResult?: string;
}

interface MeteredUsage {
  model?: string;
  inputTokens?: number;
  outputTokens?: number;
  imageTokens?: number;
  images?: number;
}

/** Not plain "cost" or "price": a result that lists products would be charged for them. */
const COST_KEYS = ['cost_usd', 'costUsd', 'total_cost_usd', 'totalCostUsd'];
const MAX_SEARCH_DEPTH = 6;

const asNumber = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : undefined);
const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);
const recordsIn = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);

/**
 * Goes depth first in key order and ends at the first finite number under one of the keys, even a
 * negative one. The result itself is depth 0, and what lies at depth 6 is not opened.
 */
function findNumber(value: unknown, keys: readonly string[], depth = 0): number | undefined {
  if (typeof value !== 'object' || value === null || depth >= MAX_SEARCH_DEPTH) return undefined;
  for (const [key, inner] of Object.entries(value)) {
    const found = (keys.includes(key) ? asNumber(inner) : undefined) ?? findNumber(inner, keys, depth + 1);
    if (found !== undefined) return found;
  }
  return undefined;
}

/**
 * Asked only when image tokens were counted, so there is at least one picture even if no part
 * holds its data.
 */
function countGeminiImages({ candidates }: Record<string, unknown>): number {
  const parts = recordsIn(candidates).flatMap(({ content }) => (isRecord(content) ? recordsIn(content.parts) : []));
  return parts.filter(({ inlineData }) => inlineData).length || 1;
}

function extractUsage(result: Record<string, unknown>): MeteredUsage | undefined {
  const { usageMetadata, usage, data } = result;
  const model = asText(result.model);
  if (isRecord(usageMetadata)) {
    const imageTokens = recordsIn(usageMetadata.candidatesTokensDetails)
      .filter(({ modality }) => modality === 'IMAGE')
      .reduce((sum, { tokenCount }) => sum + (asNumber(tokenCount) ?? 0), 0);
    // The candidates' count is taken to include the image tokens, which are priced apart: 500 with
    // 300 for images leaves 200 for text. The floor of 0 covers details that add up to more than
    // the count.
    return {
      model: asText(result.modelVersion) ?? model,
      inputTokens: asNumber(usageMetadata.promptTokenCount),
      outputTokens: Math.max(0, (asNumber(usageMetadata.candidatesTokenCount) ?? 0) - imageTokens),
      imageTokens,
      images: imageTokens > 0 ? countGeminiImages(result) : undefined,
    };
  }
  if (isRecord(usage)) {
    const inputTokens = asNumber(usage.prompt_tokens) ?? asNumber(usage.input_tokens);
    return { model, inputTokens, outputTokens: asNumber(usage.completion_tokens) ?? asNumber(usage.output_tokens) };
  }
  // Counts one picture for each entry, judged by the first entry alone; without a `url` there, the
  // result has no usage.
  return Array.isArray(data) && isRecord(data[0]) && 'url' in data[0] ? { model, images: data.length } : undefined;
}

function priceUsage({ inputTokens = 0, outputTokens = 0, imageTokens, images = 0 }: MeteredUsage, row: PriceRow) {
  const text = inputTokens * (row.input_cost_per_token ?? 0) + outputTokens * (row.output_cost_per_token ?? 0);
  // A price per image token wins over one per image, so that the same pictures are not charged
  // twice.
  if (imageTokens && row.output_cost_per_image_token) return text + imageTokens * row.output_cost_per_image_token;
  return text + images * (row.output_cost_per_image ?? 0);
}

function parseResult(text = ''): unknown {
  return attempt(() => JSON.parse(text));
}

/** What the tool says that it cost; else what its usage costs; else the flat price. Prices are asked for only then. */
export function computeToolCallCostUsd(call: ToolCall, getIndex: () => PriceIndex, flatFallbackUsd: number): number {
  const result = parseResult(call.toolResult);
  const direct = findNumber(result, COST_KEYS);
  if (direct !== undefined && direct >= 0) return direct;
  const usage = isRecord(result) ? extractUsage(result) : undefined;
  const row = usage?.model && priceForModel(getIndex(), usage.model);
  const metered = row ? priceUsage(usage, row) : 0;
  // A row may lack the price that this usage needs, which gives 0 and so leads to the flat price.
  return metered > 0 ? metered : flatFallbackUsd;
}
