/*
 * Keeps the messaging state in one object and registers answers that read and change it. Changes
 * made by the answers go through set, which replaces the state and then pushes events, so that a
 * listener that asks again gets the new values. Tests and previews use the same path through set,
 * setConnected and reset. Only fireWAEvent sends an event without touching the state.
 */
import {
  PLATFORM_IDS,
  type BindingAccess,
  type MessagingBinding,
  type MessagingConfigInfo,
  type MessagingPendingSenderInfo as PendingSender,
  type MessagingPlatformAccessMode,
  type MessagingPlatformOwnerInfo,
  type PendingEntryKey,
  type PlatformId,
  type WhatsAppUiEvent,
  type WorkspaceSupergroup,
} from '@velto/shared/protocol/messaging';
import { PLAYGROUND_WORKSPACE } from '../samples/workspace.ts';
import type { Answers, MockClient } from './mock-client.ts';

export interface MessagingMockState {
  /** The identity of each platform that is connected. */
  connected: Partial<Record<PlatformId, string>>;
  bindings: MessagingBinding[];
  accessMode: MessagingPlatformAccessMode;
  owners: MessagingPlatformOwnerInfo[];
  pending: PendingSender[];
  supergroup: WorkspaceSupergroup | null;
}

/**
 * Both the initial state and what reset returns to. It must never be mutated, as every gateway
 * starts out with this very object; set builds a new one instead.
 */
const DEFAULTS: MessagingMockState = {
  connected: {},
  bindings: [],
  accessMode: 'open',
  owners: [],
  pending: [],
  supergroup: null,
};

const BOT = { botName: 'Playground Bot', botUsername: 'playground_bot' };
/**
 * The code is the same each time and expires five minutes (300,000 ms) after it was asked for.
 */
const issueCode = async () => ({ code: '482913', expiresAt: Date.now() + 300_000, botUsername: BOT.botUsername });

/**
 * Parts left out of the key match anything, so a bare user id matches all rows of that user. A row
 * without a reason counts as 'not-owner': the key { reason: 'not-owner' } finds it, { reason:
 * 'not-on-binding-allowlist' } does not.
 */
const matches =
  (userId: string, { reason, bindingId }: PendingEntryKey = {}) =>
  (row: PendingSender) =>
    row.userId === userId &&
    (!reason || reason === (row.reason ?? 'not-owner')) &&
    (!bindingId || bindingId === row.bindingId);

/** A gateway in memory. Previews steer it, and so can a developer, as `__playgroundMessaging` in the console. */
export class MockMessaging {
  state = DEFAULTS;
  readonly #mock: MockClient;

  constructor(mock: MockClient) {
    this.#mock = mock;
    mock.answer({ ...this.#platformAnswers(), ...this.#bindingAnswers(), ...this.#accessAnswers() });
  }

  /**
   * Merges one level deep: a list in the change replaces the old list whole, so callers pass the
   * full new one.
   */
  set(change: Partial<MessagingMockState>): { success: true } {
    this.state = { ...this.state, ...change };
    // A change of connected reports every platform, not just the one that differs; other changes
    // report none.
    for (const status of change.connected ? Object.values(this.#runtime()) : []) {
      this.#mock.push('onMessagingPlatformStatus', PLAYGROUND_WORKSPACE.id, status.platform, status);
    }
    // Sent for any change, also one of owners or pending senders.
    this.#mock.push('onMessagingBindingChanged', PLAYGROUND_WORKSPACE.id);
    return { success: true };
  }

  reset = () => this.set(DEFAULTS);

  /** Without an identity it is disconnected. */
  setConnected = (platform: PlatformId, identity?: string) =>
    this.set({ connected: { ...this.state.connected, [platform]: identity } });

  /**
   * A 'connected' event leaves the state alone, so getMessagingConfig goes on reporting WhatsApp
   * as before until setConnected is called.
   */
  fireWAEvent = (event: WhatsAppUiEvent) =>
    this.#mock.push('onWhatsAppEvent', { workspaceId: PLAYGROUND_WORKSPACE.id, event });

  #runtime(): MessagingConfigInfo['runtime'] {
    const statuses = PLATFORM_IDS.map((platform) => {
      // A key that is present but undefined counts as disconnected, which is how setConnected
      // without an identity works.
      const identity = this.state.connected[platform];
      const connected = identity !== undefined;
      const state = connected ? 'connected' : 'disconnected';
      return [platform, { platform, configured: connected, connected, state, identity, updatedAt: Date.now() }];
    });
    return Object.fromEntries(statuses);
  }

  #unbind = (isGone: (binding: MessagingBinding) => boolean) =>
    this.set({ bindings: this.state.bindings.filter((binding) => !isGone(binding)) });

  /**
   * Leaving out the list empties it, as it falls back to []. An id that matches no binding changes
   * nothing, yet the event still goes out.
   */
  #setAccess(id: string, { mode: accessMode, allowedSenderIds = [] }: BindingAccess) {
    const change = (old: MessagingBinding) => (old.id === id ? { ...old, accessMode, allowedSenderIds } : old);
    return this.set({ bindings: this.state.bindings.map(change) });
  }

  #dismiss = (userId: string, entry?: PendingEntryKey) =>
    this.set({ pending: this.state.pending.filter((row) => !matches(userId, entry)(row)) });

  /**
   * Lets a waiting sender in, in one of two ways: onto the allow-list of the chat that turned them
   * away, or else among the owners. Throws when no row matches, which the caller sees as a
   * rejected call.
   */
  #allow(userId: string, entry?: PendingEntryKey) {
    const row = this.state.pending.find(matches(userId, entry));
    if (!row) throw new Error('Pending sender not found');
    const { reason, bindingId, displayName, username } = row;
    if (reason === 'not-on-binding-allowlist' && bindingId) {
      const listed = this.state.bindings.find(({ id }) => id === bindingId)?.allowedSenderIds ?? [];
      // The Set keeps a sender from being listed twice: allowing 'b' on ['a', 'b'] leaves ['a',
      // 'b'].
      this.#setAccess(bindingId, { mode: 'allow-list', allowedSenderIds: [...new Set([...listed, userId])] });
      // Clears the user's rows for this binding only; requests for other chats go on waiting.
      this.#dismiss(userId, { bindingId });
      return { owners: this.state.owners, bindingId };
    }
    // Taking out an old entry first means that a user who is already an owner is renewed at the
    // end of the list, not doubled.
    const others = this.state.owners.filter((owner) => owner.userId !== userId);
    this.set({ owners: [...others, { userId, displayName, username, addedAt: Date.now() }] });
    // Without a key all of the user's rows go, including those for single chats.
    this.#dismiss(userId);
    return { owners: this.state.owners };
  }

