import { attempt, redirectUriOf, withQuery } from '../oauth-flow.ts';
import type {
  OAuthCallback,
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
  postForm,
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
const DEFAULT_LIFETIME_S = 3600;

/** The server takes no registrations from us. After any other failure, a made-up client would only hide the reason. */
const REGISTRATION_CLOSED = new Set([401, 403, 404, 405, 501]);

export interface McpOAuthTokens extends OAuthTokens {
  expiresAt: number;
  tokenType: string;
}

export interface RegisteredClient {
  client_id: string;
  client_secret?: string;
}

export class McpClientRegistrationError extends Error {
  override readonly name = 'McpClientRegistrationError';
  /** Absent when the request itself failed. */
  readonly status: number | undefined;

  constructor(reason: string, status?: number) {
    super(`Failed to register OAuth client: ${reason}`);
    this.status = status;
  }
}

export const mcpRedirectUri = (port: number): string => `http://localhost:${port}${CALLBACK_PATH}`;

export async function requireMetadata(mcpUrl: string, report?: (line: string) => void): Promise<OAuthMetadata> {
  const metadata = await discoverOAuthMetadata(mcpUrl, report);
  if (!metadata) throw new SignInServerUnreachable(`No OAuth metadata found for ${maskedWord(mcpUrl)}`);
  return metadata;
}

export async function registerMcpOAuthClient(endpoint: string, redirectUri: string): Promise<RegisteredClient> {
  const body = JSON.stringify({
    client_name: CLIENT_NAME,
    redirect_uris: [redirectUri],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
  });
  const request = { method: 'POST', headers: { 'Content-Type': 'application/json' }, body };
  const response = await send(endpoint, request).catch((error: unknown) => {
    throw new McpClientRegistrationError(messageOf(error));
  });
  if (!response.ok) throw new McpClientRegistrationError(await refusalOf(response), response.status);
  const answer = await readAnswer(response);
  const client_id = textOf(answer.client_id);
  if (!client_id) throw new McpClientRegistrationError('the answer names no client_id', response.status);
  return { client_id, client_secret: textOf(answer.client_secret) };
}

export function shouldFallbackToDefaultMcpClient(error: unknown): boolean {
  return error instanceof McpClientRegistrationError && REGISTRATION_CLOSED.has(error.status ?? 0);
}

async function clientFor({ registration_endpoint }: OAuthMetadata, redirectUri: string): Promise<RegisteredClient> {
  try {
    if (registration_endpoint) return await registerMcpOAuthClient(registration_endpoint, redirectUri);
  } catch (error) {
    if (!shouldFallbackToDefaultMcpClient(error)) throw error;
  }
  return { client_id: DEFAULT_CLIENT_ID };
}

export function buildMcpAuthorization(metadata: OAuthMetadata, clientId: string, redirectUri: string, state: string) {
  const { codeVerifier, challenge } = startPkce();
  const query = { response_type: 'code', client_id: clientId, redirect_uri: redirectUri, state, ...challenge };
  return { authUrl: withQuery(metadata.authorization_endpoint, query), codeVerifier };
}

export async function prepareMcpOAuth(mcpUrl: string, callback: OAuthCallback): Promise<PreparedOAuthFlow> {
  const metadata = await requireMetadata(mcpUrl);
  const redirectUri = redirectUriOf(callback, mcpRedirectUri);
  const { client_id: clientId, client_secret: clientSecret } = await clientFor(metadata, redirectUri);
  const state = generateState();
  const authorization = buildMcpAuthorization(metadata, clientId, redirectUri, state);
  const tokenEndpoint = metadata.token_endpoint;
  return { ...authorization, state, tokenEndpoint, clientId, clientSecret, redirectUri, provider: 'mcp' };
}

function mcpTokensOf(answer: Answer): McpOAuthTokens {
  const seconds = Number(answer.expires_in ?? DEFAULT_LIFETIME_S);
  return {
    ...tokensOf(answer),
    expiresAt: Date.now() + (Number.isFinite(seconds) ? seconds : DEFAULT_LIFETIME_S) * 1000,
    tokenType: textOf(answer.token_type) ?? 'Bearer',
  };
}

export async function exchangeMcpCodeForTokens(params: OAuthExchangeParams): Promise<McpOAuthTokens> {
  const response = await postForm(params.tokenEndpoint, codeGrant(params));
  if (!response.ok) throw new Error(`Failed to exchange code for tokens: ${await refusalOf(response)}`);
  return mcpTokensOf(await readAnswer(response));
}

export function exchangeMcpOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  return attempt(async () => {
    const { accessToken, refreshToken, expiresAt } = await exchangeMcpCodeForTokens(params);
    return { accessToken, refreshToken, expiresAt, oauthClientId: params.clientId };
  }, 'MCP OAuth exchange failed');
}

export async function refreshMcpTokens(
  endpoint: string,
  refreshToken: string,
  clientId: string,
): Promise<McpOAuthTokens> {
  const response = await postForm(endpoint, { ...refreshGrant(refreshToken), client_id: clientId });
  if (!response.ok) throw failureOf(response, 'Failed to refresh token');
  const tokens = mcpTokensOf(await readAnswer(response));
  return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken };
}
