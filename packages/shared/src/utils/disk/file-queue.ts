import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { atomicWriteFile, readTextFile } from './files.ts';
import { namesIn } from './names-in.ts';
import { finishBeforeEnd } from './unfinished-work.ts';

interface Batch {
  /** By path, in the order of the changes; `null` removes the file. */
  texts: Map<string, string | null>;
  isWriting: boolean;
  written: Promise<void>;
}

/**
 * Files that belong together. Who reads them here sees each change at once. It reaches the disk while others are served,
 * in the order of the changes, and those that come during a write share the next one. When one can't be written, it is
 * taken back with all that wait, since they may build on it.
 */
export class FileQueue {
  readonly #batches: Batch[] = [];

  /** Nothing for a file that is missing; any other failure is thrown. */
  read(path: string): string | undefined {
    const changed = this.#lastChange(path);
    return changed === undefined ? readTextFile(path) : (changed ?? undefined);
  }

  exists(path: string): boolean {
    const changed = this.#lastChange(path);
    return changed === undefined ? existsSync(path) : changed !== null;
  }

  /** What lies in a folder; nothing in one that is missing. */
  names(folder: string): string[] {
    const names = new Set(namesIn(folder));
    for (const [path, text] of this.#batches.flatMap(({ texts }) => [...texts])) {
      if (dirname(path) !== folder) continue;
      if (text === null) names.delete(basename(path));
      else names.add(basename(path));
    }
    return [...names];
  }

  write(path: string, text: string): void {
    const folder = dirname(path);
    mkdirSync(folder, { recursive: true });
    // What is plain now is told now.
    accessSync(folder, constants.W_OK);
    this.#change(path, text);
  }

  remove(path: string): void {
    this.#change(path, null);
  }

  /** Settles when all that was changed until now is on the disk; rejects when it is not. */
  written(): Promise<void> {
    return this.#batches.at(-1)?.written ?? Promise.resolve();
  }

  /** What is changed from now on is written after `condition`, and taken back when that rejects. */
  holdUntil(condition: Promise<void>): void {
    this.#open(condition);
  }

  #lastChange(path: string): string | null | undefined {
    return this.#batches.findLast(({ texts }) => texts.has(path))?.texts.get(path);
  }

  #change(path: string, text: string | null): void {
    const last = this.#batches.at(-1);
    const { texts } = last && !last.isWriting ? last : this.#open();
    // To the end: it may speak of what was changed since.
    texts.delete(path);
    texts.set(path, text);
  }

  #open(condition?: Promise<void>): Batch {
    const previous = this.written();
    const batch: Batch = { texts: new Map(), isWriting: false, written: previous };
    this.#batches.push(batch);
    batch.written = finishBeforeEnd(this.#write(batch, previous, condition));
    return batch;
  }

  async #write(batch: Batch, previous: Promise<void>, condition?: Promise<void>): Promise<void> {
    const { texts } = batch;
    try {
      await previous;
      await condition;
      batch.isWriting = true;
      for (const [path, text] of texts) {
        if (text === null) await rm(path, { force: true });
        else await atomicWriteFile(path, text);
        texts.delete(path);
      }
    } finally {
      this.#batches.splice(this.#batches.indexOf(batch), 1);
    }
  }
}

const queues = new Map<string, FileQueue>();

/** The one queue of all files in a folder, and in those below it. */
export function filesIn(folder: string): FileQueue {
  const queue = queues.get(folder) ?? new FileQueue();
  queues.set(folder, queue);
  return queue;
}
