/**
 * What the application knows about models without asking a provider. Plain data and pure functions, so that
 * windows can load it too; what the coding agent's provider library knows is in `models/models-pi.ts`.
 */
import { bedrockToBareId, normalizeDeprecatedModelId } from './models/models-bedrock.ts';

export * from './models/models-bedrock.ts';
export * from './models/models-providers.ts';

export interface ModelDefinition {
  /** As the provider takes it; ids of the coding agent's library start with "pi/". */
  id: string;
  name: string;
  shortName: string;
  description: string;
  /** Translation key that windows show instead of `description`. */
  descriptionKey?: string;
  provider: string;
  /** In tokens. */
  contextWindow: number;
  /** False when the model takes no thinking setting. */
  supportsThinking?: boolean;
  supportsImages?: boolean;
  /** Dollars for a million tokens in and another out, where the library knows it. */
  price?: number;
}

/** What callers assume for a model whose context window is unknown. */
export const FALLBACK_CONTEXT_WINDOW = 200_000;

const claude = (id: string, name: string, description: string, contextWindow: number): ModelDefinition => {
  const shortName = name.split(' ')[0]!;
  const descriptionKey = `model.${shortName.toLowerCase()}Desc`;
  return { id, name, shortName, description, descriptionKey, provider: 'anthropic', contextWindow };
};

export const MODEL_REGISTRY: readonly ModelDefinition[] = [
  claude('claude-opus-5', 'Opus 5', 'Most capable for complex work', 1_000_000),
  claude('claude-opus-4-8', 'Opus 4.8', 'Previous Opus generation', 1_000_000),
  claude('claude-opus-4-7', 'Opus 4.7', 'Older Opus generation', 1_000_000),
  claude('claude-sonnet-5', 'Sonnet 5', 'Best combination of speed and intelligence', 1_000_000),
  claude('claude-sonnet-4-6', 'Sonnet 4.6', 'Previous Sonnet generation', 200_000),
  claude('claude-haiku-4-5-20251001', 'Haiku 4.5', 'Fastest for quick answers', 200_000),
  claude('claude-fable-5', 'Fable 5', 'Next-generation model for complex work', 1_000_000),
];

export const getModelById = (modelId: string): ModelDefinition | undefined =>
  MODEL_REGISTRY.find((model) => model.id === modelId);

export const getModelsByProvider = (provider: string): ModelDefinition[] =>
  MODEL_REGISTRY.filter((model) => model.provider === provider);

export function getModelIdByShortName(shortName: string): string {
  const model = MODEL_REGISTRY.find((entry) => entry.shortName === shortName);
  if (!model) throw new Error(`No model has the short name "${shortName}"`);
  return model.id;
}

export const ANTHROPIC_MODELS: readonly ModelDefinition[] = getModelsByProvider('anthropic');
export const MODELS = ANTHROPIC_MODELS;
export const DEFAULT_MODEL = getModelIdByShortName('Opus');

export const getModelContextWindow = (modelId: string): number | undefined => getModelById(modelId)?.contextWindow;
export const getModelProvider = (modelId: string): string | undefined => getModelById(modelId)?.provider;

/** The small model for summaries, titles and quick checks when nothing else is configured. */
export const getDefaultSummarizationModel = (): string => getModelIdByShortName('Haiku');

function deriveName(modelId: string): string {
  const bareId = bedrockToBareId(normalizeDeprecatedModelId(modelId))
    .replace('claude-', '')
    .replace(/-\d{8}$/, '');
  const [family, ...version] = bareId.split('-');
  if (!family) return modelId;
  const name = family.charAt(0).toUpperCase() + family.slice(1);
  return version.length > 0 ? `${name} ${version.join('.')}` : name;
}

export const getModelDisplayName = (modelId: string): string => getModelById(modelId)?.name ?? deriveName(modelId);

export function getModelShortName(modelId: string): string {
  const known = getModelById(modelId);
  if (known) return known.shortName;
  if (modelId.includes('/')) return modelId.slice(modelId.lastIndexOf('/') + 1) || modelId;
  return deriveName(modelId);
}

/** Whether an id names a Claude model, in any of the forms in which providers write it. */
export const isClaudeModel = (modelId: string): boolean =>
  /^(pi\/)?(anthropic\/|([a-z]+\.)?anthropic\.)?claude-/i.test(modelId);

const ADAPTIVE_THINKING_ALWAYS_ON = ['claude-fable-5'];

/** Models that refuse a request to switch their thinking off. */
export function isAdaptiveThinkingAlwaysOnModel(modelId: string): boolean {
  const bareId = bedrockToBareId(modelId.replace(/^pi\//, '')).replace(/^anthropic\//, '');
  return ADAPTIVE_THINKING_ALWAYS_ON.includes(bareId);
}

/** Opus 4.6 in every way that providers write it. */
export function isDeprecatedClaudeOpus46Model(modelId: string): boolean {
  const id = modelId.toLowerCase().replace(/^pi\//, '');
  return /^(anthropic\/)?claude-opus-4[-.]6$/.test(id) || /^(.*\.)?anthropic\.claude-opus-4-6-v1$/.test(id);
}
