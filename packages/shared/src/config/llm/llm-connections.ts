/**
 * LLM connections as records: their types and what can be told from a record alone. Windows load this file;
 * the stored operations are in `llm-connection-store.ts`, the Claude environment in `auth-env.ts`.
 */
import type { LlmAuthType } from '../../credentials/types.ts';
import { ANTHROPIC_MODELS, fromBedrockNativeId, type ModelDefinition } from '../models.ts';
import { getPiProviderLabel, PI_PREFERRED_DEFAULTS, USUAL_PREFERRED } from '../models/models-providers.ts';
import { isLoopbackHost } from '../../utils/network/loopback.ts';
import { serverOf } from '../../utils/network/server-of.ts';

export type LlmProviderType = 'anthropic' | 'pi' | 'pi_compat' | 'cursor';

export type { LlmAuthType };

export type CustomEndpointApi = 'anthropic-messages' | 'openai-completions' | 'openai-responses';

export interface CustomEndpointConfig {
  api: CustomEndpointApi;
  /** Whether models on the endpoint accept images, unless a model's own entry says otherwise. */
  supportsImages?: boolean;
}

/** What happens to a message sent while a turn runs: it goes into the turn, or waits for its end. */
export type MidStreamBehavior = 'steer' | 'queue';
export type ModelSelectionMode = 'automaticallySyncedFromProvider' | 'userDefined3Tier';
export type ConnectionModel = string | ModelDefinition;

export interface LlmConnection {
  /** Never changes: credentials, sessions, workspaces and automations name the connection by it. */
  slug: string;
  name: string;
  providerType: LlmProviderType;
  authType: LlmAuthType;
  /** Milliseconds since the epoch, as every time here. */
  createdAt: number;
  /** Provider field of records from older versions. */
  type?: string;
  baseUrl?: string;
  models?: ConnectionModel[];
  defaultModel?: string;
  modelSelectionMode?: ModelSelectionMode;
  /** Provider key in the coding agent's library; for "pi_compat" the one whose protocol the endpoint speaks. */
  piAuthProvider?: string;
  customEndpoint?: CustomEndpointConfig;
  /** Bedrock only. */
  awsRegion?: string;
  midStreamBehavior?: MidStreamBehavior;
  oauthAccountUuid?: string;
  oauthAccountEmail?: string;
  oauthOrganizationUuid?: string;
  oauthOrganizationName?: string;
  oauthProfileVerifiedAt?: number;
  lastUsedAt?: number;
}

/** A connection as listed to windows. The three further fields are never stored. */
export interface LlmConnectionWithStatus extends LlmConnection {
  isAuthenticated: boolean;
  authError?: string;
  isDefault: boolean;
}

export const isAnthropicProvider = (providerType?: string): boolean => providerType === 'anthropic';
export const isPiProvider = (providerType?: string): boolean => providerType === 'pi';
export const isCompatProvider = (providerType?: string): boolean => providerType === 'pi_compat';

/** A server of the user's choice. Its models are those the user named: no list or migration of ours replaces them. */
export function isCustomEndpoint({ providerType, baseUrl }: { providerType?: string; baseUrl?: string }): boolean {
  if (!isAnthropicProvider(providerType)) return isCompatProvider(providerType);
  const address = baseUrl?.trim();
  return Boolean(address) && URL.parse(address!)?.hostname !== 'api.anthropic.com';
}

const VALID_AUTH_TYPES: Readonly<Record<LlmProviderType, readonly LlmAuthType[]>> = {
  anthropic: ['api_key', 'oauth', 'bearer_token'],
  pi: ['api_key', 'oauth', 'iam_credentials', 'environment', 'none'],
  pi_compat: ['api_key_with_endpoint', 'none'],
  cursor: ['none'],
};

