import { PLATFORM_IDS, type PlatformId } from '@velto/shared/protocol/messaging';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { messageOf } from '@velto/shared/utils/message-of';
import { withinLimit } from '@velto/shared/utils/within-limit';
import type { ChatAdapter } from './adapters/contract.ts';
import { LOST_MESSAGE } from './adapters/download-attachment.ts';
import { chatOf, isForeignGroup, type Chat } from './chat.ts';
import type { GatewayContext } from './context.ts';
import { Buttons } from './inbound/buttons.ts';
import { Commands } from './inbound/commands.ts';
import type { PairingConsumer } from './inbound/pair-command.ts';
import { Router } from './inbound/router.ts';
import { Outbox } from './outbound/outbox.ts';
import { Renderer } from './outbound/renderer.ts';
import { RunNotices, STOPPED_RUN } from './outbound/run-notices.ts';
import { Prompts } from './prompts/index.ts';
import type { ChannelBinding } from './stores/binding-store.ts';

const GOODBYE_PATIENCE_MS = 3000;
const CUT_OFF = '⏹ Velto was closed before the agent had finished answering here.';

/** Saying goodbye to a platform can hang when the machine is offline. */
const inTime = (goodbye: Promise<unknown>) => withinLimit(GOODBYE_PATIENCE_MS, 'It did not stop in time', goodbye);

/** Stands between the chats of one workspace and its sessions. */
export class MessagingGateway {
  readonly #context: GatewayContext;
  readonly #prompts: Prompts;
  readonly #router: Router;
  readonly #buttons: Buttons;
  readonly #adapters = new Map<PlatformId, ChatAdapter>();
  readonly #renderers = new Map<ChannelBinding, Renderer>();
  /** As windows hear of them. */
  readonly runs = new RunNotices({
    tell: (sessionId, notice) => {
      for (const binding of this.#servedBy(sessionId)) {
        // Whoever has stopped the run from here was told so.
        if (notice !== STOPPED_RUN || this.#context.awaitingAnswer.has(binding.id))
          this.#rendererOf(binding).tell(notice);
      }
    },
    setWaiting: (sessionId, isWaiting) => {
      for (const binding of this.#servedBy(sessionId)) this.#rendererOf(binding).setAwaited(isWaiting);
    },
  });

  constructor(context: GatewayContext, pairing: PairingConsumer) {
    this.#context = context;
    this.#prompts = new Prompts(context);
    this.#router = new Router(context, new Commands(context, pairing), {
      hasAskedSince: (binding, timestamp) => this.#renderers.get(binding)?.hasAskedSince(timestamp) ?? false,
      earlierTextIn: (binding, messageId) => this.#renderers.get(binding)?.earlierTextIn(messageId),
      onRouted: (message) => this.#catchUp(message),
    });
    this.#buttons = new Buttons(context, this.#prompts);
  }

