import { type EngineText, say } from '../../../i18n/say.ts';
import { refreshChatGptTokens } from '../../../auth/chatgpt-oauth.ts';
import { whyNotRenewed } from '../../../auth/token-endpoint.ts';
import { getCredentialManager } from '../../../credentials/manager.ts';
import { debug } from '../../../utils/debug.ts';
import type { BackendConfig, PiBackendRuntime } from '../../backend/types.ts';
import type { PiAuth } from '../protocol.ts';

export const REFRESH_AHEAD_MS = 300_000;
const REFRESH_LIMIT_MS = 30_000;

/** By connection, for all agents: a refresh token is good only once. */
const runningRefreshes = new Map<string, Promise<void>>();
/** By connection: the refresh token of which its user was told that it failed. Each refused message tries it again. */
const toldOf = new Map<string, string>();

const logged = (error: unknown) => {
  debug('[PiAgent] Reading a credential failed:', error);
  return null;
};

/** The credential of an agent's connection, in the forms that its server takes. */
export class PiCredentials {
  readonly #config: BackendConfig;
  readonly #slug: string;
  readonly #onAuthRequired: (message: EngineText) => void;

  constructor(config: BackendConfig, onAuthRequired: (message: EngineText) => void) {
    this.#config = config;
    this.#slug = config.connectionSlug ?? 'pi';
    this.#onAuthRequired = onAuthRequired;
  }

  get #runtime(): PiBackendRuntime {
    return (this.#config.runtime ?? {}) as PiBackendRuntime;
  }

  async forStart(): Promise<{ piAuth: PiAuth | null; apiKey: string }> {
    await this.refreshIfExpiring();
    const piAuth = await this.getPiAuth();
    const takesLegacyKey = !piAuth && !this.#runtime.customEndpoint;
    return { piAuth, apiKey: (takesLegacyKey && (await this.#legacyKey().catch(logged))) || '' };
  }

  async getPiAuth(): Promise<PiAuth | null> {
    // An endpoint that names no provider speaks the protocol of Anthropic.
    const provider = this.#runtime.piAuthProvider ?? (this.#config.providerType === 'pi_compat' && 'anthropic');
    if (!provider) return null;
    const credential = await this.#read().catch(logged);
    return credential && { provider, credential };
  }

  async #read(): Promise<PiAuth['credential'] | null> {
    const store = getCredentialManager();
    if (this.#config.authType === 'oauth') {
      if (!(await store.isSignedInAtServer(this.#slug))) return null;
      const { accessToken: access, refreshToken = '', expiresAt = 0 } = (await store.getLlmOAuth(this.#slug)) ?? {};
      return access ? { type: 'oauth', access, refresh: refreshToken, expires: expiresAt } : null;
    }
    if (this.#config.authType === 'iam_credentials') {
      const iam = await store.getLlmIamCredentials(this.#slug);
      return iam && { type: 'iam', ...iam };
    }
    const key = await store.getLlmApiKey(this.#slug);
    return key ? { type: 'api_key', key } : null;
  }

  async #legacyKey(): Promise<string | null> {
    const store = getCredentialManager();
    const own = (await store.isSignedInAtServer(this.#slug)) && (await store.getLlmOAuth(this.#slug))?.accessToken;
    if (own) return own;
    // The application's Anthropic key goes to nobody else.
    const { piAuthProvider, baseUrl } = this.#runtime;
    const isClaude = /^(?:pi\/)?claude-/.test(this.#config.model ?? '');
    const isAnthropic = piAuthProvider ? piAuthProvider === 'anthropic' : isClaude;
    return isAnthropic && !baseUrl ? store.getApiKey() : null;
  }

  async refreshIfExpiring(): Promise<void> {
    if (this.#config.authType !== 'oauth') return;
    // After a refused token the engine builds a new agent at once, while the old one still refreshes.
    await runningRefreshes.get(this.#slug);
    const tokens = await getCredentialManager().getLlmOAuth(this.#slug).catch(logged);
    const unknownExpiry = this.#runtime.piAuthProvider === 'github-copilot' ? 0 : Infinity;
    if (!tokens?.refreshToken || (tokens.expiresAt || unknownExpiry) >= Date.now() + REFRESH_AHEAD_MS) return;
    await this.refresh();
  }

  /** Never fails: the host is told that the user has to sign in again. */
  refresh(): Promise<void> {
    const slug = this.#slug;
    const running = runningRefreshes.get(slug) ?? this.#renew().finally(() => runningRefreshes.delete(slug));
    runningRefreshes.set(slug, running);
    return running;
  }

  async #renew(): Promise<void> {
    const store = getCredentialManager();
    let old: string | undefined;
    try {
      old = (await store.getLlmOAuth(this.#slug))?.refreshToken;
      if (!old) return this.#onAuthRequired(say('engine.signIn.notRenewable'));
      const tokens = await requestTokens(this.#runtime.piAuthProvider, old);
      // A sign-out or a new sign-in in the meantime stands.
      if ((await store.getLlmOAuth(this.#slug))?.refreshToken !== old) return;
      await store.renewLlmOAuth(this.#slug, { ...tokens, refreshToken: tokens.refreshToken || old });
    } catch (error) {
      if (old && toldOf.get(this.#slug) === old) return;
      if (old) toldOf.set(this.#slug, old);
      this.#onAuthRequired(whyNotRenewed(error));
    }
  }
}

async function requestTokens(provider: string | undefined, refreshToken: string) {
  if (!provider) throw new Error('the connection names no provider');
  if (provider === 'openai-codex') return refreshChatGptTokens(refreshToken);
  const { refreshPiOAuth } = await import('../../../auth/pi-oauth.ts');
  // The library waits for minutes, and the chat's message with it.
  const limit = AbortSignal.timeout(REFRESH_LIMIT_MS);
  const { access, refresh, expires } = await refreshPiOAuth(provider, refreshToken, limit);
  return { accessToken: access, refreshToken: refresh, expiresAt: expires };
}

export function buildAwsEnv(
  piAuth: PiAuth | null,
  { piAuthProvider, awsRegion, usesShellAccount }: PiBackendRuntime,
): Record<string, string> {
  if (piAuthProvider !== 'amazon-bedrock') return {};
  const iam = piAuth?.credential.type === 'iam' ? piAuth.credential : undefined;
  const region = iam?.region ?? awsRegion;
  return {
    // For tests many shells and profiles name a server that stands in for all of Amazon's.
    ...(piAuth && { AWS_IGNORE_CONFIGURED_ENDPOINT_URLS: 'true' }),
    ...(iam && { AWS_ACCESS_KEY_ID: iam.accessKeyId, AWS_SECRET_ACCESS_KEY: iam.secretAccessKey }),
    ...(region && { AWS_REGION: region }),
    // The library takes a user who names no profile for signed out, though Amazon's client would find the default one,
    // or the role of the machine. With a profile named, it no longer has a region of its own to fall back on.
    ...(usesShellAccount && region && !process.env.AWS_PROFILE && { AWS_PROFILE: 'default' }),
    ...(iam?.sessionToken && { AWS_SESSION_TOKEN: iam.sessionToken }),
    ...(!process.env.AWS_BEDROCK_FORCE_HTTP1 && { AWS_BEDROCK_FORCE_HTTP1: '1' }),
  };
}
