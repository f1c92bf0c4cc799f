/*
 * Passes events to the handlers subscribed to them and to those subscribed to all events. `emit`
 * first asks the minute budget, under a key made of the event and its session or trigger; what is
 * refused is dropped, not queued. A granted event goes to all its handlers without one waiting for
 * another, and a failing one is logged. After `dispose` the bus takes no more handlers or events,
 * but handlers already running go on.
 */
import { createLogger } from '../../utils/debug.ts';
import type { AutomationEvent } from '../constants.ts';
import { type AutomationEventPayload, isAgentEvent } from '../events.ts';
import { MinuteBudget } from './minute-budget.ts';

const log = createLogger('event-bus');

const EXTERNAL_RATE_LIMIT = 300;
const SCHEDULER_RATE_LIMIT = 60;
const AGENT_RATE_LIMIT = 600;
const APP_RATE_LIMIT = 10;

type EventHandler = (payload: AutomationEventPayload) => void | Promise<void>;
export type AnyEventHandler = (event: AutomationEvent, payload: AutomationEventPayload) => void | Promise<void>;

export function getRateLimit(event: string): number {
  if (event === 'ExternalEvent') return EXTERNAL_RATE_LIMIT;
  if (event === 'SchedulerTick') return SCHEDULER_RATE_LIMIT;
  return isAgentEvent(event) ? AGENT_RATE_LIMIT : APP_RATE_LIMIT;
}

/**
 * A busy session uses up its own budget and not that of another: `LabelAdd::s1` and `LabelAdd::s2`
 * count apart. Events without an owner share the key that ends in `-`. The event must stay in
 * front of `::`, since the budget's log text cuts it out there.
 */
export function rateKey(event: string, payload: AutomationEventPayload): string {
  const owner = event === 'ExternalEvent' ? payload.trigger : payload.sessionId;
  return `${event}::${typeof owner === 'string' ? owner : '-'}`;
}

/** Carries the events of one workspace. Its limits end the loop of an action that sets off its own event. */
export class WorkspaceEventBus {
  readonly #workspaceId: string;
  readonly #handlers = new Map<AutomationEvent, Set<EventHandler>>();
  readonly #anyHandlers = new Set<AnyEventHandler>();
  readonly #budget = new MinuteBudget((key, dropped) =>
    log.warn(`[EventBus] Rate limit: dropped ${dropped} ${key.split('::')[0]} events in the last minute (${key})`),
  );
  #isDisposed = false;

  constructor(workspaceId: string) {
    this.#workspaceId = workspaceId;
    log.debug(`[EventBus] Created for workspace: ${workspaceId}`);
  }

  getWorkspaceId(): string {
    return this.#workspaceId;
  }

  /** Answers the function that ends the subscription, as `onAny` does. */
  on(event: AutomationEvent, handler: EventHandler): () => void {
    if (this.#isDisposed) {
      log.warn(`[EventBus] Attempted to register handler after disposal: ${event}`);
    } else {
      // In a set, a handler subscribed twice to an event is called once, and ending either
      // subscription ends both.
      this.#handlers.set(event, new Set(this.#handlers.get(event)).add(handler));
      log.debug(`[EventBus] Registered handler for: ${event}`);
    }
    return () => this.off(event, handler);
  }

  off(event: AutomationEvent, handler: EventHandler): void {
    // After `dispose` nothing is found here, so a late unsubscribe does nothing.
    if (this.#handlers.get(event)?.delete(handler)) log.debug(`[EventBus] Unregistered handler for: ${event}`);
  }

  onAny(handler: AnyEventHandler): () => void {
    if (this.#isDisposed) {
      log.warn('[EventBus] Attempted to register any-handler after disposal');
    } else {
      this.#anyHandlers.add(handler);
      log.debug('[EventBus] Registered any-handler');
    }
    return () => this.offAny(handler);
  }

  offAny(handler: AnyEventHandler): void {
    if (this.#anyHandlers.delete(handler)) log.debug('[EventBus] Unregistered any-handler');
  }

  /** Of one event or, without one, of all. */
  getHandlerCount(event?: AutomationEvent): number {
    if (event) return this.#handlers.get(event)?.size ?? 0;
    // The sum starts from the handlers of all events.
    return [...this.#handlers.values()].reduce((count, { size }) => count + size, this.#anyHandlers.size);
  }

  isDisposed(): boolean {
    return this.#isDisposed;
  }

  /** Settles when every handler has finished; never fails. */
  async emit(event: AutomationEvent, payload: AutomationEventPayload): Promise<void> {
    if (this.#isDisposed) return log.warn(`[EventBus] Attempted to emit after disposal: ${event}`);
    const key = rateKey(event, payload);
    const limit = getRateLimit(event);
    const answer = this.#budget.take(key, limit);
    // Told at the first refusal and not at later ones, or a loop would fill the log instead.
    if (answer === 'first-refusal') {
      log.warn(`[EventBus] Rate limit reached: ${event} hit ${limit}/min for ${key}, dropping until the window resets`);
    }
    if (answer !== 'granted') return;
    log.debug(`[EventBus] Emitting: ${event}`);
    // Copies, so a handler that subscribes or unsubscribes while this event is handed out affects
    // the next one, not this one.
    const handlers = [...(this.#handlers.get(event) ?? [])];
    const anyHandlers = [...this.#anyHandlers];
    const run = async (kind: string, call: () => void | Promise<void>) => {
      // With the `await` inside the `try`, a handler that throws at once is caught as well as a
      // promise that rejects, so `Promise.all` below doesn't fail early and waits for all.
      try {
        await call();
      } catch (error) {
        log.error(`[EventBus] ${kind} error for ${event}:`, error);
      }
    };
    await Promise.all([
      ...handlers.map((handler) => run('Handler', () => handler(payload))),
      ...anyHandlers.map((handler) => run('Any-handler', () => handler(event, payload))),
    ]);
    log.debug(`[EventBus] Emitted: ${event} (${handlers.length} handlers, ${anyHandlers.length} any-handlers)`);
  }

  dispose(): void {
    if (this.#isDisposed) return;
    log.debug(`[EventBus] Disposing for workspace: ${this.getWorkspaceId()}`);
    this.#isDisposed = true;
    this.#handlers.clear();
    this.#anyHandlers.clear();
  }
}
