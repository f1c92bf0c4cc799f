import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Puts together what a platform sends as several messages: the files of an album, the pieces of a long text. An agent
 * would begin with the first before it has seen the others.
 */
export class MessageParts<Part> {
  readonly #pauseMs: number;
  readonly #unfinished = new Map<string, Part[]>();

  /** After such a pause no more come. */
  constructor(pauseMs: number) {
    this.#pauseMs = pauseMs;
  }

  isExpecting(id: string): boolean {
    return this.#unfinished.has(id);
  }

  /** Gives all parts once no more come; nothing for a part that joins an earlier one. */
  take(id: string, part: Part): Promise<Part[]> | undefined {
    const earlier = this.#unfinished.get(id);
    if (earlier) return void earlier.push(part);
    const parts = [part];
    this.#unfinished.set(id, parts);
    return this.#finish(id, parts);
  }

  async #finish(id: string, parts: Part[]): Promise<Part[]> {
    for (let count = 0; count < parts.length;) {
      count = parts.length;
      await sleep(this.#pauseMs);
    }
    this.#unfinished.delete(id);
    return parts;
  }
}
