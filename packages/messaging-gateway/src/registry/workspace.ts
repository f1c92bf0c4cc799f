/*
 * Holds the stores, the gateway and the connection status of one workspace, and tells its windows
 * of changes. The stores are built first and shared with the gateway, so both sides work on the
 * same objects. Code that connects a platform calls `beginLink` and checks the test it returns
 * after each wait; a newer link or `takeDown` ends that test for one platform, `stop` for all of
 * them. Status passes through `setStatus`, which replaces the record and pushes it.
 */
import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { PLATFORM_IDS, type MessagingPlatformRuntimeInfo, type PlatformId } from '@velto/shared/protocol/messaging';
import { type EngineText, tell } from '@velto/shared/i18n/say';
import { MessagingGateway } from '../gateway.ts';
import type { PairingConsumer } from '../inbound/pair-command.ts';
import type { MessagingLogger } from '../logger.ts';
import { BindingStore } from '../stores/binding-store.ts';
import { ConfigStore } from '../stores/config-store.ts';
import { LastHeard } from '../stores/last-heard.ts';
import { NotedIds } from '../stores/noted-ids.ts';
import { PendingSendersStore } from '../stores/pending-senders-store.ts';
import { TopicRegistry } from '../stores/topic-registry.ts';
import type { MessagingRegistryOptions } from './options.ts';

const C = RPC_CHANNELS.messaging;

/**
 * `state` must be given each time. What is left out is filled in by `setStatus`, not simply kept.
 */
export type StatusChange = Pick<MessagingPlatformRuntimeInfo, 'state'> &
  Partial<Pick<MessagingPlatformRuntimeInfo, 'configured' | 'identity'>> & { lastError?: string | EngineText };

/** All that the registry holds for one workspace. Making it connects nothing. */
export class WorkspaceMessagingState {
  readonly id: string;
  readonly options: MessagingRegistryOptions;
  readonly log: MessagingLogger;
  readonly config: ConfigStore;
  readonly bindings: BindingStore;
  readonly pending: PendingSendersStore;
  readonly topics: TopicRegistry;
  readonly lastHeard: LastHeard;
  readonly gateway: MessagingGateway;
  readonly botUsernames = new Map<PlatformId, string | undefined>();
  /** A window may have asked for its settings before it was started. */
  isInitialized = false;
  readonly #runtime: Record<PlatformId, MessagingPlatformRuntimeInfo>;
  /**
   * The newest link of each platform. No entry means that none was begun or that it was taken
   * down.
   */
  readonly #links = new Map<PlatformId, symbol>();
  /**
   * At most one waiting retry per platform.
   */
  readonly #retries = new Map<PlatformId, NodeJS.Timeout>();
  #isStopped = false;

