/** Subscription sign-ins that the coding agent's provider library brings along. Main process only. */
import { registerLazyOAuthFlows } from '@earendil-works/pi-ai/lazy-oauth';
import { builtinProviders } from '@earendil-works/pi-ai/providers/all';

type Provider = ReturnType<typeof builtinProviders>[number];
export type PiOAuth = NonNullable<Provider['auth']['oauth']>;

let registered = false;

/** Without this, a bundled application would look for the sign-ins in files that it does not have. */
export function ensurePiOAuthFlowsRegistered(): void {
  if (registered) return;
  registerLazyOAuthFlows();
  registered = true;
}

/** The sign-in of a provider with its refresh, or nothing when the installed library has none. */
export function findPiOAuth(providerId: string): PiOAuth | undefined {
  ensurePiOAuthFlowsRegistered();
  return builtinProviders().find((provider) => provider.id === providerId)?.auth.oauth;
}
