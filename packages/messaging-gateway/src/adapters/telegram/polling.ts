/*
 * Runs a bot's long polling and turns its outcomes into status reports. A transformer on the bot's
 * API watches the getUpdates calls and reports when the link drops or comes back, while a start
 * that rejects is reported and retried after a growing delay. Both go through one state field, so
 * a status is passed on only when the state changes, and "stopped" ends the reports.
 */
import type { Bot, Transformer } from 'grammy/web';
import { messageOf } from '@velto/shared/utils/message-of';
import { type EngineText, say } from '@velto/shared/i18n/say';
import type { MessagingLogger } from '../../logger.ts';
import type { AdapterStatus } from '../contract.ts';
import { refusalCode } from './client.ts';

const UNAUTHORIZED = 401;
const CONFLICT = 409;
const LONGEST_DELAY_MS = 5 * 60_000;

const REASONS: Partial<Record<number, EngineText>> = {
  [UNAUTHORIZED]: say('engine.messaging.tokenRevoked'),
  [CONFLICT]: say('engine.messaging.otherPoller'),
};

/**
 * Attempts count from 1. The third waits 20 seconds, or 120 after a conflict; the seventh would
 * wait 320 and is cut to 300.
 */
export const reconnectDelayMs = (attempt: number, isConflict: boolean): number =>
  Math.min((isConflict ? 30_000 : 5000) * 2 ** (attempt - 1), LONGEST_DELAY_MS);

/** Keeps a bot's long polling going until it is stopped, and tells how the link stands. */
export class Polling {
  readonly #bot: Bot;
  readonly #log: MessagingLogger;
  readonly #onStatus: (status: AdapterStatus) => void;
  #state: AdapterStatus['state'] | 'stopped' = 'connected';
  #attempts = 0;
  #timer?: NodeJS.Timeout;

  /** The bot has just been reached, so the link counts as up. */
  constructor(bot: Bot, log: MessagingLogger, onStatus: (status: AdapterStatus) => void) {
    this.#bot = bot;
    this.#log = log;
    this.#onStatus = onStatus;
    bot.api.config.use(this.#watchPolls);
  }

  get isConnected(): boolean {
    return this.#state === 'connected';
  }

  start(): void {
    this.#bot.start({ onStart: () => this.#onStart() }).catch((error: unknown) => this.#scheduleReconnect(error));
  }

  async stop(): Promise<void> {
    // Set before the bot stops, so a poll or start that fails meanwhile neither reports nor
    // schedules a reconnect.
    this.#state = 'stopped';
    clearTimeout(this.#timer);
    await this.#bot.stop();
  }

  /** The library repeats a failed poll without a word, and announces a start before any poll was accepted. */
  readonly #watchPolls: Transformer = async (call, method, payload, signal) => {
    if (method !== 'getUpdates') return call(method, payload, signal);
    try {
      // A long poll would tell only half a minute later that Telegram is back.
      const response = await call(method, this.isConnected ? payload : { ...payload, timeout: 0 }, signal);
      // A refusal arrives here as a response without ok, not as an exception. Only an accepted
      // poll resets the count, so the delay keeps growing over starts that fail in a row.
      if (response.ok) this.#attempts = 0;
      if (response.ok && !this.isConnected) this.#report({ state: 'connected' });
      return response;
    } catch (error) {
      this.#report({ state: 'connecting', error: say('engine.messaging.unreachable') });
      throw error;
    }
  };

  #onStart(): void {
    this.#log.info('[telegram] polling started');
    this.#bot.api.getWebhookInfo().then(
      ({ url, pending_update_count }) =>
        this.#log.info('[telegram] webhook state after start:', { url: url || null, pending_update_count }),
      () => {},
    );
  }

  #scheduleReconnect(error: unknown): void {
    if (this.#state === 'stopped') return;
    this.#log.error('[telegram] polling stopped with error:', { error: messageOf(error) });
    // 0 has no entry in REASONS, so an error without a code is told in its own words.
    const code = refusalCode(error) ?? 0;
    this.#report({ state: code === UNAUTHORIZED ? 'error' : 'connecting', error: REASONS[code] ?? messageOf(error) });

    const attempt = ++this.#attempts;
    const is409 = code === CONFLICT;
    const delayMs = reconnectDelayMs(attempt, is409);
    const event = 'telegram_reconnect_scheduled';
    this.#log.warn('[telegram] scheduling reconnect', { event, attempt, delayMs, is409 });
    this.#timer = setTimeout(() => {
      this.#log.info('[telegram] attempting reconnect', { event: 'telegram_reconnect_attempt', attempt });
      this.start();
    }, delayMs);
  }

  #report(status: AdapterStatus): void {
    // Only the state is compared: a second "connecting" with another error text is dropped.
    if (this.#state === 'stopped' || this.#state === status.state) return;
    this.#state = status.state;
    this.#onStatus(status);
  }
}
