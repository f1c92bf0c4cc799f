/*
 * Answers which models a provider offers, from fixed tables. The tables hold compact rows, which
 * getPiProviderModels looks up by provider and turns into objects. The count it adds can be larger
 * than the list, for providers that are shown only in part.
 */
import type { Answers } from './mock-client.ts';

/**
 * The order matters beyond the labels: the sort below reads the output cost by its position, 3. A
 * row without the last item counts as a model that does not reason.
 */
type Row = [id: string, name: string, costInput: number, costOutput: number, contextWindow: number, reasoning?: true];

/**
 * The same four models under the id style of each provider: 'anthropic/' gives
 * 'anthropic/claude-opus-4.8', 'anthropic.' gives 'anthropic.claude-opus-4.8'.
 */
const claude = (prefix: string): Row[] => [
  [`${prefix}claude-opus-4.8`, 'Claude Opus 4.8', 5, 25, 1_000_000, true],
  [`${prefix}claude-opus-4.7`, 'Claude Opus 4.7', 5, 25, 1_000_000, true],
  [`${prefix}claude-sonnet-4.6`, 'Claude Sonnet 4.6', 3, 15, 1_000_000, true],
  [`${prefix}claude-haiku-4.5`, 'Claude Haiku 4.5', 1, 5, 200_000, true],
];
/**
 * Kept apart because two of the shortlists contain it.
 */
const CODEX: Row = ['openai/gpt-5.2-codex', 'GPT-5.2 Codex', 1.75, 14, 400_000, true];

/**
 * The order here shows only among models of equal output cost, since the shortlist sorts these
 * rows.
 */
const ROUTED: Row[] = [
  ...claude('anthropic/'),
  CODEX,
  ['xai/grok-4', 'Grok 4', 3, 18, 256_000, true],
  ['google/gemini-2.5-pro', 'Gemini 2.5 Pro', 1.25, 10, 1_048_576, true],
  ['openai/o3', 'o3', 2, 8, 200_000, true],
  ['mistralai/mistral-large', 'Mistral Large', 2, 6, 128_000],
  ['cohere/command-r-plus', 'Command R+', 1, 4.5, 128_000],
  ['openai/o4-mini', 'o4-mini', 1.1, 4.4, 200_000, true],
  ['google/gemini-2.5-flash', 'Gemini 2.5 Flash', 0.3, 2.5, 1_048_576, true],
  ['deepseek/deepseek-r1', 'DeepSeek R1', 0.55, 2.2, 64_000, true],
  ['openai/gpt-5-mini', 'GPT-5 mini', 0.25, 2, 400_000, true],
  ['meta-llama/llama-4-maverick', 'Llama 4 Maverick', 0.15, 0.6, 1_048_576],
  ['mistralai/mistral-small', 'Mistral Small', 0.1, 0.3, 32_768],
  ['google/gemma-3-27b', 'Gemma 3 27B', 0.1, 0.25, 131_072],
  ['qwen/qwen3-32b', 'Qwen3 32B', 0.08, 0.24, 40_960, true],
  ['deepseek/deepseek-chat-v3', 'DeepSeek V3', 0.07, 0.2, 128_000],
  ['meta-llama/llama-4-scout', 'Llama 4 Scout', 0.05, 0.15, 327_680],
  ['microsoft/phi-4', 'Phi-4', 0.03, 0.05, 16_384],
];

/**
 * Keyed by provider id. The openrouter rows go from the dearest output to the cheapest: Grok 4 at
 * 18 moves ahead of Claude Sonnet 4.6 at 15, while the two Opus rows, both at 25, keep their order
 * because the sort is stable. toSorted returns a copy and leaves ROUTED as it is.
 */
const SHORTLISTS: Record<string, Row[]> = {
  openrouter: ROUTED.toSorted((a, b) => b[3] - a[3]),
  groq: [
    ['llama-3.3-70b-versatile', 'Llama 3.3 70B', 0.59, 0.79, 131_072],
    ['llama3-8b-8192', 'Llama 3 8B', 0.05, 0.08, 8192],
    ['gemma2-9b-it', 'Gemma 2 9B', 0.2, 0.2, 8192],
  ],
  mistral: [
    ['mistral-large-2512', 'Mistral Large', 2, 6, 262_144],
    ['mistral-medium-3.1', 'Mistral Medium 3.1', 0.4, 2, 131_072],
    ['mistral-small-3.2-24b-instruct', 'Mistral Small 3.2', 0.1, 0.3, 131_072],
  ],
  deepseek: [
    ['deepseek-v4-pro', 'DeepSeek V4 Pro', 1.74, 3.48, 1_000_000, true],
    ['deepseek-v4-flash', 'DeepSeek V4 Flash', 0.14, 0.28, 1_000_000, true],
  ],
  xai: [
    ['grok-4', 'Grok 4', 3, 18, 256_000, true],
    ['grok-4-fast', 'Grok 4 Fast', 0.2, 0.5, 2_000_000, true],
    ['grok-3-mini-beta', 'Grok 3 Mini', 0.3, 0.5, 131_072, true],
  ],
  cerebras: [['llama-3.3-70b', 'Llama 3.3 70B', 0.85, 1.2, 131_072]],
  huggingface: [['meta-llama/Llama-3.3-70B-Instruct', 'Llama 3.3 70B', 0.6, 0.6, 131_072]],
  'azure-openai-responses': [
    ['gpt-5.6-sol', 'GPT-5.6 Sol', 5, 30, 272_000, true],
    ['gpt-5.6-terra', 'GPT-5.6 Terra', 2.5, 15, 272_000, true],
    ['gpt-5.6-luna', 'GPT-5.6 Luna', 1, 6, 272_000, true],
    ['gpt-5.2', 'GPT-5.2', 1.75, 14, 400_000, true],
    ['gpt-4o', 'GPT-4o', 2.5, 10, 128_000],
    ['gpt-4o-mini', 'GPT-4o mini', 0.15, 0.6, 128_000],
  ],
  'amazon-bedrock': claude('anthropic.'),
  zai: [
    ['glm-5', 'GLM-5', 1, 3.2, 200_000, true],
    ['glm-4.7', 'GLM-4.7', 0.6, 2.2, 200_000, true],
    ['glm-4.7-flash', 'GLM-4.7 Flash', 0, 0, 128_000],
  ],
  'vercel-ai-gateway': [...claude('anthropic/').slice(0, 3), CODEX],
};

/** Providers that have more than their shortlist shows. */
const TOTALS: Record<string, number> = { openrouter: 233, 'vercel-ai-gateway': 129, 'amazon-bedrock': 79 };

export const getPiProviderModels: Answers['getPiProviderModels'] = async (provider) => {
  // An unknown provider gets an empty list and a count of 0, not an error. Ids gain the prefix
  // 'pi/', as in 'pi/openai/o3'.
  const models = (SHORTLISTS[provider] ?? []).map(
    ([id, name, costInput, costOutput, contextWindow, reasoning = false]) => ({
      id: `pi/${id}`,
      name,
      costInput,
      costOutput,
      contextWindow,
      reasoning,
    }),
  );
  // For openrouter this gives 21 models and a count of 233; groq has no total of its own, so its
  // count is the 3 models listed.
  return { models, totalCount: TOTALS[provider] ?? models.length };
};
