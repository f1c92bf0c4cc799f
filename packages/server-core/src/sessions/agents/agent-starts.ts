import { setTimeout as wait } from 'node:timers/promises';

const POLL_MS = 2;
/** A steady flow of messages must not keep an agent from its work. */
const PATIENCE_MS = 200;

/**
 * The order in which agents get to work. Starting an agent's program holds up the whole process for a moment, so
 * messages that are just being accepted go first, and agents start one after another.
 */
export class AgentStarts {
  #accepting = 0;
  #last: Promise<void> = Promise.resolve();

  async letPass(acceptance: Promise<void>): Promise<void> {
    this.#accepting++;
    try {
      await acceptance;
    } finally {
      this.#accepting--;
    }
  }

  next(): Promise<void> {
    this.#last = this.#last.then(() => this.#untilQuiet());
    return this.#last;
  }

  async #untilQuiet(): Promise<void> {
    const end = Date.now() + PATIENCE_MS;
    do await wait(POLL_MS);
    while (this.#accepting > 0 && Date.now() < end);
  }
}
