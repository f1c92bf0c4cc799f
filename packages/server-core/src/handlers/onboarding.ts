/*
 * Answers the requests a client makes while it sets itself up: what is already configured, whether
 * an MCP server can be reached, and the sign-ins. Claude sign-in takes two requests, since the
 * start prepares a pending state and the later exchange is turned away unless that state is still
 * valid. MCP sign-in is only prepared here, and the client receives the values it needs to go on.
 * The steps that may fail run inside orFailure or end in tellFailure.
 */
import {
  clearOAuthState,
  exchangeClaudeCode,
  hasValidOAuthState,
  prepareClaudeOAuth,
} from '@velto/shared/auth/claude-oauth';
import { prepareMcpOAuth } from '@velto/shared/auth/source-oauth/mcp';
import { getAuthState, getSetupNeeds } from '@velto/shared/auth/state';
import { isSetupDeferred, setSetupDeferred } from '@velto/shared/config/settings';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { OnboardingState } from '@velto/shared/protocol/host';
import {
  MASKED_CREDENTIAL,
  type ClaudeCodeExchangeResult,
  type ClaudeOAuthStartResult,
} from '@velto/shared/protocol/llm-connections';
import { say, tellFailure } from '@velto/shared/i18n/say';
import { orFailure } from '../domain/index.ts';
import type { Logger, PlatformServices } from '../platform/types.ts';
import type { RpcServer } from '../transport/types.ts';

interface OnboardingDeps {
  platform: PlatformServices;
}

const { onboarding: ONBOARDING } = RPC_CHANNELS;

/**
 * Taken from the channel group and not from the handle calls below, so a channel added to the
 * group still needs its own handler here.
 */
export const HANDLED_CHANNELS = channelsOf(ONBOARDING);

export function registerOnboardingHandlers(server: RpcServer, { platform }: OnboardingDeps): void {
  const { logger } = platform;
  server.handle(ONBOARDING.GET_AUTH_STATE, readOnboardingState);
  // A null token becomes undefined, because checkMcp knows only a string or no token at all.
  server.handle(ONBOARDING.VALIDATE_MCP, (_context, mcpUrl, mcpAccessToken) =>
    checkMcp(mcpUrl, mcpAccessToken ?? undefined),
  );
  server.handle(ONBOARDING.START_MCP_OAUTH, (_context, mcpUrl, callbackPort) =>
    startMcpSignIn(mcpUrl, callbackPort ?? undefined, logger),
  );
  server.handle(ONBOARDING.START_CLAUDE_OAUTH, () => startClaudeSignIn(logger));
  server.handle(ONBOARDING.EXCHANGE_CLAUDE_CODE, (_context, code, connectionSlug) =>
    finishClaudeSignIn(code, connectionSlug, logger),
  );
  server.handle(ONBOARDING.HAS_CLAUDE_OAUTH_STATE, () => hasValidOAuthState());
  server.handle(ONBOARDING.CLEAR_CLAUDE_OAUTH_STATE, () => {
    clearOAuthState();
    return { success: true };
  });
  // The flag is read again by readOnboardingState, so the next answer about setup needs takes it
  // into account.
  server.handle(ONBOARDING.DEFER_SETUP, () => {
    setSetupDeferred(true);
    logger.info('[Onboarding] User deferred setup');
    return { success: true };
  });
}

/**
 * An empty secret counts as none and gives null, so the window can tell a stored credential from a
 * missing one without seeing it.
 */
const mask = (secret: string | null) => (secret ? MASKED_CREDENTIAL : null);

/** The window is told what there is, never a secret itself. */
async function readOnboardingState(): Promise<OnboardingState> {
  const state = await getAuthState();
  const { apiKey, claudeOAuthToken } = state.billing;
  const { active, hasWorkspace } = state.workspace;
  // Without an active workspace or a remote server this is not an object, and the conditional
  // spread below then adds no remoteServer key. The copy leaves the loaded state untouched, which
  // getSetupNeeds still reads with its real values.
  const remoteServer = active?.remoteServer && { ...active.remoteServer, token: MASKED_CREDENTIAL };
  return {
    authState: {
      billing: { ...state.billing, apiKey: mask(apiKey), claudeOAuthToken: mask(claudeOAuthToken) },
      workspace: { hasWorkspace, active: active && { ...active, ...(remoteServer && { remoteServer }) } },
    },
    setupNeeds: getSetupNeeds(state, isSetupDeferred()),
  };
}

