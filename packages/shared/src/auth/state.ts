/** What the user still has to set up before the application can work. */
import { getDefaultLlmConnection, getLlmConnection } from '../config/llm/llm-connection-store.ts';
import type { LlmAuthType, LlmConnection } from '../config/llm/llm-connections.ts';
import type { Workspace } from '../config/types.ts';
import { getActiveWorkspace } from '../config/workspaces.ts';
import { getCredentialManager, type CredentialManager } from '../credentials/manager.ts';
import type { BillingState, LegacyBillingType, SetupNeeds } from '../protocol/llm-connections.ts';

/**
 * The billing part describes the default LLM connection only, not the others that may be set up.
 */
export interface AuthState {
  billing: BillingState;
  workspace: { hasWorkspace: boolean; active: Workspace | null };
}

// Null would mean "nothing set up", and the wizard would return at every start.
const LEGACY_BILLING_TYPES: Readonly<Record<LlmAuthType, LegacyBillingType>> = {
  api_key: 'api_key',
  api_key_with_endpoint: 'api_key',
  bearer_token: 'bearer_token',
  oauth: 'oauth_token',
  iam_credentials: 'cloud',
  service_account_file: 'cloud',
  environment: 'cloud',
  none: 'none',
};

/**
 * The fallback covers a value outside the table, which stored settings can hold in spite of the
 * type. The result is never null, since null is kept for "no connection".
 */
export const toLegacyBillingType = (authType: LlmAuthType): LegacyBillingType =>
  LEGACY_BILLING_TYPES[authType] ?? 'api_key';

/**
 * A bearer token counts as a key here, and getBillingState reads it with the same getLlmApiKey
 * call.
 */
const takesApiKey = (authType: LlmAuthType) =>
  authType === 'api_key' || authType === 'api_key_with_endpoint' || authType === 'bearer_token';

/** Whether a connection can run; a custom endpoint may need no key, which only its server knows. */
export async function isConnectionAuthenticated(
  connection: LlmConnection,
  manager: CredentialManager = getCredentialManager(),
): Promise<boolean> {
  const { slug, authType, providerType, baseUrl } = connection;
  // Stored credentials settle it for any type. Without them a base URL helps only the key types,
  // so an OAuth connection with a base URL still counts as not signed in.
  if (await manager.hasLlmCredentials(slug, authType, providerType)) return true;
  return takesApiKey(authType) && Boolean(baseUrl);
}

/**
 * At most one of apiKey and claudeOAuthToken is set, depending on the auth type, and an empty
 * access token becomes null. With a custom endpoint hasCredentials can be true while both are
 * null.
 */
async function getBillingState(connection: LlmConnection | null): Promise<BillingState> {
  // The null type is what getSetupNeeds reads as billing that is not configured.
  if (!connection) return { type: null, hasCredentials: false, apiKey: null, claudeOAuthToken: null };
  const manager = getCredentialManager();
  const { slug, authType } = connection;
  return {
    type: toLegacyBillingType(authType),
    hasCredentials: await isConnectionAuthenticated(connection, manager),
    apiKey: takesApiKey(authType) ? await manager.getLlmApiKey(slug) : null,
    claudeOAuthToken: authType === 'oauth' ? (await manager.getLlmOAuth(slug))?.accessToken || null : null,
  };
}

export async function getAuthState(): Promise<AuthState> {
  const slug = getDefaultLlmConnection();
  const active = getActiveWorkspace();
  return {
    billing: await getBillingState(slug ? getLlmConnection(slug) : null),
    workspace: { hasWorkspace: active !== null, active },
  };
}

/**
 * Billing and credentials are never both reported as needed: a null type asks for billing, and a
 * known type without credentials asks for those.
 */
export function getSetupNeeds(state: Pick<AuthState, 'billing'>, setupDeferred = false): SetupNeeds {
  const { type, hasCredentials, migrationRequired } = state.billing;
  const needsBillingConfig = type === null;
  const needsCredentials = type !== null && !hasCredentials;
  // Deferring changes only isFullyConfigured. With type "api_key", no credentials and
  // setupDeferred true, needsCredentials stays true beside isFullyConfigured true. A pending
  // migration doesn't count against it, and needsMigration is left out when there is none.
  return {
    needsBillingConfig,
    needsCredentials,
    isFullyConfigured: (!needsBillingConfig && !needsCredentials) || setupDeferred,
    ...(migrationRequired && { needsMigration: migrationRequired }),
  };
}
