import { z } from 'zod';
import { JsonFile, type StoreOptions } from './json-file.ts';

/**
 * The bindings whose chats wait for something, by id. A quit tells them that it won't come; of a crash they would never
 * hear, unless the next start knew them.
 */
export class WaitingChats {
  readonly #file: JsonFile<string[]>;
  readonly #ids: Set<string>;

  constructor(name: string, options: Omit<StoreOptions, 'legacyStorageDir'>) {
    this.#file = new JsonFile(`${name}.json`, name, z.array(z.string()), options);
    this.#ids = new Set(this.#file.read([]));
  }

  has(bindingId: string): boolean {
    return this.#ids.has(bindingId);
  }

  set(bindingId: string, isWaiting: boolean): void {
    if (this.#ids.has(bindingId) === isWaiting) return;
    if (isWaiting) this.#ids.add(bindingId);
    else this.#ids.delete(bindingId);
    this.#file.writeSoon([...this.#ids]);
  }
}
