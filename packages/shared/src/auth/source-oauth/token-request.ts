/*
 * Builds the requests of an OAuth sign-in and turns the responses into tokens. A flow starts in
 * prepareCodeFlow; once the code is back, codeGrant gives the form fields, postGrant adds the
 * client's identity and posts them, and readAnswer and tokensOf read the result. A refresh takes
 * the same path with refreshGrant. Nothing is kept between calls, so the caller must carry the
 * state and the verifier from the first step to the exchange.
 */
import { isRecord } from '../../utils/is-record.ts';
import { tryParseJson } from '../../utils/try-parse-json.ts';
import { withQuery } from '../oauth-flow.ts';
import type { OAuthClient, OAuthExchangeParams, OAuthTokens, PreparedOAuthFlow } from '../oauth-flow.ts';
import { generatePKCE, generateState } from '../pkce.ts';
import { send, SignInServerUnreachable } from '../token-endpoint.ts';

/** A refusal ends up in the chat and in `config.json`, and may be a whole web page. */
const MAX_REFUSAL_LENGTH = 1000;

export type Answer = Record<string, unknown>;

/**
 * An empty string counts as absent, so a blank token from a server is not taken for a real one.
 */
export const textOf = (value: unknown): string | undefined => (typeof value === 'string' && value ? value : undefined);

export function postForm(url: string, form: Record<string, string>, headers?: Record<string, string>) {
  return send(url, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded', ...headers },
    body: new URLSearchParams(form).toString(),
  });
}

/** The client's secret goes one way only: servers refuse a request that carries it twice. */
export function postGrant(
  url: string,
  grant: Record<string, string>,
  { clientId, clientSecret, clientAuthMethod }: OAuthClient,
  headers?: Record<string, string>,
) {
  // The grant is spread last, so a client_id inside it would replace the client's own.
  const form = { client_id: clientId, ...grant };
  if (!clientSecret) return postForm(url, form, headers);
  // Any other method, an unset one included, puts the secret in the form.
  if (clientAuthMethod !== 'client_secret_basic') {
    return postForm(url, { ...form, client_secret: clientSecret }, headers);
  }
  // Both halves are percent-encoded before they are joined, so a colon inside one can't pass for
  // the separator: "a:b" and "c" give "a%3Ab:c".
  const pair = [clientId, clientSecret].map(encodeURIComponent).join(':');
  return postForm(url, form, { ...headers, Authorization: `Basic ${Buffer.from(pair).toString('base64')}` });
}

export const getAccount = (url: string, token: string) => send(url, { headers: { Authorization: `Bearer ${token}` } });

/**
 * Uses up the body, which can be read only once, so the same response can't go to readAnswer
 * afterwards.
 */
export const refusalOf = async (response: Response) => (await response.text()).slice(0, MAX_REFUSAL_LENGTH);

export async function readAnswer(response: Response): Promise<Answer> {
  const answer = tryParseJson(await response.text());
  // Thrown as unreachable and not as a plain error, because an unreadable answer doesn't say that
  // anything was refused.
  if (!isRecord(answer)) throw new SignInServerUnreachable('The answer of the sign-in server cannot be read');
  return answer;
}

export function tokensOf(answer: Answer, whenMissing = 'Token response missing access_token'): OAuthTokens {
  const accessToken = textOf(answer.access_token);
  if (!accessToken) throw new Error(whenMissing);
  // Takes 3600 as well as "3600", either of which expires 3,600,000 ms from now. A missing
  // lifetime parses to NaN and, like 0, leaves expiresAt undefined.
  const seconds = Number.parseInt(String(answer.expires_in), 10);
  return {
    accessToken,
    refreshToken: textOf(answer.refresh_token),
    expiresAt: seconds ? Date.now() + seconds * 1000 : undefined,
  };
}

/**
 * Gives an empty object and not an undefined field, which URLSearchParams would send as the text
 * "undefined".
 */
export const forResource = (resource?: string): Record<string, string> => (resource ? { resource } : {});

export const codeGrant = ({ code, codeVerifier, redirectUri, resource }: OAuthExchangeParams) => ({
  ...forResource(resource),
  code,
  code_verifier: codeVerifier,
  grant_type: 'authorization_code',
  redirect_uri: redirectUri,
});

export const refreshGrant = (refreshToken: string) => ({ grant_type: 'refresh_token', refresh_token: refreshToken });

/** A fresh verifier, and what the authorization address says of it. */
export function startPkce() {
  const { codeVerifier, codeChallenge } = generatePKCE();
  return { codeVerifier, challenge: { code_challenge: codeChallenge, code_challenge_method: 'S256' } };
}

/** Sends the browser to a provider's page, which hands back a code for tokens. */
export function prepareCodeFlow(
  page: string,
  query: Record<string, string>,
  flow: Omit<PreparedOAuthFlow, 'authUrl' | 'state' | 'codeVerifier'>,
): PreparedOAuthFlow {
  const { codeVerifier, challenge } = startPkce();
  const state = generateState();
  const { clientId: client_id, redirectUri: redirect_uri } = flow;
  const request = { client_id, redirect_uri, response_type: 'code', state, ...challenge };
  // The provider's query wins over the defaults of the same name. It must not set state or
  // code_challenge, or the address would no longer match the state and verifier returned here.
  return { ...flow, authUrl: withQuery(page, { ...request, ...query }), state, codeVerifier };
}
