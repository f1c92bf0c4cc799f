import type { Unsubscribe } from './types.ts';

type Listener = (...args: never[]) => unknown;

/** Listeners by event name; what they return comes back to the caller of `emit`. */
export class Emitter<Events extends { [K in keyof Events]: unknown[] }> {
  readonly #listeners = new Map<keyof Events, Set<Listener>>();
  readonly #report: (error: unknown) => void;

  constructor(report: (error: unknown) => void) {
    this.#report = report;
  }

  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => unknown): Unsubscribe {
    const listeners = this.#listeners.get(event) ?? new Set<Listener>();
    this.#listeners.set(event, listeners);
    // A wrapper of its own, so that registering one function twice gives two subscriptions.
    const own = (...args: Events[E]) => listener(...args);
    listeners.add(own);
    return () => listeners.delete(own);
  }

  has(event: keyof Events): boolean {
    return (this.#listeners.get(event)?.size ?? 0) > 0;
  }

  /** One failing listener keeps no other from running. */
  emit<E extends keyof Events>(event: E, ...args: Events[E]): unknown[] {
    return [...(this.#listeners.get(event) ?? [])].map((listener) => {
      try {
        const result = (listener as (...values: Events[E]) => unknown)(...args);
        return result instanceof Promise ? result.catch(this.#report) : result;
      } catch (error) {
        this.#report(error);
        return undefined;
      }
    });
  }
}
