/*
 * Signs in at a provider whose addresses, client and scopes all come from a source's config. The
 * prepared flow opens the provider's page, the exchange trades the returned code for tokens, and
 * the refresh renews them later. Both token requests run through `ask`, which turns a refusal into
 * an error whether it shows in the status or in the body.
 */
import { say } from '../../i18n/say.ts';
import type { ApiOAuthConfig } from '../../sources/types.ts';
import { isRecord } from '../../utils/is-record.ts';
import { attempt, redirectUriOf } from '../oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthClient,
  OAuthExchangeParams,
  OAuthExchangeResult,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { failureOf } from '../token-endpoint.ts';
import { tryParseJson } from '../../utils/try-parse-json.ts';
import {
  codeGrant,
  postGrant,
  prepareCodeFlow,
  refreshGrant,
  refusalOf,
  textOf,
  tokensOf,
  type Answer,
} from './token-request.ts';

export function prepareGenericOAuth(options: { oauthConfig: ApiOAuthConfig } & OAuthCallback): PreparedOAuthFlow {
  const { authorizationUrl, tokenUrl, clientId, clientSecret, scopes, audience, extraParams } = options.oauthConfig;
  // Empty settings add no parameter, and scopes a and b become "a b". `extraParams` comes last, so
  // it can replace the others.
  const query = { ...(scopes?.length && { scope: scopes.join(' ') }), ...(audience && { audience }), ...extraParams };
  const flow = { clientId, clientSecret, tokenEndpoint: tokenUrl, redirectUri: redirectUriOf(options) };
  return prepareCodeFlow(authorizationUrl, query, { ...flow, provider: 'generic' });
}

/** Some providers answer with form pairs, or with JSON under another content type. */
export function parseTokenResponse(body: string, contentType?: string | null): Answer {
  // Declared JSON must parse, or this throws. Otherwise a body like access_token=x&expires_in=60
  // is read as pairs, which makes the lifetime the text "60".
  const parsed: unknown = contentType?.includes('application/json') ? JSON.parse(body) : tryParseJson(body);
  return isRecord(parsed) ? parsed : Object.fromEntries(new URLSearchParams(body));
}

const WORDING = {
  exchange: { refused: 'Token exchange failed', error: 'OAuth error' },
  refresh: { refused: say('engine.signIn.notRenewed').words, error: 'OAuth refresh error' },
};

async function ask(step: keyof typeof WORDING, url: string, grant: Record<string, string>, client: OAuthClient) {
  const response = await postGrant(url, grant, client, { Accept: 'application/json' });
  if (!response.ok) {
    throw failureOf(response, `${WORDING[step].refused} (${response.status}): ${await refusalOf(response)}`);
  }
  const answer = parseTokenResponse(await response.text(), response.headers.get('content-type'));
  // A provider can refuse with status 200 and an `error` field, so the body is checked too.
  if (!answer.error) return answer;
  // An error that is no text, such as an object, is shown as JSON.
  const error = textOf(answer.error) ?? JSON.stringify(answer.error);
  throw new Error(`${WORDING[step].error}: ${error} — ${textOf(answer.error_description) ?? ''}`);
}

export function exchangeGenericOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  return attempt(async () => {
    const answer = await ask('exchange', params.tokenEndpoint, codeGrant(params), params);
    // The client goes along with the tokens because `refreshGenericOAuthToken` has to be given it
    // again.
    return { ...tokensOf(answer), oauthClientId: params.clientId, oauthClientSecret: params.clientSecret };
  }, 'Generic OAuth exchange failed');
}

export async function refreshGenericOAuthToken(
  refreshToken: string,
  tokenUrl: string,
  clientId: string,
  clientSecret?: string,
): Promise<OAuthTokens> {
  // Not wrapped in `attempt`, so errors from `ask` reach the caller as they are.
  const answer = await ask('refresh', tokenUrl, refreshGrant(refreshToken), { clientId, clientSecret });
  return tokensOf(answer, 'Token refresh response missing access_token');
}