export function isValidProviderAuthCombination(providerType: string, authType: string): boolean {
  if (!Object.hasOwn(VALID_AUTH_TYPES, providerType)) return false;
  return VALID_AUTH_TYPES[providerType as LlmProviderType].includes(authType as LlmAuthType);
}

type CredentialStorageType = 'api_key' | 'oauth_token' | 'iam_credentials' | 'service_account';

const STORAGE_TYPES: Readonly<Record<LlmAuthType, CredentialStorageType | null>> = {
  api_key: 'api_key',
  api_key_with_endpoint: 'api_key',
  bearer_token: 'api_key',
  oauth: 'oauth_token',
  iam_credentials: 'iam_credentials',
  service_account_file: 'service_account',
  environment: null,
  none: null,
};

export const authTypeToCredentialStorageType = (authType: LlmAuthType): CredentialStorageType | null =>
  STORAGE_TYPES[authType] ?? null;

/** The provider type that stands for a backend when no connection names one. */
export const getDefaultProviderType = (provider: 'anthropic' | 'pi' | 'cursor'): LlmProviderType => provider;

type PastedCredentialKind = 'oauth_bearer' | 'api_key' | 'oauth_code';

/** What a user pasted. An access token starts like an API key, so it is tested first. */
export function classifyAnthropicCredential(text: string): PastedCredentialKind {
  if (text.startsWith('sk-ant-oat')) return 'oauth_bearer';
  return text.startsWith('sk-ant-') ? 'api_key' : 'oauth_code';
}

/** Whether the address names this very machine, where a server needs no key and no network. */
export function isLoopbackBaseUrl(baseUrl?: string | null): boolean {
  return isLoopbackHost(URL.parse(baseUrl?.trim() ?? '')?.hostname);
}

/** Who reads a connection's key: the server of its own address, else the provider. */
export const serverOfConnection = (
  connection: Pick<LlmConnection, 'baseUrl' | 'piAuthProvider' | 'providerType'>,
): string =>
  connection.baseUrl ? serverOf(connection.baseUrl) : (connection.piAuthProvider ?? connection.providerType);

export const isLocalConnection = (connection: Pick<LlmConnection, 'baseUrl'>): boolean =>
  isLoopbackBaseUrl(connection.baseUrl);

export const setupTestRequiresApiKey = (baseUrl?: string | null): boolean => !isLoopbackBaseUrl(baseUrl);

export const piAuthProviderDisplayName = (piAuthProvider?: string): string | undefined =>
  getPiProviderLabel(piAuthProvider);

/** Lists the models of one provider of the coding agent's library, or of all of them. */
type PiModelResolver = (piAuthProvider?: string) => ModelDefinition[];

let resolvePiModels: PiModelResolver = () => [];

/** Only the main process can ask the provider library; in a window the lists of "pi" connections stay empty. */
export function registerPiModelResolver(resolver: PiModelResolver): void {
  resolvePiModels = resolver;
}

/** Providers write "4-6" and "4.6" for the same version. */
const withDottedVersion = (id: string) => id.replace(/-(\d{1,2})-(\d{1,2})(?=-|$)/g, '-$1.$2');

function preferredRank(modelId: string, preferred: readonly string[]): number {
  // Those that serve the models of many makers write the maker in front.
  const id = modelId.split('/').at(-1)!.toLowerCase();
  const stems = preferred.map(withDottedVersion);
  const rankOf = (name: string) => {
    const candidate = withDottedVersion(name);
    return stems.findIndex((stem) => candidate === stem || candidate.startsWith(`${stem}-`));
  };
  const rank = rankOf(id);
  if (rank >= 0) return rank;
  const bareRank = rankOf(fromBedrockNativeId(id));
  return bareRank >= 0 ? bareRank : preferred.length;
}

const CURSOR_MODEL: ModelDefinition = {
  id: 'auto',
  name: 'Auto',
  shortName: 'Auto',
  description: '',
  provider: 'cursor',
  contextWindow: 200_000,
  supportsThinking: false,
};