  #platformAnswers(): Answers {
    const accept = async () => ({ success: true });
    // Ignores the credentials it is called with and connects under the bot's name.
    const connect = (platform: PlatformId) => async () => this.setConnected(platform, BOT.botUsername);
    return {
      getMessagingConfig: async () => ({
        enabled: true,
        platforms: { telegram: { enabled: true, accessMode: this.state.accessMode } },
        runtime: this.#runtime(),
      }),
      // Checks only the form: '1:abc' is too short, '1234567:abc' passes with 11 characters.
      testTelegramToken: async (token) =>
        token.includes(':') && token.length > 10
          ? { success: true, ...BOT }
          : { success: false, error: 'Invalid token format: expected digits, a colon, then letters' },
      testDiscordToken: accept,
      testSlackCredentials: accept,
      testLarkCredentials: accept,
      saveTelegramToken: connect('telegram'),
      saveDiscordToken: connect('discord'),
      saveSlackCredentials: connect('slack'),
      saveLarkCredentials: connect('lark'),
      startWhatsAppConnect: accept,
      disconnectMessagingPlatform: async (platform) => this.setConnected(platform),
      forgetMessagingPlatform: async (platform) => {
        this.setConnected(platform);
        return this.#unbind((binding) => binding.platform === platform);
      },
    };
  }

  #bindingAnswers(): Answers {
    return {
      generateMessagingPairingCode: issueCode,
      generateMessagingSupergroupCode: issueCode,
      getMessagingSupergroup: async () => this.state.supergroup,
      unbindMessagingSupergroup: async () => this.set({ supergroup: null }),
      getMessagingBindings: async () => this.state.bindings,
      unbindMessagingBinding: async (id) => this.#unbind((binding) => binding.id === id),
      // Without a platform the session loses its bindings on all of them.
      unbindMessagingSession: async (id, only) =>
        this.#unbind(({ sessionId, platform }) => sessionId === id && (!only || platform === only)),
      setMessagingBindingAccess: async (id, access) => this.#setAccess(id, access),
    };
  }

  #accessAnswers(): Answers {
    // Used when the bot stops being open: chats that were open themselves fall back to the bot's
    // mode, while those with an allow-list keep it.
    const close = (binding: MessagingBinding): MessagingBinding =>
      binding.accessMode === 'open' ? { ...binding, accessMode: 'inherit' } : binding;
    return {
      getMessagingPlatformAccessMode: async () => this.state.accessMode,
      // One mode serves all platforms, so the platform argument is ignored. Mode and bindings
      // change in a single set, so no listener sees one without the other.
      setMessagingPlatformAccessMode: async (_platform, accessMode) =>
        this.set(accessMode === 'open' ? { accessMode } : { accessMode, bindings: this.state.bindings.map(close) }),
      getMessagingPlatformOwners: async () => this.state.owners,
      setMessagingPlatformOwners: async (_platform, owners) => {
        this.set({ owners });
        return owners;
      },
      getMessagingPendingSenders: async () => this.state.pending,
      allowMessagingPendingSender: async (_platform, userId, entry) => this.#allow(userId, entry),
      dismissMessagingPendingSender: async (_platform, userId, entry) => this.#dismiss(userId, entry),
    };
  }
}
