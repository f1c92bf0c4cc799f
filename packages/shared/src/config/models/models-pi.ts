/**
 * The models of the coding agent's provider library. Main process only: the library takes a tenth of a second to
 * load, and windows cannot load it at all.
 */
import type { PiApiKeyProvider, PiModelInfo, PiProviderModels } from '../../protocol/llm-connections.ts';
import { findSmallModel, getDefaultModelsForConnection, registerPiModelResolver } from '../llm/llm-connections.ts';
import { isDeprecatedClaudeOpus46Model, normalizeDeprecatedModelId, type ModelDefinition } from '../models.ts';
import { DEFAULT_KEY_PLACEHOLDER, formatProviderName, PI_PROVIDER_DISPLAY } from './models-providers.ts';
import { providerLibrary } from './provider-library.ts';

/** What we read of the library's models. */
interface PiLibraryModel {
  id: string;
  name: string;
  contextWindow: number;
  reasoning: boolean;
  baseUrl?: string;
  cost: { input: number; output: number };
}

const PI_EXCLUDED_MODELS: ReadonlySet<string> = new Set([
  'gemini-1.5-flash',
  'gemini-1.5-flash-8b',
  'gemini-1.5-pro',
  'gemini-2.0-flash',
  'gemini-2.0-flash-lite',
  // Some catalogues still list this alias, but it fails at run time with an API key.
  'codex-mini-latest',
]);
const PI_EXCLUDED_MODEL_PREFIXES = ['gpt-4'];

/** Reached by a sign-in or by cloud credentials, never by a pasted key alone. */
const PI_EXCLUDED_PROVIDERS: ReadonlySet<string> = new Set([
  'github-copilot',
  'openai-codex',
  'google-vertex',
  'google-ai-ultra',
  'cloudflare-ai-gateway',
  'cloudflare-workers-ai',
]);

const LEADING_PROVIDERS = ['anthropic', 'google', 'openai'];

export function piModelToDefinition(model: PiLibraryModel): ModelDefinition {
  const { id, name, contextWindow, reasoning, cost } = model;
  const price = cost.input + cost.output;
  const shortName = name.length <= 20 ? name : (name.split(/[\s-]+/).at(-1) ?? name);
  return {
    id: `pi/${id}`,
    name,
    shortName,
    description: '',
    provider: 'pi',
    contextWindow,
    supportsThinking: reasoning,
    // Sign-ins have no prices, and the library writes nothing for what it doesn't know.
    ...(price > 0 && { price }),
  };
}

export const isExcludedPiModel = (modelId: string): boolean =>
  PI_EXCLUDED_MODELS.has(modelId) ||
  isDeprecatedClaudeOpus46Model(modelId) ||
  PI_EXCLUDED_MODEL_PREFIXES.some((prefix) => modelId.startsWith(prefix));

/** Bedrock answers these only through an inference profile of a region. */
export const isBareBedrockClaudeModel = (modelId: string): boolean => modelId.startsWith('anthropic.claude-');

/** Every model of a provider as the library has it; none for a provider that it does not know. */
function listLibraryModels(piAuthProvider: string): PiLibraryModel[] {
  try {
    const { getBuiltinModels } = providerLibrary();
    return getBuiltinModels(piAuthProvider as Parameters<typeof getBuiltinModels>[0]);
  } catch {
    return [];
  }
}

function offeredModels(piAuthProvider: string): PiLibraryModel[] {
  const offered = listLibraryModels(piAuthProvider).filter((model) => !isExcludedPiModel(model.id));
  if (piAuthProvider !== 'amazon-bedrock') return offered;
  // The start-up migrations replace retired ids, so offering them would rewrite the connection at every start.
  return offered.filter(({ id }) => !isBareBedrockClaudeModel(id) && normalizeDeprecatedModelId(id) === id);
}

export const getPiModelsForAuthProvider = (piAuthProvider: string): ModelDefinition[] =>
  offeredModels(piAuthProvider).map(piModelToDefinition);

export const getAllPiModels = (): ModelDefinition[] =>
  providerLibrary()
    .getBuiltinProviders()
    .flatMap(listLibraryModels)
    .filter((model) => !isExcludedPiModel(model.id))
    .map(piModelToDefinition);

export function getPiApiKeyProviders(): PiApiKeyProvider[] {
  const rank = (key: string) => (LEADING_PROVIDERS.indexOf(key) + 1 || LEADING_PROVIDERS.length + 1) - 1;
  return providerLibrary()
    .getBuiltinProviders()
    .filter((key) => !PI_EXCLUDED_PROVIDERS.has(key) && listLibraryModels(key).length > 0)
    .map((key) => ({
      key,
      ...(PI_PROVIDER_DISPLAY[key] ?? { label: formatProviderName(key), placeholder: DEFAULT_KEY_PLACEHOLDER }),
    }))
    .toSorted((a, b) => rank(a.key) - rank(b.key) || a.label.localeCompare(b.label));
}

export const getPiProviderBaseUrl = (piAuthProvider: string): string | undefined =>
  listLibraryModels(piAuthProvider)[0]?.baseUrl || undefined;

const PRICED_EACH_END = 10;

/** A new connection begins with the first. The dearest of a provider costs ten times as much as its usual one. */
function suggestModels(piAuthProvider: string): string[] | undefined {
  const models = getDefaultModelsForConnection('pi', piAuthProvider);
  const [best, ...others] = models;
  const cheap = findSmallModel({ providerType: 'pi', piAuthProvider, models });
  if (!best || !cheap) return undefined;
  const isLesser = ({ id, price = 0 }: ModelDefinition) => id !== cheap && price <= (best.price ?? Infinity);
  return [best.id, others.find(isLesser)?.id ?? best.id, cheap];
}

/** The models of a provider from which a user picks three. */
export function getPiProviderModels(piAuthProvider: string): PiProviderModels {
  const models = offeredModels(piAuthProvider)
    .map(({ id, name, cost, contextWindow, reasoning }): PiModelInfo => ({
      id: `pi/${id}`,
      name,
      costInput: cost.input,
      costOutput: cost.output,
      contextWindow,
      reasoning,
    }))
    .toSorted((a, b) => b.costInput - a.costInput || b.costOutput - a.costOutput);
  const suggested = suggestModels(piAuthProvider);
  const isOffered = ({ id }: PiModelInfo, index: number) =>
    index < PRICED_EACH_END || index >= models.length - PRICED_EACH_END || suggested?.includes(id);
  return { models: models.filter(isOffered), totalCount: models.length, ...(suggested && { suggested }) };
}

/** Lets connections of type "pi" find their models; the main process calls it before it reads any connection. */
export function installPiModelResolver(): void {
  registerPiModelResolver((piAuthProvider) =>
    piAuthProvider ? getPiModelsForAuthProvider(piAuthProvider) : getAllPiModels(),
  );
}
