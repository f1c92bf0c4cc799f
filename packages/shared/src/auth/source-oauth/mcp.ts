/*
 * Signs in at an MCP server of which only the address need be known. `prepareMcpOAuth` discovers
 * the endpoints, registers a client or falls back to a default one, and builds the page address;
 * the code is then exchanged, and `refreshMcpTokens` renews the tokens. One redirect address must
 * serve registration, authorization and exchange. The resource name found in discovery goes into
 * the authorization and again into each refresh.
 */
import { EngineError, say } from '../../i18n/say.ts';
import { attempt, redirectUriOf, withQuery } from '../oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthClient,
  OAuthExchangeParams,
  OAuthExchangeResult,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { generateState } from '../pkce.ts';
import { failureOf, send, SignInServerUnreachable } from '../token-endpoint.ts';
import { discoverOAuthMetadata, type OAuthMetadata } from './discovery.ts';
import {
  codeGrant,
  forResource,
  postGrant,
  readAnswer,
  refreshGrant,
  refusalOf,
  startPkce,
  textOf,
  tokensOf,
  type Answer,
} from './token-request.ts';
import { maskedWord } from '../../sources/inline-secrets.ts';
import { messageOf } from '../../utils/message-of.ts';

export const CLIENT_NAME = 'Claude Code (Velto)';
export const CALLBACK_PATH = '/oauth/callback';
export const DEFAULT_CLIENT_ID = 'velto-agent';
/**
 * Stands in when the token answer gives no usable lifetime: one hour.
 */
const DEFAULT_LIFETIME_S = 3600;

/** The server takes no registrations from us. After any other failure, a made-up client would only hide the reason. */
const REGISTRATION_CLOSED = new Set([401, 403, 404, 405, 501]);

/**
 * Narrows the general tokens: `mcpTokensOf` fills in both fields even if the server leaves them
 * out.
 */
export interface McpOAuthTokens extends OAuthTokens {
  expiresAt: number;
  tokenType: string;
}

export class McpClientRegistrationError extends EngineError {
  override readonly name = 'McpClientRegistrationError';
  /** Absent when the request itself failed. */
  readonly status: number | undefined;

  constructor(reason: string, status?: number) {
    super(say('engine.signIn.notRegistered', { reason }));
    this.status = status;
  }
}

export const mcpRedirectUri = (port: number): string => `http://localhost:${port}${CALLBACK_PATH}`;

export async function requireMetadata(mcpUrl: string, report?: (line: string) => void): Promise<OAuthMetadata> {
  const metadata = await discoverOAuthMetadata(mcpUrl, report);
  // The address passes through `maskedWord` before it enters the message, since an address can
  // carry a key.
  if (!metadata)
    throw new SignInServerUnreachable(say('engine.source.noSignIn', { address: maskedWord(mcpUrl) }).words);
  return metadata;
}

/**
 * The order is the preference: a server that supports both gets client_secret_basic.
 */
const SECRET_METHODS = ['client_secret_basic', 'client_secret_post'];

/** For a client that has a secret. By the standard a server that doesn't say what it supports takes the first. */
const secretMethodOf = (supported = SECRET_METHODS) => SECRET_METHODS.find((method) => supported.includes(method));

/** Without a secret, which this program could not hide, unless the server insists on one. */
export async function registerMcpOAuthClient(
  endpoint: string,
  redirectUri: string,
  supported?: string[],
): Promise<OAuthClient> {
  // A server that says nothing is not taken to insist. With client_secret_post alone the client
  // asks for that method; with "none" in the list it asks for none. It also asks for none if the
  // list holds no method known here.
  const needsSecret = supported !== undefined && !supported.includes('none');
  const body = JSON.stringify({
    client_name: CLIENT_NAME,
    redirect_uris: [redirectUri],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: (needsSecret && secretMethodOf(supported)) || 'none',
  });
  const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
  // No answer means no status, so `shouldFallbackToDefaultMcpClient` refuses the fallback and the
  // sign-in shows the network error.
  const response = await send(endpoint, request).catch((error: unknown) => {
    throw new McpClientRegistrationError(messageOf(error));
  });
  if (!response.ok) throw new McpClientRegistrationError(await refusalOf(response), response.status);
  const answer = await readAnswer(response);
  const clientId = textOf(answer.client_id);
  // The status here is one of success, which is not in `REGISTRATION_CLOSED`, so this error does
  // not lead to the default client either.
  if (!clientId) throw new McpClientRegistrationError('the answer names no client_id', response.status);
  // Some servers give a secret to a client that asked for none, and want it.
  const clientSecret = textOf(answer.client_secret);
  // The method the server states wins over the one picked from its list. Without a list the pick
  // is client_secret_basic.
  const clientAuthMethod = textOf(answer.token_endpoint_auth_method) ?? secretMethodOf(supported);
  // If the server states "none", a secret it sent along is dropped and the client stays public.
  return clientSecret && clientAuthMethod !== 'none' ? { clientId, clientSecret, clientAuthMethod } : { clientId };
}

