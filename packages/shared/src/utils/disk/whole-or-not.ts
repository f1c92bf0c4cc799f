import { existsSync, rmSync } from 'node:fs';
import { untilWritten } from './awaited-writes.ts';
import { SavedElsewhere } from './save-over.ts';

/**
 * For a thing that is made of several files, or with a chat of its own. Whoever is told that a full drive could not take
 * it must not find half of it.
 */
export async function wholeOrNot<T>(folder: string, make: () => T | Promise<T>): Promise<T> {
  const isNew = !existsSync(folder);
  try {
    return await untilWritten(make);
  } catch (error) {
    // What is still being written there ends within a moment.
    if (isNew && !(error instanceof SavedElsewhere))
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 20 });
    throw error;
  }
}
