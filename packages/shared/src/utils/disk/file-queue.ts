import { accessSync, constants, existsSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { makeFolder } from './make-folder.ts';
import { isAwaited, noteWrite } from './awaited-writes.ts';
import { noteRemoved } from './file-changes.ts';
import { createFile, stampOfFile } from './files.ts';
import { namesIn } from './names-in.ts';
import { noteRead, noteSaved, readInStep } from './read-in-step.ts';
import { type Origin, saveOver, saveOverSync, underFileLock } from './save-over.ts';
import { finishBeforeEnd } from './unfinished-work.ts';
import { unwritten } from './unwritten.ts';
import { noteOwnWrite } from './watched-files.ts';

interface Change {
  text: string | null;
  number: number;
  origin: Origin;
}

interface Batch {
  /** By path, in the order of the changes. */
  changes: Map<string, Change>;
  isWriting: boolean;
  written: Promise<void>;
}

/**
 * Files that belong together. The readers of `files.ts` see each change at once. It reaches the disk while others are
 * served, in the order of the changes, and those that come during a write share the next one. When one can't be
 * written, it is taken back with all that wait, since they may build on it.
 */
export class FileQueue {
  readonly #batches: Batch[] = [];

  write(path: string, text: string): void {
    const folder = dirname(path);
    makeFolder(folder);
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

  #change(path: string, text: string | null): void {
    const last = this.#batches.at(-1);
    const { changes, written } = last && !last.isWriting ? last : this.#open();
    const origin = changes.has(path) ? changes.get(path)!.origin : readInStep(path);
    const change = { text, number: ++changeCount, origin };
    noteSaved(path, text);
    // To the end: it may speak of what was changed since.
    changes.delete(path);
    changes.set(path, change);
    unwritten.set(path, change);
    noteWrite(written);
  }

  #open(condition?: Promise<void>): Batch {
    const previous = this.written();
    const batch: Batch = { changes: new Map(), isWriting: false, written: previous };
    this.#batches.push(batch);
    batch.written = finishBeforeEnd(this.#write(batch, previous, condition));
    return batch;
  }

  async #write(batch: Batch, previous: Promise<void>, condition?: Promise<void>): Promise<void> {
    const { changes } = batch;
    try {
      await previous;
      await condition;
      batch.isWriting = true;
      for (const [path, change] of changes) {
        if (change.text === null) {
          await rm(path, { force: true });
          noteRemoved(path);
        } else await saveOver(path, change.text, change.origin);
        forget(path, change);
      }
    } finally {
      for (const [path, change] of changes) forget(path, change);
      this.#batches.splice(this.#batches.indexOf(batch), 1);
    }
  }
}

function forget(path: string, change: Change): void {
  if (unwritten.get(path) === change) unwritten.delete(path);
}

let changeCount = 0;
const queues = new Map<string, FileQueue>();

/** The one queue of a file, or of all files in a folder. */
export function filesIn(path: string): FileQueue {
  const queue = queues.get(path) ?? new FileQueue();
  queues.set(path, queue);
  return queue;
}

export function fileExists(path: string): boolean {
  const coming = unwritten.get(path);
  return coming ? coming.text !== null : existsSync(path);
}

/** What lies in a folder, or will in a moment; nothing in one that is missing. */
export function filesBelow(folder: string): string[] {
  const names = new Set(namesIn(folder));
  for (const [path, { text }] of unwritten) {
    if (dirname(path) !== folder) continue;
    if (text === null) names.delete(basename(path));
    else names.add(basename(path));
  }
  return [...names];
}

/**
 * Replaces the file, or makes it. Where an answer waits for the disk, others are served meanwhile; the file's readers
 * are then those of `files.ts`.
 */
export function saveTextFile(path: string, text: string): void {
  noteOwnWrite(path, text);
  if (!unwritten.has(path) && !isAwaited()) noteSaved(path, saveOverSync(path, text, readInStep(path)));
  else if (unwritten.has(path) || existsSync(path) || !tryCreate(path, text)) filesIn(path).write(path, text);
}

/** A new file has to be there for whoever lists its folder. False when another computer has made it meanwhile. */
function tryCreate(path: string, text: string): boolean {
  noteRead(path, null);
  const created = underFileLock(path, () => !existsSync(path) && createFile(path, text));
  if (created === false) return false;
  // It can be changed again in this step.
  noteSaved(path, text);
  noteWrite(orTakeAway(path, created));
  return true;
}

/** Whoever is told that a thing could not be made must not find it there. */
async function orTakeAway(path: string, created: Promise<void>): Promise<void> {
  const stamp = stampOfFile(path);
  try {
    await created;
  } catch (error) {
    if (stampOfFile(path) === stamp) rmSync(path, { force: true });
    throw error;
  }
}