  /** Before the adapter connects: what was written while the application was closed arrives in the first moment. */
  registerAdapter(adapter: ChatAdapter): void {
    const { platform, capabilities } = adapter;
    void this.unregisterAdapter(platform);
    this.#adapters.set(platform, adapter);
    adapter.onMessage((message) => this.#router.route(adapter, message));
    adapter.onButtonPress((press) => this.#buttons.handle(adapter, press).finally(() => this.#catchUp(press)));
    this.#context.log.info('adapter registered', { event: 'adapter_registered', platform, capabilities });
  }

  async unregisterAdapter(platform: PlatformId): Promise<void> {
    const adapter = this.#adapters.get(platform);
    this.#adapters.delete(platform);
    if (adapter) await this.destroyAdapter(adapter);
  }

  /** Never fails, and never takes long. */
  async destroyAdapter(adapter: ChatAdapter): Promise<void> {
    const { platform } = adapter;
    try {
      await inTime(adapter.destroy());
      this.#context.log.info('adapter unregistered', { event: 'adapter_unregistered', platform });
    } catch (error) {
      const fields = { event: 'adapter_destroy_failed', platform, error: messageOf(error) };
      this.#context.log.error('failed to destroy adapter', fields);
    }
  }

  getAdapter(platform: PlatformId): ChatAdapter | undefined {
    return this.#adapters.get(platform);
  }

  hasConnectedAdapter(platform: PlatformId): boolean {
    return this.getAdapter(platform)?.isConnected() ?? false;
  }

  onSessionEvent(event: SessionEvent): void {
    this.#prompts.onSessionEvent(event);
    this.#router.onSessionEvent(event);
    this.runs.onSessionEvent(event);
    for (const binding of this.#servedBy(event.sessionId)) this.#rendererOf(binding).handle(event);
  }

  /** A chat that was just bound would take an agent that waits for an answer for one that works. */
  #catchUp(chat: Chat): void {
    const { bindings, sessions } = this.#context;
    const binding = bindings.findByChannel(chat);
    if (!binding || this.#renderers.get(binding)?.isUpToDate || !this.#isServed(binding)) return;
    const { sessionId } = binding;
    const open = sessions.getOpenPermissionRequests(sessionId);
    this.#rendererOf(binding).showOpen(open, sessions.getOpenQuestion(sessionId));
  }

  /** After a change of bindings or settings: what still waits for a chat that was let go must not reach it. */
  dropUnservedOutput(): void {
    for (const [binding, renderer] of this.#renderers) {
      if (this.#context.bindings.findById(binding.id) && this.#isServed(binding)) continue;
      renderer.dispose();
      this.#renderers.delete(binding);
      this.#context.awaitingAnswer.delete(binding.id);
    }
  }

  /** Tells the chats that the last end left waiting: after a crash, or where their platform was away. */
  tellOfLastEnd(): void {
    const { awaitingAnswer, awaitingFiles, bindings } = this.#context;
    for (const binding of bindings.getAll().filter((it) => it.enabled && this.#isServed(it))) {
      const { id } = binding;
      if (awaitingAnswer.has(id)) void this.#rendererOf(binding).cutOff(CUT_OFF);
      if (awaitingFiles.has(id)) this.#rendererOf(binding).tell(LOST_MESSAGE, () => awaitingFiles.delete(id));
    }
  }

  async stop(): Promise<void> {
    await inTime(this.#tellWhoWaits()).catch((error: unknown) => {
      const fields = { event: 'stop_untold', error: messageOf(error) };
      this.#context.log.warn('some chats that wait for an answer were not told of the stop', fields);
    });
    for (const renderer of this.#renderers.values()) renderer.dispose();
    this.#renderers.clear();
    await Promise.all(PLATFORM_IDS.map((platform) => this.unregisterAdapter(platform)));
  }

  /** The chats that wait for an answer show work in progress, and would show it for ever. */
  async #tellWhoWaits(): Promise<void> {
    const reachable = [...this.#renderers].filter(([{ platform }]) => this.hasConnectedAdapter(platform));
    await Promise.all([this.#router.stop(), ...reachable.map(([, renderer]) => renderer.cutOff(CUT_OFF))]);
  }

  #servedBy(sessionId: string): ChannelBinding[] {
    return this.#context.bindings.findBySession(sessionId).filter((binding) => this.#isServed(binding));
  }

  /** A platform that is only away for now counts: its output waits. */
  #isServed(binding: ChannelBinding): boolean {
    const config = this.#context.config.get();
    return config.enabled && this.#context.config.isConfigured(binding.platform) && !isForeignGroup(binding, config);
  }

  #rendererOf(binding: ChannelBinding): Renderer {
    let renderer = this.#renderers.get(binding);
    if (!renderer) {
      const onLost = (error: unknown) => this.#onLostOutput(binding, error);
      const outbox = new Outbox(binding, () => this.getAdapter(binding.platform), onLost);
      renderer = new Renderer(outbox, this.#prompts, this.#context.awaitingAnswer);
      this.#renderers.set(binding, renderer);
    }
    return renderer;
  }

  #onLostOutput(binding: ChannelBinding, failure: unknown): void {
    const { id: bindingId, sessionId } = binding;
    const error = messageOf(failure);
    const fields = { event: 'renderer_failed', sessionId, bindingId, ...chatOf(binding), error };
    this.#context.log.error('renderer failed to emit event to chat', fields);
    if (/thread not found/i.test(error)) this.#context.topics.forget(binding);
  }
}
