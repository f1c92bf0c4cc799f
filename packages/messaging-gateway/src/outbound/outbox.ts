import { messageOf } from '@velto/shared/utils/message-of';
import type { AdapterCapabilities, ChatAdapter, InlineButton, SentMessageRef } from '../adapters/contract.ts';
import { RecentMap } from '../recent-map.ts';
import { splitText } from '../split-text.ts';
import type { ChannelBinding } from '../stores/binding-store.ts';
import { isPassing, retryAfterMs } from './failures.ts';
import { withNamedHosts } from './named-hosts.ts';
import { SentTexts } from './sent-texts.ts';

/** How long output waits for a platform that is away or refuses for now. The session keeps it in any case. */
export const DELIVERY_PATIENCE_MS = 30 * 60_000;
const FIRST_RETRY_MS = 250;
const LONGEST_RETRY_MS = 5000;

type Step = (capabilities: AdapterCapabilities) => Promise<void>;

/** All that goes to one bound chat: in order, and sent again after a rate limit or a lost connection. */
export class Outbox {
  readonly binding: ChannelBinding;
  readonly #getAdapter: () => ChatAdapter | undefined;
  readonly #onLost: (error: unknown) => void;
  #last = Promise.resolve();
  #waiting = 0;
  #deadline = 0;
  #isClosed = false;
  #isSending = false;
  /** By the platform's clock, where it tells the time. */
  lastSentAt?: number;
  readonly texts = new SentTexts();
  /** By draft, how often it was edited. */
  readonly #edits = new RecentMap<number>();
  /** The turn that the running step belongs to. */
  #turn = this.texts.turn;
  #wake?: () => void;

  /** `onLost` is told of output that was given up. */
  constructor(binding: ChannelBinding, getAdapter: () => ChatAdapter | undefined, onLost: (error: unknown) => void) {
    this.binding = binding;
    this.#getAdapter = getAdapter;
    this.#onLost = onLost;
  }

  /** More steps wait behind the running one, so what is only of the moment is out of date already. */
  get isBehind(): boolean {
    return this.#waiting > 0;
  }

  /** A message is on its way: the chat may show it already, though the platform hasn't answered yet. */
  get isSending(): boolean {
    return this.#isSending;
  }

  /** Settles when all that waits now has been sent or given up. */
  get settled(): Promise<void> {
    return this.#last;
  }

  /** Runs the step after all earlier ones, once the platform is there. The sending methods are for use inside one. */
  enqueue(step: Step): void {
    const deadline = Date.now() + DELIVERY_PATIENCE_MS;
    const { turn } = this.texts;
    this.#waiting++;
    this.#last = this.#last.then(async () => {
      this.#waiting--;
      this.#deadline = deadline;
      this.#turn = turn;
      try {
        await step(await this.#insist(async ({ capabilities }) => capabilities));
      } catch (error) {
        if (!this.#isClosed) this.#onLost(error);
      }
    });
  }

  /** Drops what still waits: the chat is no longer this session's. */
  close(): void {
    this.#isClosed = true;
    this.#wake?.();
  }

  /** Sends a text of any length. Its beginning takes the place of the message `over`, where that can be edited. */
  async send(text: string, over?: string): Promise<void> {
    const { maxMessageLength, messageEditing } = await this.#insist(async ({ capabilities }) => capabilities);
    const { channelId } = this.binding;
    const chunks = splitText(withNamedHosts(text), maxMessageLength);
    if (over && messageEditing && chunks[0] && (await this.#replace(over, chunks[0]))) chunks.shift();
    for (const chunk of chunks) await this.#post(chunk, (adapter) => adapter.sendText(channelId, chunk, this.#options));
  }

  sendButtons(text: string, buttons: InlineButton[]): Promise<SentMessageRef> {
    return this.#post(text, (adapter) => adapter.sendButtons(this.binding.channelId, text, buttons, this.#options));
  }

  async sendFile(file: Buffer, name: string, caption: string): Promise<void> {
    const { channelId } = this.binding;
    await this.#post(caption, (adapter) => adapter.sendFile(channelId, file, name, caption, this.#options));
  }

  /** Posts or edits a message that a later one will replace, so it is tried once. Gives the message's id. */
  async draft(text: string, messageId?: string, { isLast = false } = {}): Promise<string> {
    const adapter = this.#adapter();
    const { maxMessageLength, maxEdits } = adapter.capabilities;
    const { channelId } = this.binding;
    const shown = withNamedHosts(text).slice(0, maxMessageLength).toWellFormed();
    if (messageId) {
      const edits = (this.#edits.get(messageId) ?? 0) + 1;
      // Without an edit left, the answer would stand below a status that says work goes on.
      if (edits === maxEdits && !isLast) throw new Error('The last edit is left for the answer');
      await adapter.editMessage(channelId, messageId, shown, this.#options);
      this.#edits.set(messageId, edits);
    }
    const draft = { ...this.#options, isDraft: true };
    const id = messageId ?? (await adapter.sendText(channelId, shown, draft)).messageId;
    this.texts.note(id, shown, this.#turn);
    return id;
  }

  async showTyping(): Promise<void> {
    await this.#adapter().sendTyping(this.binding.channelId, this.#options);
  }

  /** Not in order and never failing: buttons that stay are dead all the same. */
  clearButtons(messageId: string): void {
    this.#getAdapter()
      ?.clearButtons?.(this.binding.channelId, messageId, this.#options)
      .catch(() => {});
  }

  get #options() {
    return { threadId: this.binding.threadId };
  }

  async #post(text: string, call: (adapter: ChatAdapter) => Promise<SentMessageRef>): Promise<SentMessageRef> {
    const sent = await this.#insist(call);
    this.lastSentAt = sent.timestamp;
    this.texts.note(sent.messageId, text, this.#turn);
    return sent;
  }

  /** False when the message is gone or too old to be edited. */
  async #replace(messageId: string, text: string): Promise<boolean> {
    try {
      await this.#insist((adapter) => adapter.editMessage(this.binding.channelId, messageId, text, this.#options));
    } catch (error) {
      // The message says the same already: an earlier attempt arrived, and only its answer was lost.
      if (!/not modified/i.test(messageOf(error))) return false;
    }
    this.texts.note(messageId, text, this.#turn);
    return true;
  }

  #adapter(): ChatAdapter {
    const adapter = this.#getAdapter();
    if (this.#isClosed || !adapter?.isConnected()) throw new Error('The platform is not connected');
    return adapter;
  }

  async #insist<Result>(call: (adapter: ChatAdapter) => Promise<Result>): Promise<Result> {
    for (let delay = FIRST_RETRY_MS; ; delay = Math.min(delay * 2, LONGEST_RETRY_MS)) {
      try {
        const adapter = this.#adapter();
        this.#isSending = true;
        return await call(adapter).finally(() => (this.#isSending = false));
      } catch (error) {
        const pause = Math.max(delay, retryAfterMs(error) ?? 0);
        const mayPass = isPassing(error) || !this.#getAdapter()?.isConnected();
        if (this.#isClosed || !mayPass || Date.now() + pause > this.#deadline) throw error;
        await this.#pause(pause);
      }
    }
  }

  #pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, ms);
      this.#wake = () => {
        clearTimeout(timer);
        resolve();
      };
    });
  }
}
