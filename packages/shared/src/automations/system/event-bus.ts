import { createLogger } from '../../utils/debug.ts';
import type { AutomationEvent } from '../constants.ts';
import { type AutomationEventPayload, isAgentEvent } from '../events.ts';
import { MinuteBudget } from './minute-budget.ts';

const log = createLogger('event-bus');

const EXTERNAL_RATE_LIMIT = 300;
const SCHEDULER_RATE_LIMIT = 60;
const AGENT_RATE_LIMIT = 600;
const APP_RATE_LIMIT = 10;

export type AnyEventHandler = (event: AutomationEvent, payload: AutomationEventPayload) => void | Promise<void>;

export function getRateLimit(event: string): number {
  if (event === 'ExternalEvent') return EXTERNAL_RATE_LIMIT;
  if (event === 'SchedulerTick') return SCHEDULER_RATE_LIMIT;
  return isAgentEvent(event) ? AGENT_RATE_LIMIT : APP_RATE_LIMIT;
}

export function rateKey(event: string, payload: AutomationEventPayload): string {
  const owner = event === 'ExternalEvent' ? payload.trigger : payload.sessionId;
  return `${event}::${typeof owner === 'string' ? owner : '-'}`;
}

/** Carries the events of one workspace. Its limits end the loop of an action that sets off its own event. */
export class WorkspaceEventBus {
  readonly #handlers = new Set<AnyEventHandler>();
  readonly #budget = new MinuteBudget((key, dropped) =>
    log.warn(`[EventBus] Rate limit: dropped ${dropped} ${key.split('::')[0]} events in the last minute (${key})`),
  );
  #isDisposed = false;

  /** Answers the function that ends the subscription. */
  onAny(handler: AnyEventHandler): () => void {
    this.#handlers.add(handler);
    return () => this.#handlers.delete(handler);
  }

  /** Settles when every handler has finished; never fails. */
  async emit(event: AutomationEvent, payload: AutomationEventPayload): Promise<void> {
    if (this.#isDisposed) return log.warn(`[EventBus] Attempted to emit after disposal: ${event}`);
    const key = rateKey(event, payload);
    const limit = getRateLimit(event);
    const answer = this.#budget.take(key, limit);
    if (answer === 'first-refusal') {
      log.warn(`[EventBus] Rate limit reached: ${event} hit ${limit}/min for ${key}, dropping until the window resets`);
    }
    if (answer !== 'granted') return;
    const run = async (handler: AnyEventHandler) => {
      try {
        await handler(event, payload);
      } catch (error) {
        log.error(`[EventBus] Any-handler error for ${event}:`, error);
      }
    };
    await Promise.all([...this.#handlers].map(run));
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#handlers.clear();
  }
}