/** The models of a connection that has no list of its own; the default model leads. */
export function getDefaultModelsForConnection(providerType: string, piAuthProvider?: string): ModelDefinition[] {
  if (providerType === 'pi_compat') return [];
  if (providerType === 'cursor') return [CURSOR_MODEL];
  if (providerType !== 'pi') return [...ANTHROPIC_MODELS];
  const models = resolvePiModels(piAuthProvider);
  if (!piAuthProvider) return models;
  const hasOwnList = Object.hasOwn(PI_PREFERRED_DEFAULTS, piAuthProvider);
  const preferred = hasOwnList ? PI_PREFERRED_DEFAULTS[piAuthProvider]! : USUAL_PREFERRED;
  return models.toSorted((a, b) => preferredRank(a.id, preferred) - preferredRank(b.id, preferred));
}

export const getModelsForProviderType = getDefaultModelsForConnection;

export const getDefaultModelForConnection = (providerType: string, piAuthProvider?: string): string | undefined =>
  getDefaultModelsForConnection(providerType, piAuthProvider)[0]?.id;

export const connectionModelId = (model: ConnectionModel): string => (typeof model === 'string' ? model : model.id);

/** What the coding-agent server needs to know of a model on an endpoint of the user's own. */
export function toCustomModel(model: ConnectionModel) {
  if (typeof model === 'string') return model;
  const { id, contextWindow, supportsImages } = model;
  const known = {
    ...(contextWindow && { contextWindow }),
    ...(typeof supportsImages === 'boolean' && { supportsImages }),
  };
  return Object.keys(known).length > 0 ? { id, ...known } : id;
}

/** Whether two lists hold the same ids, order and repetition aside. */
export function modelSetEquals(a: readonly string[], b: readonly string[]): boolean {
  const [setA, setB] = [new Set(a), new Set(b)];
  return setA.size === setB.size && a.every((id) => setB.has(id));
}

const LARGE_MODELS = /(^|[-/.])(pro|opus|fable|astra|sol|terra|large|max|ultra|cyber)([-.]|$)/;
/** "Contributor" models cost little since their maker learns from what they are sent. */
const SPECIAL_MODELS = /(^|[-/.])(image|audio|live|tts|realtime|embedding|contributor)([-.]|$)/;

/** Models too dear or too special for side jobs, also where a brand such as "gemini" happens to contain "mini". */
export function isDeniedMiniModelId(modelId: string, _piAuthProvider?: string): boolean {
  const id = modelId.toLowerCase();
  if (LARGE_MODELS.test(id) || SPECIAL_MODELS.test(id)) return true;
  return /gemini|minimax/.test(id) && !/flash|lite/.test(id);
}

/** As words of their own: "ministral" is a brand. */
const SMALL_MODELS = /(^|[^a-z])(mini|haiku|flash)([^a-z]|$)/;

/** Bedrock refuses the profile of another part of the world; "global" ones are open to all. */
function bedrockRegionOf(model: ConnectionModel | undefined): string | undefined {
  const [, region] = /^(?:pi\/)?([a-z]{2}|apac)\./.exec(model ? connectionModelId(model) : '') ?? [];
  return region;
}

/** A stored list may be older than the prices. */
function priceFinder({ piAuthProvider, providerType }: Pick<LlmConnection, 'providerType' | 'piAuthProvider'>) {
  const listed = isPiProvider(providerType) ? resolvePiModels(piAuthProvider) : [];
  const prices = new Map(listed.map(({ id, price }) => [id, price]));
  return (model: ConnectionModel) =>
    (typeof model === 'string' ? undefined : model.price) ?? prices.get(connectionModelId(model));
}

