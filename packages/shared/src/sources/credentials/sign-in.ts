/*
 * Turns a source's config into an OAuth sign-in with the provider that fits it. `providerOf` makes
 * the choice, and the option builders work out which scopes or service to ask for. From there a
 * sign-in goes one of two ways: `prepareSignIn` returns a flow whose code is traded later by the
 * matching entry of `EXCHANGES`, while `runSignIn` makes the whole round trip and returns the
 * grant. Saving the tokens is left to the caller.
 */
import { EngineError } from '../../i18n/say.ts';
import { getOAuthRelayCallbackUrl, wrapPreparedOAuthFlowForRelay } from '../../auth/oauth-flow.ts';
import type {
  OAuthCallback,
  OAuthClient,
  OAuthProvider,
  OAuthResult,
  OAuthSessionContext,
  OAuthTokens,
  PreparedOAuthFlow,
} from '../../auth/oauth-flow.ts';
import { exchangeGenericOAuth, prepareGenericOAuth } from '../../auth/source-oauth/generic.ts';
import { exchangeGoogleOAuth, prepareGoogleOAuth, startGoogleOAuth } from '../../auth/source-oauth/google.ts';
import { exchangeMcpOAuth, prepareMcpOAuth } from '../../auth/source-oauth/mcp.ts';
import {
  exchangeMicrosoftOAuth,
  prepareMicrosoftOAuth,
  startMicrosoftOAuth,
} from '../../auth/source-oauth/microsoft.ts';
import { getGoogleScopes, getMicrosoftScopes, getSlackScopes } from '../../auth/source-oauth/scopes.ts';
import {
  exchangeSlackOAuth,
  prepareSlackOAuth,
  SLACK_NEEDS_WEB_APP,
  startSlackOAuth,
} from '../../auth/source-oauth/slack.ts';
import { VeltoOAuth, type OAuthCallbacks } from '../../auth/source-oauth/velto-oauth.ts';
import { inferGoogleServiceFromUrl, inferMicrosoftServiceFromUrl, inferSlackServiceFromUrl } from '../infer-service.ts';
import { isApiOAuthProvider, type FolderSourceConfig } from '../types.ts';

/**
 * Starts with a space because it is put straight after the field name in the error text. Only
 * `runSignIn` passes these lists; elsewhere the message goes without them.
 */
const GOOGLE_SERVICES = " ('gmail', 'calendar', 'drive', 'docs', 'sheets', 'youtube', or 'searchconsole')";
const MICROSOFT_SERVICES = " ('outlook', 'microsoft-calendar', 'onedrive', 'teams', or 'sharepoint')";

/**
 * `satisfies` makes the compiler demand an entry for each provider, yet keeps each function's
 * exact type, which an annotation would widen to `unknown`.
 */
export const EXCHANGES = {
  google: exchangeGoogleOAuth,
  slack: exchangeSlackOAuth,
  microsoft: exchangeMicrosoftOAuth,
  generic: exchangeGenericOAuth,
  mcp: exchangeMcpOAuth,
} satisfies Record<OAuthProvider, unknown>;

/**
 * A provider with its own flow wins over the auth type. A `custom` source whose API uses `oauth`
 * becomes `generic`, and whatever is left becomes `mcp`, even a source that does not use OAuth, so
 * callers can't take `mcp` as proof that it does.
 */
export function providerOf({ provider, api }: FolderSourceConfig): OAuthProvider {
  if (isApiOAuthProvider(provider)) return provider;
  return api?.authType === 'oauth' ? 'generic' : 'mcp';
}

/**
 * Configured scopes win over a service, and a configured service wins over one inferred from the
 * base URL. The result has `scopes` or `service`, not both, and `runSignIn` relies on that to
 * choose a name.
 */
function googleOptions({ api, slug }: FolderSourceConfig, choices = '') {
  const client = { clientId: api?.googleOAuthClientId, clientSecret: api?.googleOAuthClientSecret };
  if (api?.googleScopes?.length) return { ...client, scopes: api.googleScopes };
  const service = api?.googleService || inferGoogleServiceFromUrl(api?.baseUrl);
  if (service) return { ...client, service };
  throw new Error(`Cannot determine Google service for source '${slug}'. Set googleService${choices} in api config.`);
}

/**
 * Follows the same order as the Google options, but the result carries no client.
 */
function microsoftOptions({ api, slug }: FolderSourceConfig, choices = '') {
  if (api?.microsoftScopes?.length) return { scopes: api.microsoftScopes };
  const service = api?.microsoftService || inferMicrosoftServiceFromUrl(api?.baseUrl);
  if (service) return { service };
  throw new Error(
    `Cannot determine Microsoft service for source '${slug}'. Set microsoftService${choices} in api config.`,
  );
}

function slackOptions({ api }: FolderSourceConfig) {
  if (api?.slackUserScopes?.length) return { userScopes: api.slackUserScopes };
  // Unlike the Google and Microsoft options this never throws, since `full` stands in when no
  // service is known.
  return { service: api?.slackService || inferSlackServiceFromUrl(api?.baseUrl) || 'full' };
}

/**
 * Throws like the option builders when a Google or Microsoft source has neither scopes nor a
 * recognizable service. Generic and MCP sources without configured scopes give an empty list.
 */
