/*
 * Runs a Claude sign-in in which the user pastes the code, and refreshes the tokens later.
 * `prepareClaudeOAuth` must come first: it leaves the state and verifier in a module variable,
 * from which `exchangeClaudeCode` takes them. A successful exchange clears that variable, while a
 * failed request leaves it, so the user can paste again until it expires. Both kinds of request
 * share one helper, and nothing here stores the tokens.
 */
import type { ClaudeOAuthIdentityDto } from '../protocol/llm-connections.ts';
import { debug } from '../utils/debug.ts';
import { isRecord } from '../utils/is-record.ts';
import { getAppVersion } from '../version.ts';
import { CLAUDE_OAUTH_CONFIG } from './oauth-config.ts';
import { generatePKCE, generateState } from './pkce.ts';
import { expiryOf, requestTokens, type TokenAction, type TokenAnswer } from './token-endpoint.ts';

export { CLAUDE_OAUTH_CONFIG, generatePKCE, generateState };

const STATE_EXPIRY_MS = 10 * 60_000;

/** A sign-in whose code the user has not pasted yet. */
export interface ClaudeOAuthState {
  /**
   * Goes out in the address and again with the exchange; both must carry the same value.
   */
  state: string;
  codeVerifier: string;
  timestamp: number;
  expiresAt: number;
}

export interface ClaudeOAuthTokens extends ClaudeOAuthIdentityDto {
  accessToken: string;
  refreshToken?: string;
  /** Milliseconds since the epoch; absent when the provider gives no lifetime. */
  expiresAt?: number;
  /**
   * Falls back to `user:inference` and `user:profile` when the answer names no scope.
   */
  scopes: string[];
}

type StatusListener = (status: string) => void;

// One for the whole process: a second sign-in replaces the first.
let pending: ClaudeOAuthState | null = null;
/**
 * Once per process is enough for the log, since it records the shape of an answer and not its
 * content.
 */
let responseKeysLogged = false;

/** Starts a sign-in. The provider shows the user a code to paste; it never calls back. */
export function prepareClaudeOAuth(): string {
  const { codeVerifier, codeChallenge } = generatePKCE();
  const timestamp = Date.now();
  // The ten minutes run from here, not from the moment the browser opens: a start at 1,000 ms
  // gives an `expiresAt` of 601,000.
  pending = { state: generateState(), codeVerifier, timestamp, expiresAt: timestamp + STATE_EXPIRY_MS };
  const query = new URLSearchParams({
    code: 'true',
    client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID,
    response_type: 'code',
    redirect_uri: CLAUDE_OAUTH_CONFIG.REDIRECT_URI,
    scope: CLAUDE_OAUTH_CONFIG.SCOPES,
    code_challenge: codeChallenge,
    code_challenge_method: 'S256',
    state: pending.state,
  });
  return `${CLAUDE_OAUTH_CONFIG.AUTH_URL}?${query}`;
}

/**
 * Gives an expired sign-in too, until an exchange or `clearOAuthState` removes it;
 * `hasValidOAuthState` looks at the clock as well.
 */
export const getCurrentOAuthState = (): ClaudeOAuthState | null => pending;
export const hasValidOAuthState = (): boolean => pending !== null && Date.now() < pending.expiresAt;

export function clearOAuthState(): void {
  pending = null;
}

/** Users paste the code with what the provider's page appends to it: "#state" or further parameters. */
const cleanCode = (pasted: string): string => pasted.trim().split('#')[0]!.split('&')[0]!;

export async function exchangeClaudeCode(
  authorizationCode: string,
  onStatus?: StatusListener,
): Promise<ClaudeOAuthTokens> {
  // Held in a local, because `pending` can change during the request. The verifier and state then
  // come from one sign-in, and the comparison after the request can tell whether it is still the
  // current one.
  const signIn = pending;
  if (!signIn) throw new Error('No OAuth state found. Please start the authentication flow again.');
  if (Date.now() > signIn.expiresAt) {
    clearOAuthState();
    throw new Error('OAuth state expired (older than 10 minutes). Please try again.');
  }
  onStatus?.('Exchanging authorization code for tokens...');
  // A throw in here skips the clearing below, which keeps the verifier for another attempt.
  const answer = await requestClaudeTokens('Token exchange', {
    grant_type: 'authorization_code',
    client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID,
    code: cleanCode(authorizationCode),
    redirect_uri: CLAUDE_OAUTH_CONFIG.REDIRECT_URI,
    code_verifier: signIn.codeVerifier,
    state: signIn.state,
  });
  logResponseKeys(answer);
  // A sign-in started while this one waited keeps its own state.
  if (pending === signIn) clearOAuthState();
  onStatus?.('Authentication successful!');
  return {
    accessToken: answer.access_token,
    refreshToken: answer.refresh_token,
    expiresAt: expiryOf(answer),
    scopes: answer.scope ? answer.scope.split(' ') : ['user:inference', 'user:profile'],
    ...parseClaudeOAuthIdentity(answer),
  };
}

/**
 * The answer comes from outside, so a field of another type counts as absent.
 */
const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/**
 * A part that is no record adds no key at all, since spreading `false` adds nothing: with
 * `account: null` the result has no `account`. Within a record, `email_address` goes before
 * `email`.
 */
export function parseClaudeOAuthIdentity(data: Record<string, unknown>): ClaudeOAuthIdentityDto {
  const { account, organization } = data;
  return {
    ...(isRecord(account) && {
      account: { uuid: text(account.uuid), emailAddress: text(account.email_address) ?? text(account.email) },
    }),
    ...(isRecord(organization) && {
      organization: { uuid: text(organization.uuid), name: text(organization.name) },
    }),
  };
}

export async function refreshClaudeToken(
  refreshToken: string,
): Promise<Pick<ClaudeOAuthTokens, 'accessToken' | 'refreshToken' | 'expiresAt'>> {
  const answer = await requestClaudeTokens('Token refresh', {
    grant_type: 'refresh_token',
    refresh_token: refreshToken,
    client_id: CLAUDE_OAUTH_CONFIG.CLIENT_ID,
  });
  const expiresAt = expiryOf(answer);
  debug(`[claude-oauth] token lifetime: ${answer.expires_in ?? 'NOT PROVIDED'}, expires at: ${expiresAt ?? 'never'}`);
  // Keeps the old refresh token when the answer brings no new one, so the caller can store the
  // result as it is.
  return { accessToken: answer.access_token, refreshToken: answer.refresh_token ?? refreshToken, expiresAt };
}

/**
 * Sends JSON, unlike the form of the ChatGPT sign-in, and names the application and its version in
 * the `User-Agent`.
 */
const requestClaudeTokens = (action: TokenAction, json: Record<string, string>): Promise<TokenAnswer> =>
  requestTokens(action, CLAUDE_OAUTH_CONFIG.TOKEN_URL, { json }, { 'User-Agent': `VeltoAgents/${getAppVersion()}` });

/** Names only: the values are the user's secrets. */
function logResponseKeys(answer: TokenAnswer): void {
  if (responseKeysLogged) return;
  responseKeysLogged = true;
  // A missing `account` or `organization` gives an empty list instead of an exception.
  const names = (value: unknown) => (isRecord(value) ? Object.keys(value).join(',') : '');
  debug(`[claude-oauth] token response keys: ${names(answer)}`);
  debug(`[claude-oauth] account keys: ${names(answer.account)}`);
  debug(`[claude-oauth] organization keys: ${names(answer.organization)}`);
}
