/*
 * Routes messaging calls to the state kept for each workspace and leaves the details to the bot,
 * owner, supergroup and WhatsApp modules. The states sit in one map and are made by the first call
 * that needs one; calls that only pass on events or stop things look them up without making them.
 * One pairing code manager serves all workspaces: a code issued here comes back through the
 * consumer that the workspace's gateway was given, and decides what is paired. Initialization
 * starts connections without waiting, while disconnecting and removal wait until the connections
 * are down.
 */
import {
  isKnownPlatform,
  PLATFORM_IDS,
  type BindingAccess,
  type IMessagingGatewayRegistry,
  type LarkCredentials,
  type MessagingBinding,
  type MessagingConfig,
  type MessagingConfigInfo,
  type MessagingPlatformAccessMode,
  type MessagingPlatformConfig,
  type MessagingPlatformOwnerInfo as Owner,
  type PairingCodeResult,
  type PendingEntryKey,
  type PlatformId,
  type SlackCredentials,
} from '@velto/shared/protocol/messaging';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { engineError } from '@velto/shared/i18n/say';
import type { PairingConsumer, PairingTarget } from '../inbound/pair-command.ts';
import type { AutomationBindInput } from '../sessions.ts';
import { explainUnsaved } from '../stores/unsaved-change.ts';
import { BotAccounts } from './bot-accounts.ts';
import { connectBot } from './bot-connection.ts';
import { BOT_PLATFORMS } from './bot-credentials.ts';
import type { MessagingRegistryOptions } from './options.ts';
import * as access from './owners.ts';
import { PairingCodeManager } from './pairing-codes.ts';
import * as forum from './supergroup.ts';
import * as whatsApp from './whatsapp-link.ts';
import { WorkspaceMessagingState } from './workspace.ts';

/** The door to the messaging of every workspace. A workspace's files are read when it is first asked for. */
export class MessagingGatewayRegistry implements IMessagingGatewayRegistry {
  readonly #options: MessagingRegistryOptions;
  /**
   * Handed on as the same object to `BotAccounts` and the WhatsApp functions, so they see
   * workspaces that are added or removed later. It holds only workspaces opened so far, and a
   * comparison across workspaces covers just those.
   */
  readonly #workspaces = new Map<string, WorkspaceMessagingState>();
  readonly #pairing = new PairingCodeManager();
  readonly #bots: BotAccounts;

  constructor(options: MessagingRegistryOptions) {
    this.#options = options;
    this.#bots = new BotAccounts(options, this.#workspaces);
    // The session engine may lack this hook, hence the `?.`. The binder resolves to nothing, so
    // the engine does not learn of a refused bind; the log entry is the trace it leaves.
    options.sessionManager.setAutomationBinder?.(async (input) => {
      const result = await this.bindAutomationSession(input);
      // With no group paired, for example, the entry holds the three input fields plus `ok: false`
      // and `reason: 'no-supergroup'`.
      const fields = { event: 'automation_topic_bind_skipped', ...input, ...result };
      if (!result.ok) options.logger.info('automation topic bind skipped', fields);
    });
  }

  /**
   * Nothing is awaited between the lookup and the `set`, so two calls in quick succession share
   * one state. An id that was removed before gets a new state, read from its files again.
   */
  #workspace(workspaceId: string): WorkspaceMessagingState {
    let workspace = this.#workspaces.get(workspaceId);
    if (!workspace) {
      // The consumer holds the id and not the state, which does not exist yet at this point. It
      // looks the state up when a code is redeemed, and by then the map has it.
      workspace = new WorkspaceMessagingState(workspaceId, this.#options, this.#pairingConsumer(workspaceId));
      this.#workspaces.set(workspaceId, workspace);
    }
    return workspace;
  }

  // Start and end.