export function askedScopes(config: FolderSourceConfig): readonly string[] {
  switch (providerOf(config)) {
    case 'google':
      return getGoogleScopes(googleOptions(config));
    case 'microsoft':
      return getMicrosoftScopes(microsoftOptions(config));
    case 'slack':
      return getSlackScopes(slackOptions(config));
    default:
      return config.api?.oauth?.scopes ?? [];
  }
}

function mcpUrlOf({ mcp }: FolderSourceConfig): string {
  if (!mcp?.url) throw new Error('MCP URL not configured');
  return mcp.url;
}

/** A client that registers itself names its own redirect address; the others come back through the relay. */
export async function prepareSignIn(config: FolderSourceConfig, callback: OAuthCallback): Promise<PreparedOAuthFlow> {
  // A callback that names only a port has no address for the relay to return to, so its flow stays
  // as it is.
  const relayed = (flow: PreparedOAuthFlow) =>
    callback.callbackUrl ? wrapPreparedOAuthFlowForRelay(flow, callback.callbackUrl) : flow;
  const { api, slug } = config;
  switch (providerOf(config)) {
    case 'google':
      return relayed(prepareGoogleOAuth({ ...googleOptions(config), ...callback }));
    case 'microsoft':
      return relayed(prepareMicrosoftOAuth({ ...microsoftOptions(config), ...callback }));
    case 'slack': {
      const flow = prepareSlackOAuth({ ...slackOptions(config), ...callback });
      // Concerns only a sign-in that comes back to a callback address; one with just a port gets
      // past this check.
      if (callback.callbackUrl && !getOAuthRelayCallbackUrl()) throw new EngineError(SLACK_NEEDS_WEB_APP);
      return relayed(flow);
    }
    case 'generic':
      if (api?.oauth) return relayed(prepareGenericOAuth({ oauthConfig: api.oauth, ...callback }));
      if (!api?.baseUrl) throw new Error(`Source '${slug}' missing api.baseUrl for OAuth discovery`);
      // The spread comes first so that `generic` replaces the provider set by the MCP flow. The
      // flow's provider later decides which exchange the code goes through.
      return { ...(await prepareMcpOAuth(api.baseUrl, callback)), provider: 'generic' };
    case 'mcp':
      return prepareMcpOAuth(mcpUrlOf(config), callback);
  }
}

/**
 * The client travels with the tokens because a refresh has to name the client they were issued to,
 * and discovery may have registered one just for this sign-in.
 */
export interface SignInGrant extends OAuthTokens, Partial<OAuthClient> {
  email?: string;
  tokenType?: string;
}

/** A whole sign-in in the browser of this machine. Throws when it does not succeed. */
export async function runSignIn(
  config: FolderSourceConfig,
  callbacks: OAuthCallbacks,
  sessionContext?: OAuthSessionContext,
): Promise<SignInGrant> {
  const browser = { sessionContext, openUrl: callbacks.openUrl };
  // Turns a result with `success: false` into an exception, so the second status is sent only
  // after a real success and the branches below can use the grant unchecked.
  const announced = async <T extends object>(name: string, start: () => Promise<OAuthResult<T>>) => {
    callbacks.onStatus(`Starting ${name} OAuth flow...`);
    const result = await start();
    if (!result.success) throw new Error(result.error);
    callbacks.onStatus(`${name} authentication successful`);
    return result;
  };
  switch (providerOf(config)) {
    case 'google': {
      const options = googleOptions(config, GOOGLE_SERVICES);
      // When scopes are configured the options have no `service` key, hence the general name.
      const name = 'service' in options ? options.service : 'Google API';
      return announced(name, () => startGoogleOAuth({ ...options, ...browser }));
    }
    case 'microsoft': {
      const options = microsoftOptions(config, MICROSOFT_SERVICES);
      return announced(options.service ?? 'Microsoft API', () => startMicrosoftOAuth({ ...options, ...browser }));
    }
    case 'slack': {
      const options = slackOptions(config);
      const name = options.service ? `Slack ${options.service}` : 'Slack';
      const grant = await announced(name, () => startSlackOAuth({ ...options, ...browser }));
      // The team name fills the `email` field, so that a Slack grant also says which account it
      // belongs to.
      return { ...grant, email: grant.teamName };
    }
    case 'generic':
      // Both paths of this branch throw; the check only decides which reason the user reads. A
      // generic source signs in through `prepareSignIn`.
      if (!config.api?.oauth) throw new Error('Source missing api.oauth config block');
      throw new Error('Generic OAuth CLI flow not supported — use the desktop app or source_oauth_trigger tool');
    case 'mcp': {
      // Needed because `providerOf` falls back to `mcp`, which lets sources with another auth
      // type, or with no MCP block, get this far.
      if (config.mcp?.authType !== 'oauth') throw new Error(`Source ${config.slug} does not use OAuth authentication`);
      const oauth = new VeltoOAuth({ mcpUrl: mcpUrlOf(config) }, callbacks, sessionContext);
      const { tokens, client } = await oauth.authenticate();
      // Merges the client into the grant, since `refreshMcp` can't refresh without its `clientId`.
      return { ...tokens, ...client };
    }
  }
}
