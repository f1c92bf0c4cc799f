/*
 * Fetches the model lists of the stored connections and writes them back, at the start, on request
 * and by timer. These ways all lead through refreshConnection, which lets one refresh run per
 * connection at a time. A refresh reads the connection, asks its provider, checks that the
 * connection still means the same provider and account, and then stores the list. If the provider
 * fails, the stored list stays, or the built-in one fills an empty list. One service is kept for
 * the whole process and has to be initialized before it is asked for.
 */
import type { ModelFetchCredentials, ModelFetchResult } from '@velto/shared/agent/backend/drivers/types';
import {
  getLlmConnection,
  getLlmConnections,
  updateLlmConnection,
} from '@velto/shared/config/llm/llm-connection-store';
import {
  getModelsForProviderType,
  isCustomEndpoint,
  type LlmConnection,
  type LlmProviderType,
} from '@velto/shared/config/llm/llm-connections';
import { findOfferedModel } from '@velto/shared/config/models/models-bedrock';
import { messageOf } from '@velto/shared/utils/message-of';
import { readModelCredentials } from './credentials.ts';
import { modelLog } from './fetcher-platform.ts';
import { COPILOT_REFRESH_INTERVAL_MS, isCopilotConnection, MODEL_FETCHERS, type ModelFetcher } from './fetchers.ts';

/**
 * Beyond this count a list that the user is said to have chosen is logged as odd, but still kept.
 */
const SUSPICIOUS_TIER_COUNT = 10;

type Fetchers = Partial<Record<LlmProviderType, ModelFetcher>>;
type CredentialsLookup = (slug: string) => Promise<ModelFetchCredentials>;

/** Keeps the model lists of the stored connections current. */
export class ModelRefreshService {
  /**
   * Holds at most one interval for a slug.
   */
  readonly #timers = new Map<string, NodeJS.Timeout>();
  /**
   * An entry exists only while its refresh runs, whether that ends well or not.
   */
  readonly #inFlight = new Map<string, Promise<void>>();
  readonly #fetchers: Fetchers;
  readonly #getCredentials: CredentialsLookup;

  constructor(fetchers: Fetchers = MODEL_FETCHERS, getCredentials: CredentialsLookup = readModelCredentials) {
    this.#fetchers = fetchers;
    this.#getCredentials = getCredentials;
  }

  /** One refresh, which concurrent callers share. */
  refreshConnection(slug: string): Promise<void> {
    const running = this.#inFlight.get(slug);
    if (running) return running;
    // Nothing is awaited between the lookup and the set, so two callers can't both start a
    // refresh. The removal runs after the set even if the refresh ends at once, because a finally
    // callback is never called synchronously.
    const refresh = this.#refresh(slug).finally(() => this.#inFlight.delete(slug));
    this.#inFlight.set(slug, refresh);
    return refresh;
  }

  /** For a connection that was just set up: a refresh, and from then on the periodic ones. */
  async refreshNow(slug: string): Promise<void> {
    await this.refreshConnection(slug);
    // Read again after the wait, since the connection may have changed or gone meanwhile, and its
    // provider decides the interval.
    const connection = getLlmConnection(slug);
    if (connection) this.#startPeriodic(connection);
  }

