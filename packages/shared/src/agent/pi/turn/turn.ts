import { randomUUID } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import { EventQueue } from '../../backend/event-queue.ts';
import type { AgentEvent } from '../../backend/types.ts';

/** One turn with a queue of its own, so that nothing of a stopped one can reach the next. */
export class Turn {
  readonly id = `turn-${randomUUID()}`;
  readonly #queue = new EventQueue();
  readonly #end = new AbortController();

  constructor() {
    // Every question of a batch of tools listens.
    setMaxListeners(0, this.#end.signal);
  }

  get signal(): AbortSignal {
    return this.#end.signal;
  }

  get isOver(): boolean {
    return this.#end.signal.aborted;
  }

  emit(event: AgentEvent): void {
    if (!this.isOver) this.#queue.enqueue(event);
  }

  /** What is queued is still read; open questions get a no. */
  end(...lastEvents: AgentEvent[]): void {
    for (const event of lastEvents) this.emit(event);
    this.#end.abort();
    this.#queue.complete();
  }

  events(): AsyncGenerator<AgentEvent> {
    return this.#queue.drain();
  }
}
