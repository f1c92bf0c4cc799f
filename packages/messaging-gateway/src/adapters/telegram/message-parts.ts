import { setTimeout as sleep } from 'node:timers/promises';
import type { Message } from 'grammy/types';

/** They come right after each other. */
const PAUSE_MS = 1000;

/**
 * Puts together what Telegram sends as several messages: the files of an album, the pieces of a long text. An agent would
 * begin with the first before it has seen the others.
 */
export class MessageParts {
  readonly #unfinished = new Map<string, Message[]>();

  isExpecting(id: string): boolean {
    return this.#unfinished.has(id);
  }

  /** Gives all parts once no more come; nothing for a part that joins an earlier one. */
  take(id: string, part: Message): Promise<Message[]> | undefined {
    const earlier = this.#unfinished.get(id);
    if (earlier) return void earlier.push(part);
    const parts = [part];
    this.#unfinished.set(id, parts);
    return this.#finish(id, parts);
  }

  async #finish(id: string, parts: Message[]): Promise<Message[]> {
    for (let count = 0; count < parts.length;) {
      count = parts.length;
      await sleep(PAUSE_MS);
    }
    this.#unfinished.delete(id);
    return parts;
  }
}
