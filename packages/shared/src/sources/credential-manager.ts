import { EngineError, type EngineText, reasonOf, say, tellFailure } from '../i18n/say.ts';
import type {
  OAuthCallback,
  OAuthExchangeParams,
  OAuthProvider,
  OAuthResult,
  OAuthSessionContext,
  PreparedOAuthFlow,
} from '../auth/oauth-flow.ts';
import type { OAuthCallbacks } from '../auth/source-oauth/velto-oauth.ts';
import { SignInServerUnreachable, whyNotRenewed } from '../auth/token-endpoint.ts';
import { getCredentialManager } from '../credentials/manager.ts';
import type { CredentialId, StoredCredential } from '../credentials/types.ts';
import { debug } from '../utils/debug.ts';
import { parseTextRecord, readApiCredential, type ApiCredential } from './credentials/api-credential.ts';
import { configWithClientSecret } from './credentials/client-secret.ts';
import { IncompleteSignInError, requestFreshTokens } from './credentials/refresh.ts';
import {
  askedScopes,
  EXCHANGES,
  prepareSignIn,
  providerOf,
  runSignIn,
  type SignInGrant,
} from './credentials/sign-in.ts';
import { credentialIdOf, slotOf } from './credentials/slots.ts';
import { readSecret, saveSecret, writeSecret } from './credentials/source-secrets.ts';
import {
  loadSourceConfig,
  loadSourceOrThrow,
  markSource,
  markSourceAuthenticated,
  needsSignIn,
  saveSourceConfig,
  SIGNED_IN,
} from './storage.ts';
import { ADDRESS_CHANGED, SECRET_ENV_NAME, type LoadedSource } from './types.ts';
import { messageOf } from '../utils/message-of.ts';

const REFRESH_MARGIN_MS = 5 * 60_000;
const SIGNED_OUT_MEANWHILE = say('engine.signIn.signedOut');
const LOG_ONLY: OAuthCallbacks = { onStatus: debug, onError: debug };

type SourceSignInResult = OAuthResult<{ email?: string }>;

type Expiring = Pick<StoredCredential, 'expiresAt'>;

/**
 * Knows how sources keep their secrets in the credential store, and how they get and renew them. It uses the store
 * without pausing between a read and its write, so that no other change can come between the two.
 */
export class SourceCredentialManager {
  readonly #pendingRefreshes = new Map<string, Promise<string | null>>();

  getCredentialId(source: LoadedSource): CredentialId {
    return credentialIdOf(source);
  }

  getEnvCredentialId(source: LoadedSource): CredentialId {
    return slotOf(source, 'source_env');
  }

  async save(source: LoadedSource, credential: StoredCredential): Promise<void> {
    const id = credentialIdOf(source);
    await saveSecret(source, id, credential);
    // The token of an earlier sign-in would be found before this one.
    const isMcpBearer = source.config.type === 'mcp' && id.type === 'source_bearer';
    if (isMcpBearer) await getCredentialManager().delete(slotOf(source, 'source_oauth'));
  }

  /** Saves what the source's sign-in gave, and marks the source as signed in. */
  async signIn(source: LoadedSource, credential: StoredCredential): Promise<void> {
    await this.save(source, credential);
    // On a busy disk that takes seconds, in which the user can sign out.
    if (!getCredentialManager().getSync(credentialIdOf(source))) throw new EngineError(SIGNED_OUT_MEANWHILE);
    markSourceAuthenticated(source.workspaceRootPath, source.config.slug);
    Object.assign(source.config, SIGNED_IN);
  }

  async load(source: LoadedSource): Promise<StoredCredential | null> {
    return find(source)?.stored ?? null;
  }

  async loadMcpCredential(source: LoadedSource): Promise<StoredCredential | null> {
    return findForMcp(source)?.stored ?? null;
  }

  delete(source: LoadedSource): Promise<boolean> {
    return getCredentialManager().delete(credentialIdOf(source));
  }

  deleteSync(source: LoadedSource): boolean {
    return getCredentialManager().deleteSync(credentialIdOf(source));
  }

