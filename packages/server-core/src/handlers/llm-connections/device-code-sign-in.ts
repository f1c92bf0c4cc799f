import { findPiOAuth } from '@velto/shared/auth/pi-oauth';
import { describeNetworkError } from '@velto/shared/auth/token-endpoint';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import type { ConnectionActionResult, DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { messageOf } from '@velto/shared/utils/message-of';
import { say, tellFailure } from '@velto/shared/i18n/say';
import type { Logger } from '../../platform/types.ts';
import { requestClientOpenExternal } from '../../transport/capabilities.ts';
import type { RpcServer } from '../../transport/types.ts';

interface DeviceCodeSignIn {
  providerId: string;
  connectionSlug: string;
  /** Who asked: the code is shown there and nowhere else. */
  clientId: string;
  /** The push channel that this sign-in's window listens on. */
  deviceCodeChannel: 'llmConnections:piOAuthDeviceCode' | 'llmConnections:copilotDeviceCode';
}

/** One at a time in the whole process: a new sign-in ends the one before. */
let running: { clientId: string; controller: AbortController } | undefined;

/** For a window that has left its sign-in or is gone. That of another window goes on. */
export function cancelDeviceCodeSignIn(clientId: string): void {
  if (running?.clientId === clientId) running.controller.abort();
}

export async function runPiDeviceCodeOAuth(
  server: Pick<RpcServer, 'push' | 'invokeClient'>,
  request: DeviceCodeSignIn,
  logger: Logger,
): Promise<ConnectionActionResult> {
  const { providerId, connectionSlug, clientId } = request;
  if (!providerId) return { success: false, error: 'No provider was supplied to the OAuth flow' };
  const oauth = findPiOAuth(providerId);
  if (!oauth) {
    return { success: false, error: `${providerId} OAuth sign-in is unavailable in the installed provider library` };
  }
  running?.controller.abort();
  const own = new AbortController();
  running = { clientId, controller: own };
  logger.info(`Starting ${providerId} OAuth device flow for connection: ${connectionSlug}`);

  const showCode = (notice: DeviceCodeNotice) => {
    // The code is worthless without the user's own sign-in on the provider's page.
    logger.info(`[${providerId} OAuth] Device code: ${notice.userCode}`);
    server.push(request.deviceCodeChannel, { to: 'client', clientId }, notice);
    void openPage(server, clientId, notice.verificationUri).then((error) => {
      if (error) logger.warn(`Failed to open browser for ${providerId} OAuth: ${error}`);
    });
  };
  try {
    const tokens = await oauth.login({
      signal: own.signal,
      // Only one question comes up, for a company's own server; no answer means the public one.
      prompt: async () => '',
      notify(event) {
        if (event.type === 'device_code') {
          showCode({ userCode: event.userCode, verificationUri: event.verificationUri });
        } else if (event.type === 'progress' || event.type === 'info') {
          logger.info(`[${providerId} OAuth] ${event.message}`);
        }
      },
    });
    own.signal.throwIfAborted();
    const { access, refresh, expires } = tokens;
    await getCredentialManager().setLlmOAuth(connectionSlug, {
      accessToken: access,
      refreshToken: refresh,
      expiresAt: expires,
    });
    logger.info(`${providerId} OAuth completed successfully`);
    return { success: true };
  } catch (error) {
    if (own.signal.aborted) return tellFailure(say('engine.signIn.cancelled'));
    logger.error(`${providerId} OAuth failed: ${error instanceof Error ? (error.stack ?? error.message) : error}`);
    const failure = messageOf(error, 'OAuth authentication failed');
    return { success: false, error: failure === 'fetch failed' ? describeNetworkError(error) : failure };
  } finally {
    if (running?.controller === own) running = undefined;
  }
}

async function openPage(
  server: Pick<RpcServer, 'invokeClient'>,
  clientId: string,
  url: string,
): Promise<string | undefined> {
  const result = await requestClientOpenExternal(server, clientId, url);
  return result.opened ? undefined : result.error;
}
