/*
 * Links a workspace to a WhatsApp account through a worker adapter and turns the worker's events
 * into status, settings and messages to the windows. Each start begins a new link and replaces the
 * adapter before it; work that belongs to an older link notices this after its awaits and
 * withdraws. A restore takes the same path, but only if link files are on disk. The account noted
 * when a link connects is what other workspaces are compared with, so that one account serves one
 * workspace.
 */
import { readdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { messageOf } from '@velto/shared/utils/message-of';
import { engineError, EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import type { LinkedDeviceAdapter } from '../adapters/contract.ts';
import type { WorkspaceMessagingState } from './workspace.ts';

const MIN_PHONE_DIGITS = 8;
const SHARED_ACCOUNT = say('engine.messaging.sharedAccount');

/**
 * The worker is given this folder, the restore looks into it and forgetting deletes it, so all
 * three must agree on the path.
 */
const authStateDir = ({ options, id }: WorkspaceMessagingState) => join(options.getMessagingDir(id), 'whatsapp-auth');

function hasAuthState(workspace: WorkspaceMessagingState): boolean {
  // Names with a leading dot, such as `.DS_Store`, do not count as a link. A missing or unreadable
  // folder gives false.
  return attempt(() => readdirSync(authStateDir(workspace)).some((name) => !name.startsWith('.')), false);
}

type Workspaces = ReadonlyMap<string, WorkspaceMessagingState>;

/** Starts a fresh worker. Settles when that runs; its events tell whether the account is linked. */
export async function startWhatsApp(workspace: WorkspaceMessagingState, workspaces: Workspaces): Promise<void> {
  const { gateway, options, config } = workspace;
  // Thrown before the link is begun, so the shown status does not change.
  if (!options.whatsapp) throw engineError('engine.messaging.noWhatsApp');
  const isCurrent = workspace.beginLink('whatsapp');
  try {
    // The old worker has to be gone first, because the new one is given the same folder.
    await gateway.unregisterAdapter('whatsapp');
    const { createAdapter } = await options.platforms.whatsapp();
    if (!isCurrent()) return;

    const adapter = createAdapter();
    // Listening starts before `initialize`, so events sent during the start are not missed. Events
    // of a replaced worker are dropped.
    adapter.onEvent((event) => {
      if (!isCurrent()) return;
      const isShared = event.type === 'connected' && isHeldElsewhere(workspace, workspaces, event.jid);
      if (isShared) {
        // What was written while nobody listened comes right behind.
        adapter.onMessage(async () => {});
        // Runs up to its first await right away: the link is revoked and 'disconnected' is set
        // before the error below is shown. The other way round, the error would be overwritten.
        // Later events of this worker then fail the `isCurrent` test.
        void workspace.takeDown('whatsapp');
      }
      // Windows get the error in place of 'connected', and the account is not noted here, so it
      // stays with the workspace that had it.
      onWhatsAppEvent(workspace, isShared ? { type: 'error', ...tell({ message: SHARED_ACCOUNT }) } : event);
    });
    // Registered before it runs, so that `submitWhatsAppPhone` can find it and a takedown can end
    // it during a slow start.
    gateway.registerAdapter(adapter);
    const selfChatMode = config.platform('whatsapp')?.selfChatMode ?? true;
    const logger = workspace.log.child({ component: 'whatsapp-adapter', platform: 'whatsapp' });
    const worker = { ...options.whatsapp, pairingMode: options.whatsapp.pairingMode ?? 'qr' };
    await adapter.initialize({ ...worker, authStateDir: authStateDir(workspace), selfChatMode, logger });
    // Replaced or taken down while starting. This ends exactly this adapter, not whichever is
    // registered for the platform by now, and leaves the settings alone.
    if (!isCurrent()) return await gateway.destroyAdapter(adapter);
    // When WhatsApp is already on, nothing is written, so a restore keeps the noted account. The
    // test needs messaging as a whole to be on too.
    if (!isSwitchedOn(workspace)) {
      config.patchPlatform('whatsapp', { enabled: true, selfChatMode, account: undefined }, true);
    }
    workspace.log.info('WhatsApp adapter started', { event: 'whatsapp_adapter_started' });
  } catch (error) {
    // A start that has been overtaken must not put its error over the newer link's status. The
    // caller gets the error either way.
    if (isCurrent()) workspace.setStatus('whatsapp', { state: 'error', lastError: reasonOf(error) });
    throw error;
  }
}

export async function restoreWhatsApp(workspace: WorkspaceMessagingState, workspaces: Workspaces): Promise<void> {
  if (!hasAuthState(workspace)) {
    return workspace.setStatus('whatsapp', {
      state: 'reconnect_required',
      lastError: say('engine.messaging.linkAgain'),
    });
  }
  // `initializeWorkspace` does not wait for this, so a rejection let through here would go
  // unhandled.
  await startWhatsApp(workspace, workspaces).catch((error: unknown) => {
    const fields = { event: 'whatsapp_restore_failed', error: messageOf(error) };
    workspace.log.error('background WhatsApp restore failed', fields);
  });
}

export async function submitWhatsAppPhone(workspace: WorkspaceMessagingState, phoneNumber: string): Promise<void> {
  const adapter = workspace.gateway.getAdapter('whatsapp') as LinkedDeviceAdapter | undefined;
  if (!adapter) throw new Error('WhatsApp not started — call startWhatsAppConnect first');
  // "+1 (555) 010-9999" becomes "15550109999", 11 digits, and passes; "+49 12 34" leaves 6 and is
  // refused.
  const digits = phoneNumber.replace(/\D/g, '');
  if (digits.length < MIN_PHONE_DIGITS) throw engineError('engine.messaging.shortNumber');
  await adapter.requestPairingCode(digits);
}

export async function forgetWhatsApp(workspace: WorkspaceMessagingState): Promise<void> {
  const authDir = authStateDir(workspace);
  // `force` makes a missing folder no error, so forgetting twice does no harm.
  await rm(authDir, { recursive: true, force: true });
  workspace.log.info('forgot WhatsApp auth state', { event: 'whatsapp_auth_forgotten', authDir });
}

/**
 * Goes by the settings and not by the live connection: a workspace whose WhatsApp is offline for a
 * while still holds its account.
 */
const isSwitchedOn = ({ config }: WorkspaceMessagingState) => config.get().enabled && config.isConfigured('whatsapp');

/**
 * Each device of an account hears all that its user writes: linked to two workspaces, one "1" would answer the questions
 * of two agents.
 */
const isHeldElsewhere = (own: WorkspaceMessagingState, workspaces: Workspaces, account?: string): boolean =>
  [...workspaces.values()]
    .filter((other) => other !== own && isSwitchedOn(other))
    .some(({ config }) => account !== undefined && config.platform('whatsapp')?.account === account);

/**
 * Called without an account, it clears the noted one. The comparison saves a write to the settings
 * when, for instance, one QR code follows another.
 */
function noteAccount({ config }: WorkspaceMessagingState, account?: string): void {
  if (config.platform('whatsapp')?.account !== account) config.patchPlatform('whatsapp', { account });
}

function onWhatsAppEvent(workspace: WorkspaceMessagingState, event: WhatsAppUiEvent): void {
  workspace.push(RPC_CHANNELS.messaging.WA_UI_EVENT, { workspaceId: workspace.id, event });
  switch (event.type) {
    case 'qr':
      workspace.setStatus('whatsapp', {
        state: 'reconnect_required',
        lastError: say('engine.messaging.scanCode'),
      });
      // A code to scan means that no account is linked, so the old one is released for other
      // workspaces.
      return noteAccount(workspace);
    case 'connected':
      workspace.setStatus('whatsapp', { state: 'connected', identity: event.name ?? event.jid });
      return noteAccount(workspace, event.jid);
    case 'disconnected': {
      // After a logout the device must be linked again and the account is released. After a mere
      // loss of connection the account stays noted, as the same link may come back.
      const state = event.loggedOut ? 'reconnect_required' : 'disconnected';
      workspace.setStatus('whatsapp', { state, identity: undefined, lastError: event.reason });
      return event.loggedOut ? noteAccount(workspace) : undefined;
    }
    case 'unavailable':
      return workspace.setStatus('whatsapp', {
        state: 'error',
        identity: undefined,
        lastError: new EngineText(event.message, event.said),
      });
    case 'error':
      // The adapter is asked, not the status: a worker that has died must not show as connected.
      if (workspace.gateway.hasConnectedAdapter('whatsapp')) return;
      return workspace.setStatus('whatsapp', { state: 'error', lastError: new EngineText(event.message, event.said) });
  }
}