  /** Leaves no token that `load` would find, and fails when one can't be removed. */
  async signOut(source: LoadedSource): Promise<void> {
    await this.delete(source);
    const other = find(source);
    if (other) await getCredentialManager().delete(other.id);
    if (find(source)) throw new Error(`The stored sign-in of ${source.config.slug} could not be removed`);
    this.markSourceNeedsReauth(source, 'Signed out by user');
  }

  async getToken(source: LoadedSource): Promise<string | null> {
    const stored = await this.load(source);
    return stored?.value && !this.isExpired(stored) ? stored.value : null;
  }

  async hasValidCredentials(source: LoadedSource): Promise<boolean> {
    return (await this.getToken(source)) !== null;
  }

  /** False when the source has come to ask for more than the user has agreed to. */
  async coversScopes(source: LoadedSource): Promise<boolean> {
    const { scopes } = (await this.load(source)) ?? {};
    return !scopes || askedScopes(source.config).every((scope) => scopes.includes(scope));
  }

  async getApiCredential(source: LoadedSource): Promise<ApiCredential | null> {
    const stored = await this.load(source);
    return stored?.value ? readApiCredential(source.config, stored.value) : null;
  }

  isExpired({ expiresAt }: Expiring): boolean {
    return expiresAt ? Date.now() > expiresAt : false;
  }

  needsRefresh({ expiresAt }: Expiring): boolean {
    return expiresAt ? Date.now() > expiresAt - REFRESH_MARGIN_MS : false;
  }

  async loadEnvSecrets(source: LoadedSource): Promise<Record<string, string>> {
    return readEnvSecrets(source);
  }

  async saveEnvSecrets(source: LoadedSource, values: Record<string, string>): Promise<void> {
    await saveSecret(source, slotOf(source, 'source_env'), withEnvSecrets(source, values));
  }

  /** Moves secrets from a local server's `env` into the store, and gives their names. */
  async absorbPlaintextEnvSecrets(source: LoadedSource): Promise<string[]> {
    // The caller's record may be old, and would undo what was saved since.
    const config = loadSourceConfig(source.workspaceRootPath, source.config.slug);
    if (config?.type !== 'mcp' || config.mcp?.transport !== 'stdio') return [];
    const secrets = Object.entries(config.mcp.env ?? {}).filter(([name, value]) => value && SECRET_ENV_NAME.test(name));
    if (secrets.length === 0) return [];
    writeSecret(source, slotOf(source, 'source_env'), withEnvSecrets(source, Object.fromEntries(secrets)));
    const names = secrets.map(([name]) => name);
    const mcp = { ...config.mcp, env: { ...config.mcp.env, ...Object.fromEntries(names.map((name) => [name, ''])) } };
    saveSourceConfig(source.workspaceRootPath, { ...config, mcp });
    source.config.mcp = mcp;
    return names;
  }

  markSourceNeedsReauth(source: LoadedSource, reason: string | EngineText): void {
    try {
      markSource(source.workspaceRootPath, source.config.slug, needsSignIn(reason));
    } catch (error) {
      debug(`[SourceCredentialManager] Failed to mark ${source.config.slug} as needing a sign-in:`, error);
    }
  }

  detectProvider(source: LoadedSource): OAuthProvider {
    return providerOf(source.config);
  }

  prepareOAuth(source: LoadedSource, callback: OAuthCallback): Promise<PreparedOAuthFlow> {
    return prepareSignIn(configWithClientSecret(source), callback);
  }

  async exchangeAndStore(
    source: LoadedSource,
    provider: OAuthProvider,
    params: OAuthExchangeParams,
  ): Promise<SourceSignInResult> {
    const result = await EXCHANGES[provider](params);
    if (!result.success) return result;
    const { oauthClientId: clientId, oauthClientSecret: clientSecret } = result;
    const { clientAuthMethod, tokenEndpoint } = params;
    return this.#keep(source, { ...result, clientId, clientSecret, clientAuthMethod }, tokenEndpoint);
  }

  /** A whole sign-in in this machine's browser, for callers without a window. */
  async authenticate(
    source: LoadedSource,
    callbacks = LOG_ONLY,
    context?: OAuthSessionContext,
  ): Promise<SourceSignInResult> {
    try {
      return await this.#keep(source, await runSignIn(configWithClientSecret(source), callbacks, context));
    } catch (error) {
      callbacks.onError(messageOf(error));
      return tellFailure(error);
    }
  }

