/** Subscription sign-ins that the coding agent's provider library brings along. Main process only. */
import { providerLibrary } from '../config/models/provider-library.ts';
import { lazyModule } from '../utils/lazy-module.ts';

type Provider = ReturnType<ReturnType<typeof providerLibrary>['builtinProviders']>[number];
type PiOAuth = NonNullable<Provider['auth']['oauth']>;

const oauthFlows = lazyModule<typeof import('@earendil-works/pi-ai/lazy-oauth')>('@earendil-works/pi-ai/lazy-oauth');
let registered = false;

/** Without this, a bundled application would look for the sign-ins in files that it does not have. */
export function ensurePiOAuthFlowsRegistered(): void {
  if (registered) return;
  oauthFlows().registerLazyOAuthFlows();
  registered = true;
}

/** The sign-in of a provider with its refresh, or nothing when the installed library has none. */
export function findPiOAuth(providerId: string): PiOAuth | undefined {
  ensurePiOAuthFlowsRegistered();
  return providerLibrary()
    .builtinProviders()
    .find((provider) => provider.id === providerId)?.auth.oauth;
}

interface PiOAuthTokens {
  access: string;
  refresh: string;
  /** Milliseconds since the epoch. */
  expires: number;
}

/** New tokens from the provider that issued the old ones. */
export async function refreshPiOAuth(
  providerId: string,
  refreshToken: string,
  signal: AbortSignal = new AbortController().signal,
): Promise<PiOAuthTokens> {
  const oauth = findPiOAuth(providerId);
  if (!oauth) throw new Error(`${providerId} OAuth is unavailable in the installed provider library`);
  return oauth.refresh({ type: 'oauth', refresh: refreshToken, access: '', expires: 0 }, signal);
}

/** Copilot's stored refresh token is the GitHub token of the sign-in; its access token lives half an hour. */
export const refreshCopilotCredentials = (githubToken: string, signal?: AbortSignal): Promise<PiOAuthTokens> =>
  refreshPiOAuth('github-copilot', githubToken, signal);
