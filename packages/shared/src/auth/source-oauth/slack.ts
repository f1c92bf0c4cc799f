/*
 * Signs in a Slack user and obtains that user's own token. Slack sends the browser to a page of
 * the web app, whose address carries the local port. The code is then exchanged through `ask`,
 * which authenticates the client and checks the answer for both exchange and refresh.
 * `startSlackOAuth` runs the whole path and returns the team and user ids, which
 * `exchangeSlackOAuth` leaves out.
 */
import { EngineError, say } from '../../i18n/say.ts';
import { isRecord } from '../../utils/is-record.ts';
import { slackOAuthConfig, webAppPage } from '../oauth-config.ts';
import { attempt, redirectUriOf, withQuery } from '../oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthExchangeParams,
  OAuthExchangeResult,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../oauth-flow.ts';
import { generateState } from '../pkce.ts';
import { authorizeInBrowser, type BrowserSignInOptions } from './browser-sign-in.ts';
import { getSlackScopes, type SlackScopeChoice } from './scopes.ts';
import { postForm, readAnswer, refreshGrant, textOf, tokensOf, type Answer } from './token-request.ts';

const NOT_CONFIGURED = say('engine.signIn.noSlackClient');
const NO_USER_TOKEN = 'No user access token received. Make sure user_scope is set in the OAuth request.';
export const SLACK_NEEDS_WEB_APP = say('engine.signIn.slackNeedsWebApp');

export function isSlackOAuthConfigured(): boolean {
  const { clientId, clientSecret } = slackOAuthConfig();
  return Boolean(clientId && clientSecret);
}

/**
 * The port travels in the query, so the page can tell which local port the sign-in waits on.
 * Without a web app there is no page, and preparing fails.
 */
function forwardingPage(port: number): string {
  const page = webAppPage(`/auth/slack/callback?port=${port}`);
  if (!page) throw new EngineError(SLACK_NEEDS_WEB_APP);
  return page;
}

export function prepareSlackOAuth(options: SlackScopeChoice & OAuthCallback): PreparedOAuthFlow {
  if (!isSlackOAuthConfigured()) throw new EngineError(NOT_CONFIGURED);
  const { authUrl: page, tokenUrl: tokenEndpoint, clientId, clientSecret } = slackOAuthConfig();
  const state = generateState();
  const redirectUri = redirectUriOf(options, forwardingPage);
  // Slack takes these scopes joined by commas. They go under user_scope, since `exchange` reads
  // the user's token and fails without one.
  const authUrl = withQuery(page, {
    client_id: clientId,
    redirect_uri: redirectUri,
    state,
    user_scope: getSlackScopes(options).join(','),
  });
  return { authUrl, state, codeVerifier: '', tokenEndpoint, clientId, clientSecret, redirectUri, provider: 'slack' };
}

/** Slack tells a refusal by `ok`, whatever the status. */
async function ask(form: Record<string, string>, failure: string, ownClientId?: string): Promise<Answer> {
  const { tokenUrl, clientId, clientSecret } = slackOAuthConfig();
  // Basic authentication encodes id and secret joined by a colon. Only the refresh may bring its
  // own id; the exchange uses the configured one.
  const basic = Buffer.from(`${ownClientId || clientId}:${clientSecret}`).toString('base64');
  const answer = await readAnswer(await postForm(tokenUrl, form, { Authorization: `Basic ${basic}` }));
  // Anything but a literal true is a failure, so an answer without `ok` fails as well.
  if (answer.ok !== true) throw new Error(`${failure}: ${textOf(answer.error) ?? say('engine.unknown.error').words}`);
  return answer;
}

async function exchange({ code, redirectUri }: OAuthExchangeParams) {
  const answer = await ask({ code, redirect_uri: redirectUri }, 'Slack token exchange failed');
  // A missing user becomes an empty record, so `tokensOf` fails with `NO_USER_TOKEN` instead of a
  // type error.
  const user = isRecord(answer.authed_user) ? answer.authed_user : {};
  const team = isRecord(answer.team) ? answer.team : {};
  return {
    ...tokensOf(user, NO_USER_TOKEN),
    teamId: textOf(team.id) ?? '',
    teamName: textOf(team.name) ?? '',
    userId: textOf(user.id),
  };
}

export function exchangeSlackOAuth(params: OAuthExchangeParams): Promise<OAuthExchangeResult> {
  return attempt(async () => {
    const { accessToken, refreshToken, expiresAt, teamName } = await exchange(params);
    // The team's name takes the place of the email, as the exchange gets no address from Slack.
    return { accessToken, refreshToken, expiresAt, email: teamName };
  }, 'Slack OAuth exchange failed');
}

/** A refresh token works once: the answer carries the next. */
export async function refreshSlackToken(refreshToken: string, clientId?: string): Promise<OAuthTokens> {
  // Here the tokens are read from the top of the answer, not from `authed_user` as in the
  // exchange.
  return tokensOf(await ask(refreshGrant(refreshToken), 'Failed to refresh Slack token', clientId));
}

export function startSlackOAuth(options: SlackScopeChoice & BrowserSignInOptions = {}) {
  // The port is known only once `authorizeInBrowser` calls this, and the redirect address depends
  // on it.
  const prepare = (callbackPort: number) => prepareSlackOAuth({ ...options, callbackPort });
  return attempt(async () => exchange(await authorizeInBrowser(options, prepare)), 'Unknown error during Slack OAuth');
}