  async #keep(source: LoadedSource, grant: SignInGrant, tokenEndpoint?: string): Promise<SourceSignInResult> {
    const { accessToken: value, refreshToken, expiresAt, tokenType, email } = grant;
    const { clientId, clientSecret, clientAuthMethod } = grant;
    const tokens = { value, refreshToken, tokenEndpoint, expiresAt, tokenType };
    const scopes = askedScopes(source.config);
    // A source that was deleted while the user was in the browser must leave no token behind.
    loadSourceOrThrow(source.workspaceRootPath, source.config.slug);
    await this.signIn(source, { ...tokens, clientId, clientSecret, clientAuthMethod, scopes });
    return { success: true, email };
  }

  /**
   * Null when the user has to sign in again; fails when nobody could be asked. Callers at the same time share one
   * request: a refresh token may work only once.
   */
  refresh(source: LoadedSource): Promise<string | null> {
    const key = `${source.workspaceId}::${source.config.slug}`;
    const running = this.#pendingRefreshes.get(key);
    if (running) return running;
    const refresh = this.#doRefresh(source).finally(() => this.#pendingRefreshes.delete(key));
    this.#pendingRefreshes.set(key, refresh);
    return refresh;
  }

  async #doRefresh(source: LoadedSource): Promise<string | null> {
    const found = find(source);
    if (!found) return null;
    const { id, stored } = found;
    // A sign-in or a sign-out while the provider was asked goes before its answer.
    const isOvertaken = () => find(source)?.stored.value !== stored.value;
    try {
      const tokens = await requestFreshTokens(configWithClientSecret(source), stored);
      if (isOvertaken()) return await this.getToken(source);
      if (!tokens) return null;
      const { accessToken: value, refreshToken = stored.refreshToken, expiresAt } = tokens;
      await getCredentialManager().renew(id, { ...stored, value, refreshToken, expiresAt });
      // The user can sign out while it is being saved, too.
      return find(source) ? value : null;
    } catch (error) {
      if (isOvertaken()) return this.getToken(source);
      if (error instanceof SignInServerUnreachable) throw error;
      const reason = error instanceof IncompleteSignInError ? reasonOf(error) : whyNotRenewed(error);
      this.markSourceNeedsReauth(source, reason);
      return null;
    }
  }
}

function read(source: LoadedSource, id: CredentialId): { id: CredentialId; stored: StoredCredential } | undefined {
  const stored = readSecret(source, id);
  if (stored !== 'foreign') return stored?.value ? { id, stored } : undefined;
  const { workspaceRootPath: root, config } = source;
  // The caller's record may be older than the address that the secret is for.
  const current = loadSourceConfig(root, config.slug);
  if (current?.isAuthenticated && readSecret({ config: current }, id) === 'foreign') {
    markSource(root, config.slug, needsSignIn(ADDRESS_CHANGED));
  }
  return undefined;
}

/** Either slot, so that a token outlives a change of the source's `authType`. */
function findForMcp(source: LoadedSource) {
  const slots = [slotOf(source, 'source_oauth'), slotOf(source, 'source_bearer')];
  return slots.map((id) => read(source, id)).find((found) => found !== undefined);
}

function find(source: LoadedSource) {
  const { type, mcp, api } = source.config;
  if (type === 'mcp' && mcp?.transport !== 'stdio' && mcp?.authType !== 'none') return findForMcp(source);
  return type === 'api' && api?.authType === 'none' ? undefined : read(source, credentialIdOf(source));
}

function readEnvSecrets(source: LoadedSource): Record<string, string> {
  const json = read(source, slotOf(source, 'source_env'))?.stored.value;
  return json ? parseTextRecord(json, () => debug(`Unreadable env secrets for ${source.config.slug}`)) : {};
}

const withEnvSecrets = (source: LoadedSource, values: Record<string, string>): StoredCredential => ({
  value: JSON.stringify({ ...readEnvSecrets(source), ...values }),
});

let manager: SourceCredentialManager | undefined;

export function getSourceCredentialManager(): SourceCredentialManager {
  manager ??= new SourceCredentialManager();
  return manager;
}
