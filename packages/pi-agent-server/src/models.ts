import type { Api, Credential, CredentialStore, Model } from '@earendil-works/pi-ai';
import { ModelRuntime } from '@earendil-works/pi-coding-agent';
import type { PiEndpoint } from '@velto/shared/agent/backend/types';
import type { PiAuth, PiInit, PiRuntimeConfig } from '@velto/shared/agent/pi/protocol';

/** A provider of its own, so that no vendor's key from the environment goes to the user's endpoint. */
const OWN_ENDPOINT = 'custom-endpoint';
/** A credential of a kind that no provider takes. Without any, the library looks for a key in the user's shell. */
const SIGNED_OUT = { type: 'none' } as unknown as Credential;
const UNKNOWN_CONTEXT_WINDOW = 131_072;
const UNKNOWN_MAX_TOKENS = 8192;

const bareId = (id: string) => id.replace(/^pi\//, '');

function toCredential({ credential }: PiAuth): Credential | undefined {
  // The credentials of a cloud account come through the environment.
  if (credential.type === 'iam') return undefined;
  // Only the host refreshes: a refresh token is good once, and here the new one would be lost.
  return credential.type === 'oauth' ? { ...credential, expires: Number.MAX_SAFE_INTEGER } : credential;
}

function endpointModel(id: string, { customEndpoint, customModels = [] }: PiEndpoint) {
  const known = customModels.filter((model) => typeof model !== 'string').find((model) => bareId(model.id) === id);
  const contextWindow = known?.contextWindow ?? UNKNOWN_CONTEXT_WINDOW;
  const input: ('text' | 'image')[] =
    (known?.supportsImages ?? customEndpoint?.supportsImages) ? ['text', 'image'] : ['text'];
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  const maxTokens = Math.min(UNKNOWN_MAX_TOKENS, Math.floor(contextWindow / 4));
  return { id, name: id, reasoning: false, input, cost, contextWindow, maxTokens };
}

/** One of the models that speak the same API as most of the provider's. */
function usualModel(models: readonly Model<Api>[]): Model<Api> | undefined {
  const groups = [...Map.groupBy(models, ({ api }) => api).values()];
  return groups.toSorted((a, b) => b.length - a.length)[0]?.at(-1);
}

/** The models of one connection, and its one credential, which is never written down here. */
export class Models {
  runtime!: ModelRuntime;
  #config: PiRuntimeConfig;
  #credential: Credential | undefined;
  #provider = '';
  readonly #usesEnvironment: boolean;
  readonly #authProvider: string | undefined;
  readonly #endpointIds = new Set<string>();

  private constructor(init: PiInit) {
    this.#config = init;
    this.#authProvider = init.piAuth?.provider ?? init.piAuthProvider;
    this.#usesEnvironment = init.authType === 'environment' || init.piAuth?.credential.type === 'iam';
    if (init.piAuth) this.setAuth(init.piAuth);
    else if (init.apiKey) this.#credential = { type: 'api_key', key: init.apiKey };
  }

  static async create(init: PiInit): Promise<Models> {
    const models = new Models(init);
    const credentials = models.#store();
    models.runtime = await ModelRuntime.create({ credentials, modelsPath: null, allowModelNetwork: false });
    models.configure(init);
    return models;
  }

  setAuth(auth: PiAuth): void {
    this.#credential = toCredential(auth);
  }

  configure(config: PiRuntimeConfig): void {
    const { baseUrl, customEndpoint, providerType, model } = config;
    if (this.#provider) this.runtime.unregisterProvider(this.#provider);
    this.#config = config;
    this.#endpointIds.clear();
    const isOwnEndpoint = Boolean(baseUrl) && (customEndpoint !== undefined || providerType === 'pi_compat');
    this.#provider = isOwnEndpoint ? OWN_ENDPOINT : (this.#authProvider ?? this.#providerOf(bareId(model)));
    if (baseUrl && !isOwnEndpoint) this.runtime.registerProvider(this.#provider, { baseUrl });
  }

  /** Without a name, the provider's first. */
  find(name: string): Model<Api> {
    const id = bareId(name);
    if (this.#provider === OWN_ENDPOINT) return this.#onEndpoint(id);
    const known = this.runtime.getModel(this.#provider, id);
    if (known) return known;
    const [first] = this.runtime.getModels(this.#provider);
    if (!first) throw new Error(`No models known for provider: ${this.#provider}`);
    if (!id) return first;
    // Providers offer models before the catalogue has them; such a one is spoken to like the newest of its family.
    const family = id.split('-')[0]!;
    const relative = this.runtime.getModels(this.#provider).findLast((model) => model.id.startsWith(family));
    return { ...(relative ?? usualModel(this.runtime.getModels(this.#provider)) ?? first), id, name: id };
  }

  #providerOf(id: string): string {
    if (this.runtime.getModel('anthropic', id)) return 'anthropic';
    return this.runtime.getModels().find((model) => model.id === id)?.provider ?? 'anthropic';
  }

  #onEndpoint(id: string): Model<Api> {
    if (!id) throw new Error('This connection names no model. Choose one in the settings.');
    if (!this.#endpointIds.has(id)) {
      this.#endpointIds.add(id);
      this.runtime.registerProvider(OWN_ENDPOINT, {
        baseUrl: this.#config.baseUrl,
        api: this.#config.customEndpoint?.api ?? 'anthropic-messages',
        // The real key comes from the store: here a text with "!" in front would be run as a command.
        apiKey: 'not-needed',
        models: [...this.#endpointIds].map((each) => endpointModel(each, this.#config)),
      });
    }
    return this.runtime.getModel(OWN_ENDPOINT, id)!;
  }

  #store(): CredentialStore {
    const read = async (provider: string) => {
      if (provider !== this.#provider) return undefined;
      const needsNone = this.#usesEnvironment || provider === OWN_ENDPOINT;
      return this.#credential ?? (needsNone ? undefined : SIGNED_OUT);
    };
    return {
      read,
      list: async () =>
        this.#credential && this.#provider ? [{ providerId: this.#provider, type: this.#credential.type }] : [],
      modify: read,
      delete: async () => undefined,
    };
  }
}