export function shouldFallbackToDefaultMcpClient(error: unknown): boolean {
  // The 0 stands for a missing status and is not in the set.
  return error instanceof McpClientRegistrationError && REGISTRATION_CLOSED.has(error.status ?? 0);
}

async function clientFor(metadata: OAuthMetadata, redirectUri: string): Promise<OAuthClient> {
  const { registration_endpoint: endpoint, token_endpoint_auth_methods_supported: supported } = metadata;
  try {
    // The await is needed: a promise returned bare would reject outside this try, and the fallback
    // would never run.
    if (endpoint) return await registerMcpOAuthClient(endpoint, redirectUri, supported);
  } catch (error) {
    if (!shouldFallbackToDefaultMcpClient(error)) throw error;
  }
  // Reached when the server has no registration endpoint or refuses with a status such as 403.
  return { clientId: DEFAULT_CLIENT_ID };
}

export function buildMcpAuthorization(metadata: OAuthMetadata, clientId: string, redirectUri: string, state: string) {
  // Only the challenge goes into the page address. The verifier is returned apart, because the
  // exchange has to prove with it who began the sign-in.
  const { codeVerifier, challenge } = startPkce();
  const { authorization_endpoint: page, resource } = metadata;
  const query = { response_type: 'code', client_id: clientId, redirect_uri: redirectUri, state, ...challenge };
  return { authUrl: withQuery(page, { ...query, ...forResource(resource) }), codeVerifier, resource };
}

export async function prepareMcpOAuth(mcpUrl: string, callback: OAuthCallback): Promise<PreparedOAuthFlow> {
  const metadata = await requireMetadata(mcpUrl);
  const redirectUri = redirectUriOf(callback, mcpRedirectUri);
  // Needs both earlier results: the metadata names the registration endpoint, and the redirect
  // address is part of what gets registered.
  const client = await clientFor(metadata, redirectUri);
  const state = generateState();
  const authorization = buildMcpAuthorization(metadata, client.clientId, redirectUri, state);
  const tokenEndpoint = metadata.token_endpoint;
  // Spreading the client carries over its secret and authentication method, if it has them, for
  // the exchange.
  return { ...authorization, ...client, state, tokenEndpoint, redirectUri, provider: 'mcp' };
}

function mcpTokensOf(answer: Answer): McpOAuthTokens {
  // The text "600" gives 600 s, so the expiry is 600000 ms from now. A missing value, or one like
  // "soon" that makes NaN, gives 3600 s.
  const seconds = Number(answer.expires_in ?? DEFAULT_LIFETIME_S);
  return {
    ...tokensOf(answer),
    expiresAt: Date.now() + (Number.isFinite(seconds) ? seconds : DEFAULT_LIFETIME_S) * 1000,
    tokenType: textOf(answer.token_type) ?? 'Bearer',
  };
}

export async function exchangeMcpCodeForTokens(params: OAuthExchangeParams): Promise<McpOAuthTokens> {
  const response = await postGrant(params.tokenEndpoint, codeGrant(params), params);
  if (!response.ok) throw new Error(`Failed to exchange code for tokens: ${await refusalOf(response)}`);
  return mcpTokensOf(await readAnswer(response));
}

export function exchangeMcpOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  return attempt(async () => {
    const { accessToken, refreshToken, expiresAt } = await exchangeMcpCodeForTokens(params);
    const client = { oauthClientId: params.clientId, oauthClientSecret: params.clientSecret };
    return { accessToken, refreshToken, expiresAt, ...client };
  }, 'MCP OAuth exchange failed');
}

export async function refreshMcpTokens(
  { token_endpoint: endpoint, resource }: OAuthMetadata,
  refreshToken: string,
  client: OAuthClient,
): Promise<McpOAuthTokens> {
  const response = await postGrant(endpoint, { ...refreshGrant(refreshToken), ...forResource(resource) }, client);
  if (!response.ok) throw failureOf(response, 'Failed to refresh token');
  const tokens = mcpTokensOf(await readAnswer(response));
  // A server need not send a new refresh token. The old one is then kept, or the next renewal
  // would have nothing to send.
  return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken };
}