  /** Starts the connections and waits for none of them. */
  initializeWorkspace(workspaceId: string): void {
    const workspace = this.#workspace(workspaceId);
    if (workspace.isInitialized) return;
    // Set before the check of `enabled`, so a second call does nothing even when messaging was off
    // the first time.
    workspace.isInitialized = true;
    const { config, runtime, log } = workspace;
    if (!config.get().enabled) return;
    workspace.gateway.tellOfLastEnd();
    log.info('gateway started for workspace', { event: 'gateway_started' });
    // `runtime` is a copy taken above. A platform whose link was already begun, say from a
    // settings window, is no longer 'disconnected' and is not started a second time.
    const isDue = (platform: PlatformId) => config.isConfigured(platform) && runtime[platform].state === 'disconnected';
    for (const platform of BOT_PLATFORMS.filter(isDue)) void connectBot(workspace, platform);
    if (isDue('whatsapp')) void whatsApp.restoreWhatsApp(workspace, this.#workspaces);
  }

  /**
   * The state leaves the map before it is stopped, so session events that arrive meanwhile no
   * longer find it. Its codes are dropped in the same step and cannot be redeemed afterwards. For
   * an id that was never opened, only the codes are cleared.
   */
  async removeWorkspace(workspaceId: string): Promise<void> {
    const workspace = this.#workspaces.get(workspaceId);
    this.#workspaces.delete(workspaceId);
    this.#pairing.clearWorkspace(workspaceId);
    await workspace?.stop();
  }

  async stopAll(): Promise<void> {
    // The ids are copied first because each removal deletes from the map. Removals run side by
    // side: when one rejects, so does this promise, while the others still run on.
    await Promise.all([...this.#workspaces.keys()].map((id) => this.removeWorkspace(id)));
  }

  /**
   * Uses a plain lookup on purpose: an event for a workspace that messaging has not opened is
   * dropped, instead of reading its files and building a gateway.
   */
  onSessionEvent(workspaceId: string, event: SessionEvent): void {
    this.#workspaces.get(workspaceId)?.gateway.onSessionEvent(event);
  }

  /**
   * Gives undefined for a workspace that has not been opened.
   */
  runsOf = (workspaceId: string) => this.#workspaces.get(workspaceId)?.gateway.runs;

  // Settings and connections.

  getConfig(workspaceId: string): MessagingConfigInfo {
    const { config, runtime } = this.#workspace(workspaceId);
    return { ...config.get(), runtime };
  }

  /** Takes down what is switched off, and connects nothing. */
  async updateConfig(workspaceId: string, change: Partial<MessagingConfig>): Promise<void> {
    const workspace = this.#workspace(workspaceId);
    const { config } = workspace;
    try {
      config.update(change);
    } finally {
      // Runs even if the update throws, and goes by what the store holds at that moment. With
      // messaging switched off, every known platform is taken down; with it on and only Telegram
      // configured, all but Telegram are. The error of the update still reaches the caller, unless
      // a takedown fails as well and replaces it.
      const off = PLATFORM_IDS.filter((platform) => !config.get().enabled || !config.isConfigured(platform));
      await Promise.all(off.map((platform) => workspace.takeDown(platform)));
    }
  }

  testTelegramToken = (token: string) => this.#bots.test('telegram', token);
  testDiscordToken = (token: string) => this.#bots.test('discord', token);
  testSlackCredentials = (credentials: SlackCredentials) => this.#bots.test('slack', credentials);
  testLarkCredentials = (credentials: LarkCredentials) => this.#bots.test('lark', credentials);

  saveTelegramToken = (workspaceId: string, token: string) =>
    this.#bots.save(this.#workspace(workspaceId), 'telegram', token);
  saveDiscordToken = (workspaceId: string, token: string) =>
    this.#bots.save(this.#workspace(workspaceId), 'discord', token);
  saveSlackCredentials = (workspaceId: string, credentials: SlackCredentials) =>
    this.#bots.save(this.#workspace(workspaceId), 'slack', credentials);
  async saveLarkCredentials(workspaceId: string, credentials: LarkCredentials): Promise<void> {
    // Checked at run time, before the credentials are handed on. As the method is async, the
    // caller gets a rejected promise and not a direct throw.
    if (!['lark', 'feishu'].includes(credentials.domain)) throw new Error('Domain must be "lark" or "feishu"');
    await this.#bots.save(this.#workspace(workspaceId), 'lark', credentials);
  }

  startWhatsAppConnect = (workspaceId: string) =>
    whatsApp.startWhatsApp(this.#workspace(workspaceId), this.#workspaces);
  submitWhatsAppPhone = (workspaceId: string, phoneNumber: string) =>
    whatsApp.submitWhatsAppPhone(this.#workspace(workspaceId), phoneNumber);

  /** Bindings, owners and WhatsApp's link stay, for the next connect. */
  async disconnectPlatform(workspaceId: string, platform: PlatformId): Promise<void> {
    // An unknown platform is ignored here, whereas asking for a pairing code for one throws. No
    // patch is passed, so the paired senders are kept.
    if (isKnownPlatform(platform)) await this.#disconnect(this.#workspace(workspaceId), platform);
  }

  /** Also forgets who paired: nothing else takes that trust back. */
  async forgetPlatform(workspaceId: string, platform: PlatformId): Promise<void> {
    if (!isKnownPlatform(platform)) return;
    const workspace = this.#workspace(workspaceId);
    try {
      // The key is named with the value undefined in order to clear the stored list; leaving it
      // out, as `disconnectPlatform` does, keeps it.
      await this.#disconnect(workspace, platform, { pairedSenderIds: undefined });
    } finally {
      // Comes after the disconnect, so that the adapter is down before its folder is deleted. In
      // `finally`, it happens even when the disconnect failed.
      if (platform === 'whatsapp') await whatsApp.forgetWhatsApp(workspace);
    }
  }

  async #disconnect(
    workspace: WorkspaceMessagingState,
    platform: PlatformId,
    patch?: Partial<MessagingPlatformConfig>,
  ): Promise<void> {
    const { config } = workspace;
    // With Telegram being disconnected, a configured Slack makes this true. If Slack is not
    // configured either, nor any other platform, it is false, and so is the third argument of
    // `patchPlatform` below.
    const isAnotherLeft = PLATFORM_IDS.some((other) => other !== platform && config.isConfigured(other));
    // Only the workspace id is passed, so this is not limited to the platform being disconnected:
    // codes still open for its other platforms have to be issued again.
    this.#pairing.clearWorkspace(workspace.id);
    try {
      config.patchPlatform(platform, { ...patch, enabled: false }, isAnotherLeft && config.get().enabled);
    } finally {
      // Even if the settings cannot be written, the connection ends and the bot's credentials are
      // deleted. For WhatsApp the second entry is just `false`, which `Promise.all` lets through;
      // its link files are the business of `forgetPlatform`.
      await Promise.all([
        workspace.takeDown(platform),
        platform !== 'whatsapp' && this.#bots.delete(workspace, platform),
      ]);
    }
  }

  // Pairing.

  generatePairingCode = (workspaceId: string, sessionId: string, platform: PlatformId) =>
    this.#issueCode(workspaceId, platform, { kind: 'session', sessionId });
  generateSupergroupPairingCode = (workspaceId: string, platform: PlatformId) =>
    this.#issueCode(workspaceId, platform, { kind: 'workspace-supergroup' });

  /**
   * All refusals come before a code is generated: unknown platform, a supergroup target outside
   * Telegram, or no connected adapter that could receive the code. What is issued is tied to one
   * workspace, one platform and one target.
   */
  #issueCode(workspaceId: string, platform: PlatformId, target: PairingTarget): PairingCodeResult {
    if (!isKnownPlatform(platform)) throw new Error(`Unknown messaging platform: ${platform}`);
    if (target.kind === 'workspace-supergroup' && platform !== 'telegram') {
      throw new Error('Workspace-supergroup pairing is only supported on Telegram.');
    }
    const { gateway, botUsernames, log } = this.#workspace(workspaceId);
    if (!gateway.hasConnectedAdapter(platform)) {
      const name = platform.charAt(0).toUpperCase() + platform.slice(1);
      throw engineError('engine.messaging.notConnected', { platform: name });
    }
    const { code, expiresAt } = this.#pairing.generate(workspaceId, platform, target);
    // The target and the expiry are logged but not the code, because whoever sends it in a chat
    // becomes a paired sender.
    log.info('pairing code generated', { event: 'pairing_generated', ...target, platform, expiresAt });
    // The username is undefined when none is noted for the platform; `takeDown` removes it.
    return { code, expiresAt, botUsername: botUsernames.get(platform) };
  }

  /**
   * Narrows the shared code manager to one workspace. The id is fixed here, so a gateway asks only
   * about codes of its own workspace.
   */
  #pairingConsumer(workspaceId: string): PairingConsumer {
    return {
      canConsume: ({ platform, senderId }) => this.#pairing.canConsume(workspaceId, platform, senderId),
      consume: (message, code) => {
        const target = this.#pairing.consume(workspaceId, message.platform, code);
        try {
          // Trust depends on a matching code. Without a target the sender's standing is left
          // alone, and the empty result goes back to the gateway.
          if (target) access.trustPairedSender(this.#workspace(workspaceId), message);
        } catch (failure) {
          // The code is spent, so the pairing goes on. What it stores is refused too, and then the sender is told.
          explainUnsaved(failure);
        }
        return target;
      },
      // A refused group arrives as a rejection with a readable reason, which the caller has to
      // handle. The sender's name serves as title if the chat has none.
      bindWorkspaceSupergroup: ({ channelId, senderName }) =>
        forum.bindSupergroup(this.#workspace(workspaceId), channelId, senderName),
    };
  }

  // Bindings and topics.

  getBindings(workspaceId: string): MessagingBinding[] {
    // Lifts the two access fields out of the nested `config` and leaves the rest of it behind. The
    // sender list is copied, so a caller cannot alter the stored one by changing the result.
    return this.#workspace(workspaceId)
      .bindings.getAll()
      .map(({ config: { accessMode, allowedSenderIds }, ...binding }) => ({
        ...binding,
        accessMode,
        allowedSenderIds: [...allowedSenderIds],
      }));
  }

  unbindSession = (workspaceId: string, sessionId: string, platform?: PlatformId) =>
    this.#workspace(workspaceId).bindings.unbindSession(sessionId, platform);
  unbindBinding = (workspaceId: string, bindingId: string) =>
    access.removeBinding(this.#workspace(workspaceId), bindingId);

  /**
   * Answers null, not undefined, when no group is paired.
   */
  getWorkspaceSupergroup = (workspaceId: string) =>
    this.#workspace(workspaceId).config.platform('telegram')?.supergroup ?? null;
  unbindWorkspaceSupergroup = (workspaceId: string) => forum.unbindSupergroup(this.#workspace(workspaceId));
  bindAutomationSession = (input: AutomationBindInput) =>
    forum.bindAutomationSession(this.#workspace(input.workspaceId), input);
  /**
   * Trimmed as in `bindAutomationSession`, where topics are filed under the trimmed name: " Daily
   * " and "Daily" mean the same topic.
   */
  removeAutomationTopic = (workspaceId: string, topicName: string) =>
    this.#workspace(workspaceId).topics.remove(topicName.trim());

  // Who may write.

  getPlatformOwners = (workspaceId: string, platform: PlatformId) =>
    access.getOwners(this.#workspace(workspaceId), platform);
  setPlatformOwners = (workspaceId: string, platform: PlatformId, owners: Owner[], basedOn?: Owner[]) =>
    access.setOwners(this.#workspace(workspaceId), platform, owners, basedOn);
  /**
   * A platform with no stored mode counts as 'open'.
   */
  getPlatformAccessMode = (workspaceId: string, platform: PlatformId) =>
    this.#workspace(workspaceId).config.platform(platform)?.accessMode ?? 'open';
  setPlatformAccessMode = (workspaceId: string, platform: PlatformId, mode: MessagingPlatformAccessMode) =>
    access.setAccessMode(this.#workspace(workspaceId), platform, mode);
  setBindingAccess = (workspaceId: string, bindingId: string, bindingAccess: BindingAccess) =>
    access.setBindingAccess(this.#workspace(workspaceId), bindingId, bindingAccess);

  getPendingSenders = (workspaceId: string, platform?: PlatformId) =>
    this.#workspace(workspaceId).pending.list(platform);
  dismissPendingSender = (workspaceId: string, platform: PlatformId, userId: string, entry?: PendingEntryKey) =>
    this.#workspace(workspaceId).pending.dismiss(platform, userId, entry);
  allowPendingSender = (workspaceId: string, platform: PlatformId, userId: string, entry?: PendingEntryKey) =>
    access.allowPendingSender(this.#workspace(workspaceId), platform, userId, entry);
}