  /** Returns at once; the first refreshes go on beside the start. */
  startAll(): void {
    for (const connection of getLlmConnections()) {
      const { slug, providerType } = connection;
      if (isCustomEndpoint(connection) || !this.#fetchers[providerType]) continue;
      this.#refreshDetached(slug, 'Initial');
      this.#startPeriodic(connection);
    }
  }

  startTimer(slug: string, intervalMs: number): void {
    // A running timer keeps its interval. To change that, the connection has to be stopped first.
    if (this.#timers.has(slug)) return;
    const timer = setInterval(() => this.#refreshDetached(slug, 'Periodic'), intervalMs);
    // Unref keeps a waiting timer from holding the process open.
    this.#timers.set(slug, timer.unref());
  }

  stopConnection(slug: string): void {
    // Does nothing for a slug without a timer. A refresh that is already running goes on to its
    // end.
    clearInterval(this.#timers.get(slug));
    this.#timers.delete(slug);
  }

  stopAll(): void {
    // Deleting entries of a map while walking its keys is well defined, so no copy is needed.
    for (const slug of this.#timers.keys()) {
      this.stopConnection(slug);
      modelLog().info(`Stopped model refresh timer for ${slug}`);
    }
  }

  #startPeriodic(connection: LlmConnection): void {
    if (isCustomEndpoint(connection)) return;
    // Copilot has to be asked about first: its provider type is "pi", whose fetcher gives an
    // interval of zero.
    const interval = isCopilotConnection(connection)
      ? COPILOT_REFRESH_INTERVAL_MS
      : this.#fetchers[connection.providerType]?.refreshIntervalMs;
    // Leaves out both zero and a provider without a fetcher. An interval of zero would fire
    // without pause.
    if (interval) this.startTimer(connection.slug, interval);
  }

  #refreshDetached(slug: string, kind: 'Initial' | 'Periodic'): void {
    // Nobody waits for this promise, so a failure has to end here instead of as an unhandled
    // rejection.
    this.refreshConnection(slug).catch((error) =>
      modelLog().warn(`${kind} model refresh failed for ${slug}: ${messageOf(error)}`),
    );
  }

  async #refresh(slug: string): Promise<void> {
    // A setup may change the connection while its old provider still answers. Then that answer is worth nothing,
    // and who waits for this refresh waits for the new provider's list.
    for (let attempt = 1; attempt <= 2; attempt++) {
      const connection = getLlmConnection(slug);
      if (!connection) return modelLog().warn(`Model refresh: connection not found: ${slug}`);
      if (isCustomEndpoint(connection)) return;
      const fetcher = this.#fetchers[connection.providerType];
      if (!fetcher) return modelLog().warn(`Model refresh: no fetcher for provider type: ${connection.providerType}`);
      const { fetched, credentials } = await this.#fetch(connection, fetcher);
      // Read again because the request took time. A connection that was deleted meanwhile must not
      // be written back.
      const current = getLlmConnection(slug);
      if (!current) return;
      // The credentials count as well, so a key replaced during the request leads to another
      // attempt. If the second attempt is outdated too, the loop ends and nothing is stored.
      if (identityOf(current, await this.#tryCredentials(slug)) !== identityOf(connection, credentials)) continue;
      // Stores on the basis of the later reading, so that a default chosen during the request is
      // respected.
      return storeModels(current, fetched);
    }
  }

  async #fetch(connection: LlmConnection, fetcher: ModelFetcher) {
    const { slug, providerType, piAuthProvider } = connection;
    // Declared outside the try so that the catch can still return what was read. It stays
    // undefined if reading the credentials was what failed.
    let credentials: ModelFetchCredentials | undefined;
    try {
      credentials = await this.#getCredentials(slug);
      // The log tells whether there are tokens, not what they are.
      const hasOAuthRefresh = Boolean(credentials.oauthRefreshToken);
      const hasOAuthAccess = Boolean(credentials.oauthAccessToken);
      modelLog().info(
        `Model refresh [${slug}]: fetching (provider=${providerType}, piAuth=${piAuthProvider}, ` +
          `hasOAuthRefresh=${hasOAuthRefresh}, hasOAuthAccess=${hasOAuthAccess})`,
      );
      const fetched = await fetcher.fetchModels(connection, credentials);
      const ids = fetched.models.map((model) => model.id);
      modelLog().info(`Model refresh [${slug}]: fetched ${ids.length} models: ${ids.join(', ')}`);
      return { fetched, credentials };
    } catch (error) {
      modelLog().warn(`Model refresh [${slug}]: provider fetch failed: ${messageOf(error)}`);
      // A missing list marks the failure, and storeModels picks the fallback. The credentials go
      // along so that the comparison of identities works after a failure too.
      return { credentials };
    }
  }

  #tryCredentials(slug: string): Promise<ModelFetchCredentials | undefined> {
    // A failed lookup gives undefined, just as in a failed fetch. Two failures in a row thus
    // compare as equal, and the fallback can still be stored.
    return this.#getCredentials(slug).catch(() => undefined);
  }
}

/** What decides whose models a connection offers. */
const identityOf = (connection: LlmConnection, credentials: ModelFetchCredentials | undefined): string =>
  JSON.stringify([
    connection.providerType,
    connection.piAuthProvider,
    connection.baseUrl,
    connection.modelSelectionMode,
    credentials,
  ]);

function storeModels(connection: LlmConnection, fetched: ModelFetchResult | undefined): void {
  const { slug, providerType, piAuthProvider, modelSelectionMode } = connection;
  const stored = connection.models ?? [];
  const say = (text: string) => `Model refresh [${slug}]: ${text}`;
  if (!fetched && stored.length > 0) {
    return modelLog().warn(say(`keeping ${stored.length} stale persisted models (live fetch failed)`));
  }
  // The built-in list stands in for a failed request only. An empty answer stays empty and ends at
  // the next line, with the stored models unchanged.
  const models = fetched?.models ?? getModelsForProviderType(providerType, piAuthProvider);
  if (models.length === 0) return modelLog().warn(say('no models available from any source'));
  if (!fetched) modelLog().info(say(`using ${models.length} models from MODEL_REGISTRY`));
  const isUserDefined = providerType === 'pi' && modelSelectionMode === 'userDefined3Tier';
  // A chosen list is kept only if it has entries, otherwise there would be nothing to offer.
  // Copilot's list is replaced in spite of the choice.
  if (isUserDefined && stored.length > 0 && !isCopilotConnection(connection)) {
    modelLog().info(say(`preserving user-defined Pi model list (${stored.length} models)`));
    if (stored.length <= SUSPICIOUS_TIER_COUNT) return;
    return modelLog().warn(say(`userDefined3Tier has suspicious model count (${stored.length})`));
  }
  const ids = models.map((model) => model.id);
  // Gives the id as the new list spells it: a default of "pi/newer" is found as "newer", and that
  // spelling is then stored.
  const kept = connection.defaultModel && findOfferedModel(connection.defaultModel, ids);
  // With a default of "old", a list of "a" and "b" and a server default of "b", the result is "b";
  // without a server default it is "a".
  const defaultModel = kept || fetched?.serverDefault || ids[0];
  // The default is written only when it changes; spreading false adds nothing.
  updateLlmConnection(slug, { models, ...(defaultModel !== connection.defaultModel && { defaultModel }) });
}

let service: ModelRefreshService | undefined;

export function initModelRefreshService(): ModelRefreshService {
  // Stops the timers of an earlier service, which would otherwise go on beside those of the new
  // one.
  service?.stopAll();
  service = new ModelRefreshService();
  return service;
}

export function getModelRefreshService(): ModelRefreshService {
  if (!service) throw new Error('The model refresh service has not been started');
  return service;
}
