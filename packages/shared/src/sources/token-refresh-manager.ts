import { type EngineText, say } from '../i18n/say.ts';
import { SignInServerUnreachable } from '../auth/token-endpoint.ts';
import type { StoredCredential } from '../credentials/types.ts';
import type { SourceCredentialManager } from './credential-manager.ts';
import { markSourceAuthenticated, needsSignIn, SIGNED_IN } from './storage.ts';
import { hasRenewEndpoint, isRefreshableSource, type LoadedSource } from './types.ts';
import { messageOf } from '../utils/message-of.ts';

export const DEFAULT_COOLDOWN_MS = 5 * 60_000;
/** A service that refuses a token this young will refuse the next one too. */
const FRESH_TOKEN_MS = 60_000;

export interface TokenRefreshResult {
  success: boolean;
  token?: string;
  reason?: string;
  /** Nobody was asked, because the last attempt failed a short while ago. */
  rateLimited?: boolean;
}

/** Renews the tokens of one session's sources before they are used, and pauses after a failure. */
export class TokenRefreshManager {
  readonly #failedAttempts = new Map<string, number>();
  readonly #renewedAt = new Map<string, number>();
  readonly #credentials: SourceCredentialManager;
  readonly #cooldownMs: number;
  readonly #log: (message: string) => void;

  constructor(
    credentials: SourceCredentialManager,
    options: { cooldownMs?: number; log?: (message: string) => void } = {},
  ) {
    this.#credentials = credentials;
    this.#cooldownMs = options.cooldownMs ?? DEFAULT_COOLDOWN_MS;
    this.#log = (message) => options.log?.(`[TokenRefresh] ${message}`);
  }

  isInCooldown(slug: string): boolean {
    const failedAt = this.#failedAttempts.get(slug);
    return failedAt !== undefined && Date.now() - failedAt < this.#cooldownMs;
  }

  recordFailure(slug: string): void {
    this.#failedAttempts.set(slug, Date.now());
  }

  clearCooldown(slug: string): void {
    this.#failedAttempts.delete(slug);
  }

  reset(): void {
    this.#failedAttempts.clear();
  }

  async needsRefresh(source: LoadedSource): Promise<boolean> {
    const stored = await this.#credentials.load(source);
    return stored !== null && this.#isDue(source, stored);
  }

  /** With the token that the service has just refused, though by our clock it is still good, it is renewed, too. */
  async ensureFreshToken(source: LoadedSource, refused?: string): Promise<TokenRefreshResult> {
    const { slug } = source.config;
    if (this.isInCooldown(slug)) {
      this.#log(`Skipping ${slug} - in cooldown after recent failure`);
      return { success: false, rateLimited: true, reason: 'Rate limited after recent failure' };
    }
    const stored = await this.#credentials.load(source);
    const isRefused = stored?.value === refused && this.#canRenew(source, stored) && !this.#isFresh(slug);
    if (stored && !isRefused && !this.#isDue(source, stored)) return { success: true, token: stored.value };
    this.#log(`Refreshing token for ${slug}`);
    try {
      const token = await this.#credentials.refresh(source);
      if (!token) return this.#fail(source, 'Refresh returned null', say('engine.signIn.notRenewed'));
      this.#log(`Successfully refreshed token for ${slug}`);
      this.clearCooldown(slug);
      this.#renewedAt.set(slug, Date.now());
      markSourceAuthenticated(source.workspaceRootPath, slug);
      Object.assign(source.config, SIGNED_IN);
      return { success: true, token };
    } catch (error) {
      const reason = messageOf(error);
      if (!(error instanceof SignInServerUnreachable)) return this.#fail(source, reason, `Refresh error: ${reason}`);
      this.#log(`Failed for ${slug}: ${reason}`);
      // By our clock the refused token is still good, and a pause would keep it from the next call.
      if (!isRefused) this.recordFailure(slug);
      return { success: false, reason };
    }
  }

  async getSourcesNeedingRefresh(sources: readonly LoadedSource[]): Promise<LoadedSource[]> {
    const refreshable = sources.filter(isRefreshableSource);
    const due = await Promise.all(
      refreshable.map(async (source) => {
        if (!this.isInCooldown(source.config.slug)) return this.needsRefresh(source);
        this.#log(`Skipping ${source.config.slug} - in cooldown`);
        return false;
      }),
    );
    return refreshable.filter((_source, index) => due[index]);
  }

  async refreshSources(sources: readonly LoadedSource[]) {
    const results = await Promise.all(
      sources.map(async (source) => ({ source, ...(await this.ensureFreshToken(source)) })),
    );
    return {
      refreshed: results.filter(({ success }) => success).map(({ source }) => source),
      failed: results
        .filter(({ success, rateLimited }) => !success && !rateLimited)
        .map(({ source, reason }) => ({ source, reason: reason || say('engine.unknown.error') })),
    };
  }

  #isFresh = (slug: string): boolean => Date.now() - (this.#renewedAt.get(slug) ?? 0) < FRESH_TOKEN_MS;

  #canRenew(source: LoadedSource, stored: StoredCredential | null): boolean {
    return Boolean(stored?.refreshToken) || hasRenewEndpoint(source);
  }

  /** A token that can be renewed and doesn't say how long it lasts is renewed every time. */
  #isDue(source: LoadedSource, stored: StoredCredential): boolean {
    if (!this.#canRenew(source, stored)) return false;
    if (!stored.expiresAt || this.#credentials.isExpired(stored)) return true;
    // Some tokens last only minutes, and a new one before each call would also connect the source anew each time.
    return this.#credentials.needsRefresh(stored) && !this.#isFresh(source.config.slug);
  }

  #fail(source: LoadedSource, reason: string, shownReason: string | EngineText): TokenRefreshResult {
    this.#log(`Failed for ${source.config.slug}: ${reason}`);
    this.#credentials.markSourceNeedsReauth(source, shownReason);
    Object.assign(source.config, needsSignIn(shownReason));
    this.recordFailure(source.config.slug);
    return { success: false, reason };
  }
}

export function createTokenGetter(refreshManager: TokenRefreshManager, source: LoadedSource) {
  return async (refused?: unknown): Promise<string> => {
    const refusedToken = typeof refused === 'string' ? refused : undefined;
    const { token, reason } = await refreshManager.ensureFreshToken(source, refusedToken);
    if (!token) throw new Error(reason || `No token for ${source.config.slug}`);
    return token;
  };
}