/**
 * The validation module is loaded when a check is asked for, not when the server starts. A check
 * that rejects is turned into an answer by tellFailure.
 */
async function checkMcp(mcpUrl: string, mcpAccessToken?: string) {
  const { validateMcpConnection } = await import('@velto/shared/mcp/validation');
  return validateMcpConnection({ mcpUrl, mcpAccessToken }).catch(tellFailure);
}

async function startMcpSignIn(mcpUrl: string, callbackPort: number | undefined, logger: Logger) {
  logger.info('[Onboarding:Main] ONBOARDING_START_MCP_OAUTH received');
  // A port of 0 is refused like a missing one, before anything is prepared.
  if (!callbackPort) return tellFailure('callbackPort is required — client must run a local callback server');
  return orFailure(logger, '[Onboarding:Main] MCP OAuth prepare failed', async () => {
    const prepared = await prepareMcpOAuth(mcpUrl, { callbackPort });
    // Named one by one: a registered client's secret stays here.
    const { authUrl, state, codeVerifier, tokenEndpoint, clientId, redirectUri, resource } = prepared;
    logger.info('[Onboarding:Main] MCP OAuth prepared, returning authUrl to client');
    // PKCE wants the codeVerifier again when the code is swapped for a token. It has to travel
    // with the answer, since this function keeps none of these values.
    return { success: true, authUrl, state, codeVerifier, tokenEndpoint, clientId, redirectUri, resource };
  });
}

function startClaudeSignIn(logger: Logger): Promise<ClaudeOAuthStartResult> {
  return orFailure(logger, '[Onboarding] Prepare Claude OAuth error', () => {
    logger.info('[Onboarding] Preparing Claude OAuth flow...');
    const authUrl = prepareClaudeOAuth();
    logger.info('[Onboarding] Claude OAuth URL generated (client will open browser)');
    return { success: true, authUrl };
  });
}

async function finishClaudeSignIn(
  code: string,
  connectionSlug: string,
  logger: Logger,
): Promise<ClaudeCodeExchangeResult> {
  logger.info(`[Onboarding] Exchanging Claude authorization code for connection: ${connectionSlug}`);
  // Looked at before the exchange, so that an outdated sign-in gets the message about expiry and
  // the code is not sent at all.
  if (!hasValidOAuthState()) {
    logger.error('[Onboarding] No valid OAuth state found');
    return tellFailure(say('engine.signIn.expired'));
  }
  return orFailure(logger, '[Onboarding] Exchange Claude code error', async () => {
    const { accessToken, refreshToken, expiresAt, account, organization } = await exchangeClaudeCode(code, (status) =>
      logger.info('[Onboarding] Claude code exchange status:', status),
    );
    const manager = getCredentialManager();
    // The tokens are stored twice, first under the connection and then as the general Claude
    // credentials. The second write waits for the first, so a failure there skips it, and success
    // is reported only after both.
    await manager.setLlmOAuth(connectionSlug, { accessToken, refreshToken, expiresAt });
    await manager.setClaudeOAuthCredentials({ accessToken, refreshToken, expiresAt, source: 'native', connectionSlug });
    const expires = expiresAt ? new Date(expiresAt).toISOString() : 'never';
    logger.info(`[Onboarding] Claude OAuth saved to LLM connection (expires: ${expires})`);
    // Only the parts that came back are set: with an account and no organization, identity is {
    // account }. With neither, the answer has no identity key.
    const identity = { ...(account && { account }), ...(organization && { organization }) };
    return { success: true, token: accessToken, ...((account || organization) && { identity }) };
  });
}
