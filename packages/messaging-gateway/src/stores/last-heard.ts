/*
 * Keeps the latest timestamp for each channel in memory and has every advance written in the
 * background.
 */
import { z } from 'zod';
import { JsonFile, type StoreOptions } from './json-file.ts';

/** By channel, when the last message was written that has reached us. */
export class LastHeard {
  readonly #file: JsonFile<Record<string, number>>;
  readonly #times: Record<string, number>;

  constructor(options: Omit<StoreOptions, 'legacyStorageDir'>) {
    this.#file = new JsonFile('last-heard.json', 'last-heard', z.record(z.string(), z.number()), options);
    this.#times = { ...this.#file.read({}) };
  }

  get(channelId: string): number | undefined {
    return this.#times[channelId];
  }

  note(channelId: string, timestamp: number): void {
    // Messages can arrive out of order: after 200, a 150 is ignored. An unknown channel counts as
    // 0.
    if (timestamp <= (this.#times[channelId] ?? 0)) return;
    this.#times[channelId] = timestamp;
    this.#file.writeSoon({ ...this.#times });
  }
}
