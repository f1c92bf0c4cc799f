import { join } from 'node:path';
import { filesIn, type FileQueue } from './file-queue.ts';
import { safeJsonParse } from './files.ts';
import { readForChange } from './read-for-change.ts';

/** A JSON file that is read and changed through the queue of a folder. */
export class QueuedJson {
  readonly path: string;
  readonly #files: FileQueue;

  constructor(folder: string, ...inside: string[]) {
    this.path = join(folder, ...inside);
    this.#files = filesIn(folder);
  }

  exists(): boolean {
    return this.#files.exists(this.path);
  }

  /** Nothing for a file that is missing or damaged. */
  tryRead(): unknown {
    try {
      return safeJsonParse(this.#files.read(this.path) ?? '');
    } catch {
      return undefined;
    }
  }

  /** Nothing for a file that is missing. Throws for a damaged one, so that nothing is ever saved over it. */
  readForChange<T>(isUsable: (stored: unknown) => stored is T): T | undefined {
    return readForChange(this.path, isUsable, (path) => this.#files.read(path));
  }

  write(value: unknown): void {
    this.#files.write(this.path, JSON.stringify(value, null, 2));
  }

  remove(): void {
    this.#files.remove(this.path);
  }
}