/** The connection's small, fast model for summaries, titles and other side jobs; never a dearer one than its default. */
export function findSmallModel(
  connection: Pick<LlmConnection, 'models' | 'providerType' | 'piAuthProvider' | 'defaultModel'>,
): string | undefined {
  const { models = [], defaultModel, piAuthProvider } = connection;
  const priceOf = priceFinder(connection);
  const own = models.find((model) => connectionModelId(model) === defaultModel) ?? models[0];
  const limit = own === undefined ? Infinity : (priceOf(own) ?? Infinity);
  const searchText = (model: ConnectionModel) =>
    (typeof model === 'string' ? model : `${model.id} ${model.name} ${model.shortName}`).toLowerCase();
  const isReachable = (model: ConnectionModel) => [undefined, bedrockRegionOf(own)].includes(bedrockRegionOf(model));
  const allowed = models.filter(
    (model) =>
      !isDeniedMiniModelId(connectionModelId(model), piAuthProvider) &&
      (priceOf(model) ?? 0) <= limit &&
      isReachable(model),
  );
  const small = allowed.find((model) => SMALL_MODELS.test(searchText(model)));
  const [cheapest] = allowed
    .filter((model) => priceOf(model) !== undefined)
    .toSorted((a, b) => priceOf(a)! - priceOf(b)!);
  const chosen = small ?? cheapest ?? allowed.at(-1) ?? own;
  return chosen && connectionModelId(chosen);
}

export const getMiniModel = findSmallModel;
export const getSummarizationModel = findSmallModel;

export function modelSupportsImages(
  connection: Pick<LlmConnection, 'providerType' | 'models' | 'customEndpoint'>,
  modelId: string,
): boolean {
  if (!isCompatProvider(connection.providerType)) return true;
  const entry = connection.models?.find((model) => connectionModelId(model) === modelId);
  const own = typeof entry === 'object' ? entry.supportsImages : undefined;
  return typeof own === 'boolean' ? own : (connection.customEndpoint?.supportsImages ?? false);
}

/** The connection with the model's image switch set; the very same record when it does not list the model. */
export function setModelSupportsImages<T extends LlmConnection>(connection: T, modelId: string, enabled: boolean): T {
  const index = connection.models?.findIndex((model) => connectionModelId(model) === modelId) ?? -1;
  const entry = connection.models?.[index];
  if (!connection.models || entry === undefined) return connection;
  const fields = typeof entry === 'string' ? { id: entry, name: entry, shortName: entry } : entry;
  // An endpoint's model is known by its id alone; the fields that nobody knows are left out, not invented.
  const changed = { ...fields, supportsImages: enabled } as ModelDefinition;
  return { ...connection, models: connection.models.with(index, changed) };
}

/** The command-line agent runs one process a turn and cannot take a message into it. */
export const defaultMidStreamBehavior = (providerType: string): MidStreamBehavior =>
  providerType === 'cursor' ? 'queue' : 'steer';

export const resolveMidStreamBehavior = (
  connection: Pick<LlmConnection, 'midStreamBehavior' | 'providerType'>,
): MidStreamBehavior => connection.midStreamBehavior ?? defaultMidStreamBehavior(connection.providerType);

type ListedConnection = Pick<LlmConnectionWithStatus, 'slug'> & { isDefault?: boolean };

/** The connection a session runs on, in the order in which the session engine decides. */
export function resolveEffectiveConnectionSlug(
  sessionSlug: string | null | undefined,
  workspaceDefaultSlug: string | null | undefined,
  connections: readonly ListedConnection[],
): string | undefined {
  const listed = (slug: string | null | undefined) => connections.find((connection) => connection.slug === slug)?.slug;
  return listed(sessionSlug) ?? listed(workspaceDefaultSlug) ?? connections.find(({ isDefault }) => isDefault)?.slug;
}

/** Whether the connection that a session is bound to is gone. */
export const isSessionConnectionUnavailable = (
  sessionSlug: string | null | undefined,
  connections: readonly ListedConnection[],
): boolean => Boolean(sessionSlug) && !connections.some(({ slug }) => slug === sessionSlug);
