/*
 * Prepares the servers of an agent's sources: loads the stored credentials, hands them to the
 * builder together with getters for later use, and sorts out sources that failed for want of a
 * sign-in. Refreshing expired credentials is a separate step, which the caller has to run itself.
 */
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { getSourceServerBuilder, SERVER_BUILD_ERRORS } from '@velto/shared/sources/server-builder';
import { createTokenGetter, type TokenRefreshManager } from '@velto/shared/sources/token-refresh-manager';
import { hasRenewEndpoint, isRefreshableSource, type LoadedSource } from '@velto/shared/sources/types';
import type { Summarize } from '@velto/shared/utils/large-response';
import { span } from '@velto/shared/utils/perf';
import { say } from '@velto/shared/i18n/say';

/** The servers of the sources, with the credentials that they have now. */
export async function buildServersFromSources(
  sources: LoadedSource[],
  sessionPath: string,
  tokens: TokenRefreshManager,
  summarize?: Summarize,
) {
  const timing = span('sources.buildServers', { count: sources.length });
  const credentials = getSourceCredentialManager();
  // Sources are loaded side by side; one rejected load fails the whole call.
  const withCredentials = await Promise.all(
    sources.map(async (source) => ({
      source,
      token: await credentials.getToken(source),
      credential: await credentials.getApiCredential(source),
    })),
  );
  timing.mark('credentials.loaded');
  // A source gets at most one of the two getters: a token getter if it can be refreshed, or a
  // credential getter if it is an API with a typed credential.
  const built = await getSourceServerBuilder().buildAll(
    withCredentials,
    (source) => (isRefreshableSource(source) ? createTokenGetter(tokens, source) : undefined),
    sessionPath,
    summarize,
    (source) => (hasTypedCredential(source) ? () => credentials.getApiCredential(source) : undefined),
  );
  timing.mark('servers.built');
  timing.setMetadata('mcpCount', Object.keys(built.mcpServers).length);
  timing.setMetadata('apiCount', Object.keys(built.apiServers).length);

  for (const failure of built.errors) {
    const source = sources.find(({ config }) => config.slug === failure.sourceSlug);
    if (!source || failure.error !== SERVER_BUILD_ERRORS.AUTH_REQUIRED) continue;
    // The builder reports a missing sign-in in both cases. Where a refresh can still help, the
    // error is changed in place to an expired token, and the user is not asked to sign in again.
    if (await awaitsRefresh(source)) failure.error = SERVER_BUILD_ERRORS.TOKEN_EXPIRED;
    else credentials.markSourceNeedsReauth(source, say('engine.source.signInExpired'));
  }
  timing.end();
  return built;
}

/**
 * An API without authentication has nothing to type in, and refreshable sources are served by the
 * token getter.
 */
const hasTypedCredential = (source: LoadedSource) =>
  source.config.type === 'api' && source.config.api?.authType !== 'none' && !isRefreshableSource(source);

async function awaitsRefresh(source: LoadedSource): Promise<boolean> {
  const credentials = getSourceCredentialManager();
  const stored = await credentials.load(source);
  // All three must hold: something is stored, it is due for a refresh, and there is a means to do
  // it, either a refresh token or an endpoint for renewal.
  return (
    stored !== null && credentials.needsRefresh(stored) && Boolean(stored.refreshToken || hasRenewEndpoint(source))
  );
}

/**
 * Refreshes only the sources that need it. Failures are returned by slug with their reason, beside
 * the count of those that succeeded.
 */
export async function refreshExpiredCredentials(sources: LoadedSource[], tokens: TokenRefreshManager) {
  const { refreshed, failed } = await tokens.refreshSources(await tokens.getSourcesNeedingRefresh(sources));
  return {
    refreshedCount: refreshed.length,
    failedSources: failed.map(({ source, reason }) => ({ slug: source.config.slug, reason })),
  };
}
