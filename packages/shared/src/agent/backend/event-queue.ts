import type { AgentEvent } from './events.ts';

/** Hands events from callbacks to the one generator that reads a turn. */
export class EventQueue<Event = AgentEvent> {
  #events: Event[] = [];
  #wake: (() => void)[] = [];
  #done = false;

  get hasPending() {
    return this.#events.length > 0;
  }

  get isComplete() {
    return this.#done;
  }

  enqueue(event: Event) {
    this.#events.push(event);
    this.#wakeAll();
  }

  complete() {
    this.#done = true;
    this.#wakeAll();
  }

  /** Only after the last turn's reader has ended: a waiting reader is dropped without being woken. */
  reset() {
    this.#events = [];
    this.#wake = [];
    this.#done = false;
  }

  async *drain(): AsyncGenerator<Event> {
    for (;;) {
      while (this.#events.length > 0) yield this.#events.shift() as Event;
      if (this.#done) return;
      await new Promise<void>((resolve) => this.#wake.push(resolve));
    }
  }

  #wakeAll() {
    const waiting = this.#wake;
    this.#wake = [];
    for (const wake of waiting) wake();
  }
}