  constructor(id: string, options: MessagingRegistryOptions, pairing: PairingConsumer) {
    this.id = id;
    this.options = options;
    this.log = options.logger.child({ workspaceId: id });
    const storageDir = options.getMessagingDir(id);
    const legacyStorageDir = options.getLegacyMessagingDir?.(id);
    const store = (component: string) => ({ storageDir, logger: this.log.child({ component }) });
    // The callbacks reach for `this.gateway`, which is assigned further down, so a store must not
    // report a change while it is being constructed.
    this.config = new ConfigStore({ ...store('config-store'), legacyStorageDir }, () => this.emitBindingChanged());
    this.bindings = new BindingStore({ ...store('binding-store'), legacyStorageDir }, () => this.emitBindingChanged());
    this.pending = new PendingSendersStore(store('pending-senders'), () => this.push(C.PENDING_CHANGED, id));
    this.topics = new TopicRegistry(store('topic-registry'));
    this.lastHeard = new LastHeard(store('last-heard'));

    const { config, bindings, pending, topics, lastHeard } = this;
    const { sessionManager: sessions, storeAttachment } = options;
    const stores = {
      config,
      bindings,
      pending,
      topics,
      lastHeard,
      awaitingAnswer: new NotedIds('awaiting-answer', store('noted-ids')),
      awaitingFiles: new NotedIds('awaiting-files', store('noted-ids')),
    };
    const log = this.log.child({ component: 'gateway' });
    const context = { workspaceId: id, sessions, storeAttachment, ...stores, log };
    this.gateway = new MessagingGateway(context, pairing);

    // 'disconnected' is also what `initializeWorkspace` looks for when it picks the platforms to
    // start.
    const fresh = { connected: false, state: 'disconnected', updatedAt: Date.now() };
    this.#runtime = Object.fromEntries(
      PLATFORM_IDS.map((platform) => [platform, { platform, configured: config.isConfigured(platform), ...fresh }]),
    ) as Record<PlatformId, MessagingPlatformRuntimeInfo>;
  }

  /**
   * A deep copy on each read: callers cannot change the status through it, and one they keep does
   * not follow later changes.
   */
  get runtime(): Record<PlatformId, MessagingPlatformRuntimeInfo> {
    return structuredClone(this.#runtime);
  }

  /** The identity stays unless the change names it; the last error goes unless it does. */
  setStatus(platform: PlatformId, change: StatusChange): void {
    const { identity } = this.#runtime[platform];
    const connected = change.state === 'connected';
    // The order decides. `tell(change)` comes after the defaults, so `configured: false` or
    // `identity: undefined` in a change wins over them. The old record is not spread in, which is
    // why an earlier error disappears.
    const runtime = { platform, configured: true, connected, identity, ...tell(change), updatedAt: Date.now() };
    this.#runtime[platform] = runtime;
    // Pushes a copy, so a receiver does not share the stored record.
    this.push(C.PLATFORM_STATUS, this.id, platform, { ...runtime });
  }

  /**
   * Begins a link to a platform, and gives the test of whether it is still the current one: connecting takes long, and
   * a disconnect or a newer token that comes in between has to win.
   */
  beginLink(platform: PlatformId): () => boolean {
    // Two symbols are never equal, even with the same description, so a second link to Telegram
    // differs from the first.
    const link = Symbol(platform);
    this.#links.set(platform, link);
    // A retry still waiting would otherwise start yet another link and overtake this one.
    clearTimeout(this.#retries.get(platform));
    if (!this.#isStopped) this.setStatus(platform, { state: 'connecting' });
    // Turns false for good once the workspace stops, the platform is taken down or a newer link
    // begins. The answer holds only until the next await, so it has to be asked again after each
    // one.
    return () => !this.#isStopped && this.#links.get(platform) === link;
  }

  /** Not called when another link is begun or the platform is taken down before. */
  retryLink(platform: PlatformId, retry: () => void, delayMs: number): void {
    clearTimeout(this.#retries.get(platform));
    this.#retries.set(platform, setTimeout(retry, delayMs));
  }

  /**
   * Everything before the await happens at once: the retry is cancelled, a connect under way loses
   * its link, and windows see 'disconnected' before the adapter has finished closing. Works for a
   * platform that was never connected, too.
   */
  async takeDown(platform: PlatformId): Promise<void> {
    clearTimeout(this.#retries.get(platform));
    this.#links.delete(platform);
    this.botUsernames.delete(platform);
    this.gateway.dropUnservedOutput();
    this.setStatus(platform, { state: 'disconnected', configured: false, identity: undefined });
    await this.gateway.unregisterAdapter(platform);
  }

  /** Windows read owners and access modes anew on it too. */
  emitBindingChanged(): void {
    this.gateway.dropUnservedOutput();
    this.push(C.BINDING_CHANGED, this.id);
  }

  push<Channel extends BroadcastChannel>(channel: Channel, ...args: BroadcastEventMap[Channel]): void {
    // Addressed to this workspace alone; the channel's type fixes which arguments may follow.
    this.options.publishEvent(channel, { to: 'workspace', workspaceId: this.id }, ...args);
  }

  stop(): Promise<void> {
    // Set first, so that every link test fails from here on and a connect still under way gives
    // up. No status is pushed here; `gateway.stop()` is what the caller waits for.
    this.#isStopped = true;
    for (const timer of this.#retries.values()) clearTimeout(timer);
    return this.gateway.stop();
  }
}
