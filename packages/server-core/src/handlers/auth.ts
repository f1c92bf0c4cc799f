/*
 * Asks the user to confirm a logout or the deletion of a conversation, carries out the logout and
 * reports the health of the stored credentials. Asking and acting are separate requests: the
 * dialogs only return yes or no, and LOGOUT doesn't ask again, so a client has to ask first.
 */
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { loadDefaultLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { removeConfigFile } from '@velto/shared/config/storage';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { requestClientConfirmDialog } from '../transport/capabilities.ts';
import type { RequestContext, RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';

const { auth: AUTH, credentials: CREDENTIALS } = RPC_CHANNELS;

export const HANDLED_CHANNELS = [...channelsOf(AUTH), ...channelsOf(CREDENTIALS)];

export function registerAuthHandlers(server: RpcServer, { platform }: Pick<HandlerDeps, 'platform'>): void {
  /** Asks in the caller's window; closing the box counts as no. */
  const confirm = async (
    { clientId }: RequestContext,
    action: string,
    title: string,
    message: string,
    detail: string,
  ) => {
    // The response is an index into this list: Cancel is 0 and the action is 1. Default and cancel
    // both point at 0, so only pressing the action itself counts as yes.
    const buttons = ['Cancel', action];
    const spec = { type: 'warning', buttons, defaultId: 0, cancelId: 0, title, message, detail };
    return (await requestClientConfirmDialog(server, clientId, spec)).response === 1;
  };
  server.handle(AUTH.SHOW_LOGOUT_CONFIRMATION, (context) =>
    confirm(
      context,
      'Log Out',
      'Log Out',
      'Are you sure you want to log out?',
      'All conversations will be deleted. This action cannot be undone.',
    ),
  );
  server.handle(AUTH.SHOW_DELETE_SESSION_CONFIRMATION, (context, name) =>
    confirm(
      context,
      'Delete',
      'Delete Conversation',
      `Are you sure you want to delete: "${name}"?`,
      'This action cannot be undone.',
    ),
  );

  // A failure is logged and thrown on, so the client learns of it. Secrets deleted up to then stay
  // deleted.
  server.handle(AUTH.LOGOUT, async () => {
    try {
      await forgetEverything();
      platform.logger.info('Logout complete - cleared all credentials and config');
    } catch (error) {
      platform.logger.error('Logout error:', error);
      throw error;
    }
  });
  server.handle(CREDENTIALS.HEALTH_CHECK, () => getCredentialManager().checkHealth(loadDefaultLlmConnection));
}

/** Every secret and setting. The folders of the workspaces stay as they are. */
async function forgetEverything(): Promise<void> {
  const manager = getCredentialManager();
  // The secrets go before the configuration, so if a deletion fails, the configuration file is
  // still there and the logout can be repeated.
  for (const id of await manager.list({})) await manager.delete(id);
  await removeConfigFile();
  // The application runs on, and saves nothing while there is no configuration.
  ensureStoredConfig();
}
