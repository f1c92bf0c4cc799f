import { isRecord } from '../utils/is-record.ts';
import { webAppPage } from './oauth-config.ts';

export type OAuthProvider = 'google' | 'slack' | 'microsoft' | 'generic' | 'mcp';

/** Who asks a sign-in server for tokens. */
export interface OAuthClient {
  clientId: string;
  clientSecret?: string;
  /** How the server wants the secret, by its name in the standard; in the form when absent. */
  clientAuthMethod?: string;
}

/** A sign-in of a source, kept by the server until the code comes back. */
export interface PreparedOAuthFlow extends OAuthClient {
  authUrl: string;
  /** Stays the inner state when `authUrl` carries the relay's envelope. */
  state: string;
  /** Empty for a provider without PKCE. */
  codeVerifier: string;
  tokenEndpoint: string;
  redirectUri: string;
  /** What the tokens are for, where the server's own metadata names it. Other sign-ins refuse to be told. */
  resource?: string;
  provider: OAuthProvider;
}

export type OAuthExchangeParams = { code: string } & Omit<PreparedOAuthFlow, 'authUrl' | 'state' | 'provider'>;

export interface OAuthTokens {
  accessToken: string;
  refreshToken?: string;
  expiresAt?: number;
}

interface OAuthGrant extends OAuthTokens {
  /** The account as shown to the user; for Slack the team's name. */
  email?: string;
  /** Stored with the token, since a refresh must come from the same client. */
  oauthClientId?: string;
  oauthClientSecret?: string;
}

export type OAuthResult<Success> = ({ success: true } & Success) | { success: false; error: string };
export type OAuthExchangeResult = OAuthResult<OAuthGrant>;

/** Where the browser comes back to: an address, or a port of this machine. */
export interface OAuthCallback {
  callbackUrl?: string;
  callbackPort?: number;
}

/** The chat from which a sign-in was asked for. */
export interface OAuthSessionContext {
  sessionId?: string;
}

export const OAUTH_RELAY_STATE_PREFIX = 'ca1.';
export const OAUTH_RELAY_STATE_VERSION = 1;

export async function attempt<T extends object>(step: () => Promise<T>, fallback: string): Promise<OAuthResult<T>> {
  try {
    return { success: true, ...(await step()) };
  } catch (error) {
    return { success: false, error: (error instanceof Error && error.message) || fallback };
  }
}

export function redirectUriOf(
  { callbackUrl, callbackPort }: OAuthCallback,
  forPort = (port: number) => `http://localhost:${port}/callback`,
): string {
  if (callbackUrl) return callbackUrl;
  if (callbackPort !== undefined && Number.isFinite(callbackPort)) return forPort(callbackPort);
  throw new Error('OAuth requires a local callback: no callbackUrl or callbackPort was provided.');
}

/** Parameters that the address has already are replaced in place. */
export function withQuery(address: string, query: Record<string, string>): string {
  const url = new URL(address);
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
  return url.href;
}

export function buildOAuthDeeplinkUrl(context?: OAuthSessionContext): string | undefined {
  return context && withQuery('velto://auth-callback', context.sessionId ? { sessionId: context.sessionId } : {});
}

/** The page that passes a provider's redirect on to the user's machine; undefined where none is set up. */
export const getOAuthRelayCallbackUrl = (): string | undefined =>
  process.env.OAUTH_RELAY_CALLBACK_URL || webAppPage('/auth/callback');

export const isOAuthRelayState = (state: string): boolean => state.startsWith(OAUTH_RELAY_STATE_PREFIX);

export const fromBase64Url = (text: string): string => Buffer.from(text, 'base64url').toString('utf8');

export function encodeOAuthRelayState(returnTo: string, innerState: string): string {
  const envelope = JSON.stringify({ v: OAUTH_RELAY_STATE_VERSION, r: returnTo, s: innerState });
  return OAUTH_RELAY_STATE_PREFIX + Buffer.from(envelope).toString('base64url');
}

export function decodeOAuthRelayState(state: string): { returnTo: string; innerState: string } {
  if (!isOAuthRelayState(state)) throw new Error('State does not use the OAuth relay envelope');
  const { v, r, s } = readEnvelope(state.slice(OAUTH_RELAY_STATE_PREFIX.length));
  if (v !== OAUTH_RELAY_STATE_VERSION || typeof r !== 'string' || typeof s !== 'string' || !r || !s) {
    throw new Error('Invalid OAuth relay state');
  }
  return { returnTo: r, innerState: s };
}

function readEnvelope(encoded: string): Record<string, unknown> {
  try {
    const envelope: unknown = JSON.parse(fromBase64Url(encoded));
    return isRecord(envelope) ? envelope : {};
  } catch {
    return {};
  }
}

/** For providers with one fixed redirect address. Without a relay the flow stays as it is. */
export function wrapPreparedOAuthFlowForRelay(flow: PreparedOAuthFlow, returnTo: string): PreparedOAuthFlow {
  const redirectUri = getOAuthRelayCallbackUrl();
  if (!redirectUri) return flow;
  const state = encodeOAuthRelayState(returnTo, flow.state);
  return { ...flow, redirectUri, authUrl: withQuery(flow.authUrl, { redirect_uri: redirectUri, state }) };
}
