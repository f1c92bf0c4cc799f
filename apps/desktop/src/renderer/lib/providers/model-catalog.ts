import {
  connectionModelId,
  getDefaultModelsForConnection,
  type ConnectionModel,
  type LlmConnectionWithStatus,
} from '@velto/shared/config/llm/llm-connections';
import { ANTHROPIC_MODELS, getModelById, getModelShortName } from '@velto/shared/config/models';

type Connection = Pick<
  LlmConnectionWithStatus,
  'slug' | 'name' | 'providerType' | 'piAuthProvider' | 'models' | 'isAuthenticated'
>;

/** One section of a model picker. */
export interface ModelProviderGroup {
  /** Chooses the mark. */
  provider: string;
  label: string;
  /** Who pays for a model that is picked here; two connections may serve the same one. */
  connectionSlug?: string;
  models: { id: string; name: string }[];
}

export interface ModelCatalog {
  groups: ModelProviderGroup[];
  /** For a model whose connection nobody chose: the last that serves it. */
  modelToConnection: Map<string, string>;
}

/** Offered while no connection is signed in, so that a picker is never empty. */
export const FALLBACK_MODEL_GROUPS: ModelProviderGroup[] = [
  { provider: 'anthropic', label: 'Anthropic', models: ANTHROPIC_MODELS.map(({ id, name }) => ({ id, name })) },
];

/** A connection's own list holds, also an empty one. One model may fill several of its tiers. */
export function modelsOf({ models, providerType, piAuthProvider }: Connection): ConnectionModel[] {
  const listed = models ?? getDefaultModelsForConnection(providerType, piAuthProvider);
  return [...new Map(listed.map((model) => [connectionModelId(model), model])).values()];
}

/** Two versions of a family share its short name, so where a list has both, each goes by its whole name. */
export function namesWithin(models: readonly ConnectionModel[]): (id: string) => string {
  const alike = Map.groupBy(models.map(connectionModelId), getModelShortName);
  return (id) => {
    const name = getModelShortName(id);
    return (alike.get(name)?.length ?? 0) > 1 ? (getModelById(id)?.name ?? id) : name;
  };
}

function named(models: readonly ConnectionModel[]) {
  const nameOf = namesWithin(models);
  return models.map((model) => {
    const { id, name } = typeof model === 'string' ? { id: model, name: '' } : model;
    return { id, name: name || nameOf(id) };
  });
}

export function buildModelCatalog(connections: readonly Connection[]): ModelCatalog {
  const catalog: ModelCatalog = { groups: [], modelToConnection: new Map() };
  for (const connection of connections) {
    const { slug, name, providerType, piAuthProvider, isAuthenticated } = connection;
    const models = isAuthenticated ? named(modelsOf(connection)) : [];
    if (models.length === 0) continue;
    for (const { id } of models) catalog.modelToConnection.set(id, slug);
    const provider = providerType === 'anthropic' ? providerType : piAuthProvider || providerType;
    catalog.groups.push({ provider, label: name, connectionSlug: slug, models });
  }
  return catalog;
}

export const resolveModelName = (groups: readonly ModelProviderGroup[], id: string): string =>
  groups.flatMap(({ models }) => models).find((model) => model.id === id)?.name ?? id;
