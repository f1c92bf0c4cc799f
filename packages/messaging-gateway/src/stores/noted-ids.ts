/*
 * Holds a set of ids in memory, loaded at construction, and writes it to disk in the background
 * after each change.
 */
import { z } from 'zod';
import { JsonFile, type StoreOptions } from './json-file.ts';

/** What the gateway has to know again after a crash. */
export class NotedIds {
  readonly #file: JsonFile<string[]>;
  readonly #ids: Set<string>;

  constructor(name: string, options: Omit<StoreOptions, 'legacyStorageDir'>) {
    this.#file = new JsonFile(`${name}.json`, name, z.array(z.string()), options);
    this.#ids = new Set(this.#file.read([]));
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  add(id: string): void {
    if (this.#ids.has(id)) return;
    this.#ids.add(id);
    this.#file.writeSoon([...this.#ids]);
  }

  delete(id: string): void {
    // `Set.delete` tells whether the id was there, so an unknown one causes no write.
    if (this.#ids.delete(id)) this.#file.writeSoon([...this.#ids]);
  }
}
