import { setTimeout as sleep } from 'node:timers/promises';
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { messageOf } from '@velto/shared/utils/message-of';
import { engineError, EngineError, reasonOf } from '@velto/shared/i18n/say';
import { silentLogger } from '../../logger.ts';
import { isPassing, retryAfterMs } from '../../outbound/failures.ts';
import type {
  AdapterConfig,
  AdapterStatus,
  ButtonPress,
  HeardChat,
  IncomingMessage,
  SentMessageRef,
} from '../contract.ts';
import { RecentMap } from '../../recent-map.ts';

export const CONNECT_TIMEOUT_MS = 15_000;
export const REQUEST_TIMEOUT_MS = 60_000;
/** After an absence that was longer, nobody waits for an answer any more. */
const LONGEST_ABSENCE_MS = 24 * 60 * 60_000;
const MAX_FETCHES = 4;

/** What the platforms share that push their events over a socket and take everything else as requests. */
export abstract class SocketAdapter {
  abstract readonly platform: PlatformId;
  protected log = silentLogger;
  #messageHandler?: (message: IncomingMessage) => Promise<void>;
  protected buttonHandler?: (press: ButtonPress) => Promise<void>;
  protected lastHeard?: AdapterConfig['lastHeard'];
  /** By chat, what settles when all that was written there during the last absence has been handed over. */
  readonly #gaps = new Map<string, Promise<void>>();
  /** Ends with the next link. */
  #absence?: PromiseWithResolvers<void>;
  readonly #seen = new RecentMap<true>();
  #statusHandler?: (status: AdapterStatus) => void;
  #connected = false;
  #isEnded = false;
  #opening?: PromiseWithResolvers<void>;

  /** Stays true while a lost socket is opened again: sending does not need it. */
  isConnected(): boolean {
    return this.#connected;
  }

  onMessage(handler: (message: IncomingMessage) => Promise<void>): void {
    this.#messageHandler = handler;
  }

  onButtonPress(handler: (press: ButtonPress) => Promise<void>): void {
    this.buttonHandler = handler;
  }

  onStatus(handler: (status: AdapterStatus) => void): void {
    this.#statusHandler = handler;
  }

  /** Starts the link and waits until it reports "connected" or "error". The libraries would try for ever. */
  protected async open(name: string, start: () => Promise<unknown>): Promise<void> {
    const opening = Promise.withResolvers<void>();
    this.#opening = opening;
    this.#beginAbsence();
    const timer = setTimeout(
      () => opening.reject(engineError('engine.messaging.late', { platform: name })),
      CONNECT_TIMEOUT_MS,
    );
    start().catch(opening.reject);
    try {
      await opening.promise;
    } finally {
      clearTimeout(timer);
    }
  }

  protected report(status: AdapterStatus): void {
    if (this.#isEnded) return;
    if (status.state !== 'connecting') this.#connected = status.state === 'connected';
    if (status.state === 'connecting') this.#beginAbsence();
    if (status.state === 'connected') {
      this.#opening?.resolve();
      this.#absence?.resolve();
      this.#absence = undefined;
    }
    if (status.state === 'error') this.#opening?.reject(new EngineError(reasonOf(status.error)));
    this.#statusHandler?.(status);
  }

  protected end(): void {
    this.#isEnded = true;
    this.#connected = false;
    this.#opening?.reject(engineError('engine.messaging.closed'));
  }

  /** Gives what was written in a chat since then, oldest first. Absent where the platform repeats it itself. */
  protected fetchMissed?(chat: HeardChat): Promise<IncomingMessage[]>;

  #beginAbsence(): void {
    if (this.#absence || !this.fetchMissed) return;
    this.#absence = Promise.withResolvers();
    const { promise: end } = this.#absence;
    for (const chat of this.lastHeard?.() ?? []) {
      const closing = end.then(() => this.inBackground('message', this.#closeGap(chat)));
      this.#gaps.set(chat.channelId, closing);
    }
  }

  async #closeGap({ channelId, timestamp }: HeardChat, fetches = 1): Promise<void> {
    const chat = { channelId, timestamp: Math.max(timestamp, Date.now() - LONGEST_ABSENCE_MS) };
    try {
      const missed = await this.fetchMissed!(chat);
      for (const message of missed) void this.inBackground('message', this.#handOver(message));
    } catch (error) {
      if (this.#isEnded || fetches === MAX_FETCHES || !isPassing(error)) throw error;
      await sleep(retryAfterMs(error) ?? 1000, undefined, { ref: false });
      await this.#closeGap(chat, fetches + 1);
    }
  }

  /** Takes a message that was pushed, which must not overtake those that have to be fetched. */
  protected async receive(message: IncomingMessage): Promise<void> {
    await this.#gaps.get(message.channelId);
    await this.#handOver(message);
  }

  async #handOver(message: IncomingMessage): Promise<void> {
    const { channelId, messageId } = message;
    if (this.#isEnded || this.isRepeated(messageId && `${channelId}/${messageId}`)) return;
    await this.#messageHandler?.(message);
  }

  /** Platforms send an event again when they have not heard that it arrived. */
  protected isRepeated(id: string | undefined): boolean {
    if (!id) return false;
    const isKnown = this.#seen.has(id);
    this.#seen.set(id, true);
    return isKnown;
  }

  /** For the libraries' event callbacks, where a failure would take the socket or the process down. */
  protected async inBackground(kind: 'message' | 'interaction', handling: Promise<void>): Promise<void> {
    await handling.catch((error: unknown) => {
      const event = `${this.platform}_${kind}_handler_error`;
      this.log.error(`[${this.platform}] ${kind} handler failed`, { event, error: messageOf(error) });
    });
  }

  protected warnOfUnclearedButtons(messageId: string, error: unknown): void {
    const fields = { event: `${this.platform}_clear_buttons_failed`, messageId, error: messageOf(error) };
    this.log.warn(`[${this.platform}] clearButtons failed`, fields);
  }

  protected sent(channelId: string, messageId = '', timestamp?: number): SentMessageRef {
    return { platform: this.platform, channelId, messageId, timestamp };
  }
}
