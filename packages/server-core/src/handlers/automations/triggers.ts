/*
 * Registers the RPC handlers for a workspace's triggers, whose configuration lies in a file and
 * whose secrets are kept separately. Listing joins each trigger with its live subscription status.
 * Saving and deleting change the stored data first and then have the session manager reload the
 * subscriptions, which would otherwise go on with the old ones.
 */
import { TRIGGER_ID_PATTERN, type TriggerConfig, type TriggerInput } from '@velto/shared/protocol/automations';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { RpcServer } from '../../transport/types.ts';
import { deleteTriggerSecret, readTriggerSecret, rotateTriggerSecret } from '../../triggers/secrets.ts';
import { deleteTrigger, parseTrigger, readTriggers, saveTrigger } from '../../triggers/triggers-file.ts';
import type { HandlerDeps } from '../deps.ts';
import { requireWorkspace } from '../../domain/workspaces.ts';

const C = RPC_CHANNELS.triggers;

export const HANDLED_CHANNELS = Object.values(C);

export function registerTriggersHandlers(server: RpcServer, { sessionManager }: HandlerDeps): void {
  server.handle(C.GET, (_context, workspaceId) => {
    const workspace = requireWorkspace(workspaceId);
    const statuses = sessionManager.getExternalSubscriptionStatuses(workspace.id);
    const toView = async (trigger: TriggerConfig) => {
      // A trigger without a subscription has no status; the empty object then leaves these four
      // fields undefined.
      const { state, attempt, lastError, said } = statuses.find(({ triggerId }) => triggerId === trigger.id) ?? {};
      // The view says only whether a secret exists, not what it is.
      const hasSecret = (await readTriggerSecret(workspace.id, trigger.id)) !== undefined;
      return { ...trigger, hasSecret, state, attempt, lastError, said };
    };
    return Promise.all(readTriggers(workspace).map(toView));
  });

  server.handle(C.SAVE, async (_context, workspaceId, input) => {
    const workspace = requireWorkspace(workspaceId);
    // The check throws before anything is written, so a refused trigger leaves the file and the
    // subscriptions as they were.
    saveTrigger(workspace, checkTrigger(input));
    await sessionManager.reloadExternalSubscriptions(workspace.id);
  });

  server.handle(C.DELETE, async (_context, workspaceId, triggerId) => {
    const workspace = requireWorkspace(workspaceId);
    deleteTrigger(workspace, triggerId);
    await deleteTriggerSecret(workspace.id, triggerId);
    // Comes last, so that the reload no longer finds the trigger or its secret.
    await sessionManager.reloadExternalSubscriptions(workspace.id);
  });

  server.handle(C.RELOAD, (_context, workspaceId) =>
    sessionManager.reloadExternalSubscriptions(requireWorkspace(workspaceId).id),
  );

  server.handle(C.ROTATE_SECRET, (_context, workspaceId, triggerId) => {
    const workspace = requireWorkspace(workspaceId);
    const trigger = readTriggers(workspace).find(({ id }) => id === triggerId);
    return rotateTriggerSecret(workspace.id, triggerId, trigger);
  });
}

/** Windows send back the whole view, with its state; only the trigger is kept. */
function checkTrigger(input: TriggerInput): TriggerConfig {
  if (!TRIGGER_ID_PATTERN.test(input.id)) {
    throw new Error('A trigger id may contain letters, digits, dashes and underscores');
  }
  // A webhook is called from outside and needs no url; for other transports one of blanks alone
  // counts as missing.
  if (input.transport !== 'webhook' && !input.url?.trim()) throw new Error('This transport needs a url to connect to');
  const trigger = parseTrigger({ ...input });
  // parseTrigger reports a problem as a string, which completes this message, and otherwise
  // returns the trigger.
  if (typeof trigger === 'string') throw new Error(`Cannot save a trigger with ${trigger}`);
  return trigger;
}
