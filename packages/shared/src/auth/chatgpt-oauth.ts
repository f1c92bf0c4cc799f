/*
 * Builds the address of a ChatGPT sign-in and trades codes, refresh tokens and id tokens at the
 * provider's token endpoint. The caller first gets the address together with a state and a
 * verifier, compares the state when the redirect arrives, and passes the code with that same
 * verifier to the exchange. The three requests are form-encoded and go through `requestTokens`;
 * its failures pass to the caller unchanged. No state is kept between calls.
 */
import { CHATGPT_OAUTH_CONFIG } from './oauth-config.ts';
import { generatePKCE, generateState } from './pkce.ts';
import { expiryOf, requestTokens, type TokenAnswer } from './token-endpoint.ts';

export { CHATGPT_OAUTH_CONFIG };

export interface ChatGptTokens {
  idToken?: string;
  accessToken: string;
  refreshToken?: string;
  /** Milliseconds since the epoch. */
  expiresAt?: number;
}

interface ChatGptAuthorization {
  authUrl: string;
  state: string;
  codeVerifier: string;
}

/** Keeps nothing: the caller holds the verifier until the code arrives. */
export function prepareChatGptOAuth(): ChatGptAuthorization {
  const state = generateState();
  const { codeVerifier, codeChallenge } = generatePKCE();
  // The provider sees the challenge alone at this point; the verifier follows with the code and
  // proves that both requests come from the same client.
  const query = new URLSearchParams({
    client_id: CHATGPT_OAUTH_CONFIG.CLIENT_ID,
    response_type: 'code',
    redirect_uri: CHATGPT_OAUTH_CONFIG.REDIRECT_URI,
    scope: CHATGPT_OAUTH_CONFIG.SCOPES,
    code_challenge: codeChallenge,
    code_challenge_method: 'S256',
    state,
    codex_cli_simplified_flow: 'true',
    id_token_add_organizations: 'true',
  });
  return { authUrl: `${CHATGPT_OAUTH_CONFIG.AUTH_URL}?${query}`, state, codeVerifier };
}

/**
 * Optional fields that the answer lacks stay undefined; `refreshChatGptTokens` relies on that to
 * notice a missing refresh token.
 */
const toTokens = (answer: TokenAnswer): ChatGptTokens => ({
  idToken: answer.id_token,
  accessToken: answer.access_token,
  refreshToken: answer.refresh_token,
  expiresAt: expiryOf(answer),
});

export async function exchangeChatGptTokens(code: string, codeVerifier: string): Promise<ChatGptTokens> {
  // `redirect_uri` must equal the one in the sign-in address, since OAuth has the provider compare
  // the two.
  const form = {
    grant_type: 'authorization_code',
    client_id: CHATGPT_OAUTH_CONFIG.CLIENT_ID,
    code,
    redirect_uri: CHATGPT_OAUTH_CONFIG.REDIRECT_URI,
    code_verifier: codeVerifier,
  };
  return toTokens(await requestTokens('Token exchange', CHATGPT_OAUTH_CONFIG.TOKEN_URL, { form }));
}

export async function refreshChatGptTokens(
  refreshToken: string,
  onStatus?: (status: string) => void,
): Promise<ChatGptTokens> {
  onStatus?.('Refreshing tokens...');
  const form = {
    grant_type: 'refresh_token',
    client_id: CHATGPT_OAUTH_CONFIG.CLIENT_ID,
    refresh_token: refreshToken,
  };
  const tokens = toTokens(await requestTokens('Token refresh', CHATGPT_OAUTH_CONFIG.TOKEN_URL, { form }));
  // Reached after a successful answer; a failed request throws before it.
  onStatus?.('Tokens refreshed successfully!');
  // A provider may leave out the refresh token when the old one stays in force. Without the
  // fallback a caller that stores this result would lose its means to refresh.
  return { ...tokens, refreshToken: tokens.refreshToken ?? refreshToken };
}

/** Turns an id token into an API key of the provider (RFC 8693). Nothing stores that key. */
export async function exchangeIdTokenForApiKey(idToken: string): Promise<string> {
  const form = {
    grant_type: 'urn:ietf:params:oauth:grant-type:token-exchange',
    client_id: CHATGPT_OAUTH_CONFIG.CLIENT_ID,
    subject_token: idToken,
    subject_token_type: 'urn:ietf:params:oauth:token-type:id_token',
    requested_token: 'openai-api-key',
  };
  // The key arrives in the `access_token` field, as token exchange answers do whatever the kind of
  // token.
  return (await requestTokens('Token exchange', CHATGPT_OAUTH_CONFIG.TOKEN_URL, { form })).access_token;
}
