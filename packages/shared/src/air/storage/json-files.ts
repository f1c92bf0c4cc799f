import { mkdirSync, readdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { atomicWriteFileSync, readJsonFileSync } from '../../utils/files.ts';

/** Nothing for a file that is missing or damaged. */
export function readJson(path: string): unknown {
  try {
    return readJsonFileSync(path);
  } catch {
    return undefined;
  }
}

export function writeJson(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  atomicWriteFileSync(path, JSON.stringify(value, null, 2));
}

/** A missing folder is an empty one; any other failure is thrown. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
