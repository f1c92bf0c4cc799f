/** Hands out valid access tokens of the Claude sign-in, and refreshes them when they have expired. */
import { getCredentialManager, type CredentialManager } from '../credentials/manager.ts';
import { messageOf } from '../utils/message-of.ts';
import { withProcessLock } from '../utils/disk/process-lock.ts';
import { credentialsDir } from '../credentials/secure-storage.ts';
import { join } from 'node:path';
import { say } from '../i18n/say.ts';
import { debug } from '../utils/debug.ts';
import { refreshClaudeToken } from './claude-oauth.ts';
import { SignInServerUnreachable } from './token-endpoint.ts';

export interface MigrationRequired {
  reason: 'legacy_token';
  message: string;
}

export interface ClaudeTokenResult {
  /** Null when no valid token can be had. */
  accessToken: string | null;
  migrationRequired?: MigrationRequired;
  /** Why the provider could not be asked. The sign-in is as good as it was. */
  unreachable?: string;
}

interface SignIn {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
  source?: string;
}

const MIGRATION_REQUIRED: MigrationRequired = {
  reason: 'legacy_token',
  message: say('engine.connection.signInAgain').words,
};

const REFUSALS = ['invalid_grant', 'Refresh token not found or invalid', 'invalid_refresh_token'];
const EXPIRY_MARGIN_MS = 5 * 60_000;
// A refresh request gives up after 30 seconds.
const REFRESH_LOCK = { abandonedAfterMs: 60_000, patienceMs: 45_000 };

const NO_TOKEN: ClaudeTokenResult = { accessToken: null };

/** A token without a lifetime counts as valid: refreshing it on every use would end in the provider's refusal. */
export const isTokenExpired = (expiresAt?: number): boolean =>
  expiresAt !== undefined && Date.now() > expiresAt - EXPIRY_MARGIN_MS;

/** Access tokens that the provider has refused before their time was over. */
const refused = new Set<string>();
export const noteRefusedClaudeToken = (accessToken: string): void => void refused.add(accessToken);

const usableToken = (signIn: SignIn | null): string | null => {
  if (!signIn?.accessToken || isTokenExpired(signIn.expiresAt)) return null;
  // One that can't be renewed is tried again: the refusal may have passed.
  return signIn.refreshToken && refused.has(signIn.accessToken) ? null : signIn.accessToken;
};

/** The sign-in that a connection uses: its own record, or the shared one where that tells more about the same. */
async function readSignIn(manager: CredentialManager, connectionSlug: string): Promise<SignIn | null> {
  const shared = await manager.getClaudeOAuthOf(connectionSlug);
  const own = await manager.getLlmOAuth(connectionSlug);
  if (!own) return shared;
  const isSame =
    shared?.accessToken === own.accessToken || (own.refreshToken && shared?.refreshToken === own.refreshToken);
  return isSame ? shared : own;
}

/** Refreshes by refresh token: who asks while one runs waits for it instead of using the token up. */
const running = new Map<string, Promise<ClaudeTokenResult>>();

export async function getValidClaudeOAuthToken(connectionSlug: string): Promise<ClaudeTokenResult> {
  const manager = getCredentialManager();
  if (!(await manager.isSignedInAtServer(connectionSlug))) return NO_TOKEN;
  const signIn = await readSignIn(manager, connectionSlug);
  const accessToken = usableToken(signIn);
  if (accessToken || !signIn?.accessToken || !signIn.refreshToken) return { accessToken };

  const { refreshToken } = signIn;
  const other = running.get(refreshToken);
  if (other) {
    const { unreachable } = await other;
    return { accessToken: usableToken(await readSignIn(manager, connectionSlug)), unreachable };
  }
  const refresh = refreshAlone(manager, connectionSlug).finally(() => running.delete(refreshToken));
  running.set(refreshToken, refresh);
  return refresh;
}

/** Another process may have refreshed while this one waited for the lock; its token is as good as ours. */
async function refreshAlone(manager: CredentialManager, connectionSlug: string): Promise<ClaudeTokenResult> {
  try {
    return await withProcessLock(join(credentialsDir(), 'claude-refresh.lock'), REFRESH_LOCK, async () => {
      const signIn = await readSignIn(manager, connectionSlug);
      const accessToken = usableToken(signIn);
      if (accessToken || !signIn?.accessToken || !signIn.refreshToken) return { accessToken };
      return performTokenRefresh(manager, signIn.refreshToken, signIn.source, connectionSlug);
    });
  } catch (error) {
    debug('[claude-token] Refresh not started:', error);
    return NO_TOKEN;
  }
}

/** Never throws. A refusal signs the connection out; any other failure leaves what is stored as it was. */
export async function performTokenRefresh(
  manager: CredentialManager,
  refreshToken: string,
  originalSource: string | undefined,
  connectionSlug: string,
): Promise<ClaudeTokenResult> {
  try {
    const tokens = await refreshClaudeToken(refreshToken);
    await storeRefreshed(manager, refreshToken, connectionSlug, tokens);
    return { accessToken: tokens.accessToken };
  } catch (error) {
    const text = messageOf(error);
    debug(`[claude-token] Refresh failed for ${connectionSlug}: ${text}`);
    if (error instanceof SignInServerUnreachable) return { accessToken: null, unreachable: text };
    if (!REFUSALS.some((refusal) => text.includes(refusal))) return NO_TOKEN;
    await forgetRefused(manager, refreshToken, connectionSlug);
    const isOld = originalSource === undefined || originalSource === 'cli';
    return isOld ? { accessToken: null, migrationRequired: MIGRATION_REQUIRED } : NO_TOKEN;
  }
}

async function storeRefreshed(
  manager: CredentialManager,
  usedToken: string,
  connectionSlug: string,
  tokens: SignIn,
): Promise<void> {
  const { shared, own } = await findHolders(manager, usedToken, connectionSlug);
  // Both at once: a sign-out while the disk takes the first must find the second.
  await Promise.all([
    own && manager.renewLlmOAuth(connectionSlug, tokens),
    shared && manager.renewClaudeOAuthCredentials({ ...tokens, source: 'native', connectionSlug }),
  ]);
}

async function forgetRefused(manager: CredentialManager, refusedToken: string, connectionSlug: string): Promise<void> {
  try {
    const { shared, own } = await findHolders(manager, refusedToken, connectionSlug);
    // An absent record would pass for one that has yet to be taken over from the shared one.
    if (own) await manager.setLlmOAuth(connectionSlug, { accessToken: '' });
    if (shared) await manager.deleteClaudeOAuthOf(connectionSlug);
  } catch (error) {
    debug(`[claude-token] Refused tokens of ${connectionSlug} not removed:`, error);
  }
}

/**
 * Which records still hold the sign-in that a refresh began with. The user may have signed in again, or deleted the
 * connection, while the provider was answering, and the answer must undo neither.
 */
async function findHolders(manager: CredentialManager, refreshToken: string, connectionSlug: string) {
  const shared = await manager.getClaudeOAuthOf(connectionSlug);
  const own = await manager.getLlmOAuth(connectionSlug);
  const isShared = shared?.refreshToken === refreshToken;
  const followsShared = isShared && (!own || own.accessToken === shared.accessToken);
  return { shared: isShared, own: own?.refreshToken === refreshToken || followsShared };
}
