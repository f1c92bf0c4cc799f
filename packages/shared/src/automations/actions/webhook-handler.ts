/*
 * Sends the webhook actions that an event makes due and gives the sender's retries a regular tick.
 * Both paths share one sender, whose module is loaded at the first need, so an event without
 * webhook actions returns before loading anything. The timer starts in the constructor, so every
 * instance needs `dispose()`, which stops the ticks and aborts the signal given to the sender.
 */
import { createLogger } from '../../utils/debug.ts';
import type { AutomationEvent } from '../constants.ts';
import type { AutomationEventPayload, AutomationsConfigProvider } from '../events.ts';
import { findDueActions } from '../matching/matchers.ts';
import { buildWebhookEnv } from '../matching/variables.ts';
import type { WebhookSender } from '../webhooks/sender.ts';
import type { ActionHandler, ActionOptions } from './types.ts';

const log = createLogger('webhook-handler');

const FIRST_QUEUE_CHECK_MS = 5000;
const QUEUE_CHECK_INTERVAL_MS = 60_000;

export class WebhookHandler implements ActionHandler {
  readonly #options: ActionOptions;
  readonly #provider: AutomationsConfigProvider;
  readonly #disposal = new AbortController();
  #sender?: Promise<WebhookSender>;
  #timer?: NodeJS.Timeout;

  constructor(options: ActionOptions, provider: AutomationsConfigProvider) {
    this.#options = options;
    this.#provider = provider;
    this.#checkQueueIn(FIRST_QUEUE_CHECK_MS);
  }

  async handleEvent(event: AutomationEvent, payload: AutomationEventPayload): Promise<void> {
    const due = findDueActions(this.#provider, 'webhook', event, payload);
    if (due.length === 0) return;
    const calls = due.map(({ matcher, action }) => ({ matcherId: matcher.id || 'unknown', action }));
    const sender = await this.#loadSender();
    const results = await sender.send(calls, buildWebhookEnv(event, payload));
    this.#options.onWebhookResults?.(results);
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#disposal.abort();
  }

  #loadSender(): Promise<WebhookSender> {
    // Keeps the promise and not the sender, so calls that come while the module still loads share
    // one instance and its retries.
    return (this.#sender ??= import('../webhooks/sender.ts').then(
      (loaded) => new loaded.WebhookSender(this.#options.workspaceRootPath, this.#disposal.signal),
    ));
  }

  #checkQueueIn(delay: number): void {
    this.#timer = setTimeout(() => {
      // Armed again before the work starts, so a failed tick does not end the chain and
      // `dispose()` finds the newest timer. The first check comes after 5 seconds, later ones 60
      // seconds apart.
      this.#checkQueueIn(QUEUE_CHECK_INTERVAL_MS);
      this.#loadSender()
        .then(({ retries }) => retries.tick())
        .catch((error: unknown) => log.warn('[RetryScheduler] Tick error:', error));
    }, delay).unref();
  }
}
