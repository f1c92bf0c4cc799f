/*
 * Runs the life of a subscription: connect, wait, connect again, until destroy is called. The loop
 * is #run, which sets a timer for its own next round; subclasses supply connect and nextDelay, and
 * report through setState. The state left behind when connect settles decides whether the round
 * counts as a failure. One abort signal spans the whole life, so a destroyed subscriber can't be
 * started again.
 */
import type { SubscriptionState, TriggerConfig } from '@velto/shared/protocol/automations';
import { describeFetchFailure } from '@velto/shared/utils/network/response-text';
import { capDelay } from '@velto/shared/utils/timers';
import type { Said } from '@velto/core/said';
import { engineError, EngineText, reasonOf, tell } from '@velto/shared/i18n/say';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';

export interface SubscriptionStatus {
  triggerId: string;
  state: SubscriptionState;
  lastError?: string;
  said?: Said;
  /** When the state last changed. */
  updatedAt: number;
  /** Failures since it last worked. */
  attempt: number;
}

export interface SubscriptionFrame {
  body: string;
  deliveryId?: string;
}

export interface SubscriberDeps {
  trigger: TriggerConfig;
  onFrame(frame: SubscriptionFrame): Promise<void>;
  /** Told when the state has changed. */
  onStatus?(status: SubscriptionStatus): void;
  /** Asked at each connection, so that a new secret holds without a restart. */
  getSecret(): string | undefined;
}

/**
 * Connects again and again until it is destroyed; each kind says what one connection is and how long to wait after it.
 */
export abstract class Subscriber {
  readonly trigger: TriggerConfig;
  /**
   * Goes up after a round that doesn't end connected; subclasses set it back to 0 once they judge
   * the connection good.
   */
  protected attempt = 0;
  readonly #deps: SubscriberDeps;
  readonly #life = new AbortController();
  #state: SubscriptionState = 'disconnected';
  #lastError?: string | EngineText;
  #updatedAt = 0;
  #timer?: NodeJS.Timeout;

  constructor(deps: SubscriberDeps) {
    this.trigger = deps.trigger;
    this.#deps = deps;
  }

  /** Settles when the connection has ended. */
  protected abstract connect(url: string, headers: Record<string, string>, signal: AbortSignal): Promise<void>;
  protected abstract nextDelay(): number;

  initialize(): void {
    if (this.trigger.url) void this.#run(this.trigger.url);
    else this.setState('error', 'No url configured');
  }

  destroy(): void {
    // Must come before the abort, since setState does nothing once the signal is aborted.
    this.setState('disconnected');
    this.#life.abort();
    clearTimeout(this.#timer);
  }

  getStatus(): SubscriptionStatus {
    return {
      triggerId: this.trigger.id,
      state: this.#state,
      ...tell({ lastError: this.#lastError }),
      updatedAt: this.#updatedAt,
      attempt: this.attempt,
    };
  }

  async #run(url: string): Promise<void> {
    const { signal } = this.#life;
    // A poller that is still connected keeps its state between rounds. Otherwise the last error is
    // carried along, so that the status still tells why it is reconnecting.
    if (this.#state !== 'connected') this.setState('connecting', this.#lastError);
    try {
      // Inside the try, because reading the secret can throw; that then shows as the last error
      // and the loop goes on.
      const secret = this.#deps.getSecret();
      await this.connect(url, secret ? { authorization: `Bearer ${secret}` } : {}, signal);
    } catch (error) {
      this.setState('reconnect_required', new EngineText(describeFetchFailure(error), reasonOf(error).said));
    }
    // destroy can come while connect is running; without this a new timer would be set after its
    // clearTimeout.
    if (signal.aborted) return;
    // Asked before the count goes up, so the first failure of a lasting connection waits for 1000
    // to 1200 ms. Node fires a timer of more than 2147483647 ms almost at once, so a long delay
    // must not reach it uncapped.
    const delay = capDelay(this.nextDelay());
    if (this.#state !== 'connected') {
      this.attempt++;
      sessionLogger().info('Retrying a subscription', {
        triggerId: this.trigger.id,
        inMs: delay,
        attempt: this.attempt,
      });
    }
    this.#timer = setTimeout(() => void this.#run(url), delay).unref();
  }

  protected setState(state: SubscriptionState, lastError?: string | EngineText): void {
    if (this.#life.signal.aborted) return;
    // The error is replaced even when the state stays the same, but then no one is told and the
    // time doesn't change.
    this.#lastError = lastError;
    if (state === this.#state) return;
    this.#state = state;
    this.#updatedAt = Date.now();
    this.#deps.onStatus?.(this.getStatus());
  }

  /** A frame that can't be handled takes nothing but itself down. */
  protected async handOn(frame: SubscriptionFrame): Promise<void> {
    try {
      if (!this.#life.signal.aborted) await this.#deps.onFrame(frame);
    } catch (error) {
      sessionLogger().warn('A subscription frame could not be handled', this.trigger.id, error);
    }
  }
}

export async function requireSuccess(response: Response): Promise<void> {
  if (response.ok) return;
  // An unread body can hold on to its connection, so it is given up before the error is thrown.
  await response.body?.cancel();
  throw engineError('engine.trigger.answered', { status: response.status });
}
