import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';

/** Prompts cite the docs as "~/.velto/docs/...", so they stay there when `VELTO_CONFIG_DIR` is set. */
export const DOCS_DIR: string = join(homedir(), '.velto', 'docs');

let bundledDocs: Record<string, string> | undefined;
let initialized = false;

/** Reads the guides that ship with the application, by file name. */
export function loadBundledDocs(): Record<string, string> {
  const folder = getBundledAssetsDir('docs') ?? join(process.cwd(), 'resources', 'docs');
  const docs: Record<string, string> = {};
  for (const name of listNames(folder)) {
    try {
      docs[name] = readFileSync(join(folder, name), 'utf8');
    } catch (error) {
      console.error(`[docs] Failed to load ${name}:`, error);
    }
  }
  return docs;
}

export function getBundledDocs(): Record<string, string> {
  return (bundledDocs ??= loadBundledDocs());
}

/** Copies the guides to where agents read them, once per process. */
export function initializeDocs(): void {
  if (initialized) return;
  initialized = true;
  mkdirSync(DOCS_DIR, { recursive: true });
  const docs = Object.entries(getBundledDocs());
  for (const [name, text] of docs) {
    const file = join(DOCS_DIR, name);
    // Each write waits for the disk, and a start has other things to ask of it.
    if (!holds(file, text)) atomicWriteFileSync(file, text);
  }
  debug(`[docs] Synced ${docs.length} docs`);
}

function holds(file: string, text: string): boolean {
  return attempt(() => readFileSync(file, 'utf8') === text, false);
}

function listNames(folder: string): string[] {
  try {
    return existsSync(folder) ? readdirSync(folder) : [];
  } catch {
    console.warn(`[docs] Could not read assets dir: ${folder}`);
    return [];
  }
}
