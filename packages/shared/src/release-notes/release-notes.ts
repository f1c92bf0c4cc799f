import { mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';
import { atomicWriteFileSync } from '../utils/disk/files.ts';
import { getBundledAssetsDir } from '../utils/paths.ts';

/** Always in the home folder: the notes belong to the installed application, not to a configuration. */
export const RELEASE_NOTES_DIR: string = join(homedir(), '.velto', 'release-notes');
export const MAX_DISPLAY_NOTES = 10;

const NOTE_NAME = /^(\d+)\.(\d+)\.(\d+)\.md$/;

interface ReleaseNotesFolders {
  /** The notes that ship with the application; undefined when they can't be found. */
  findBundled: () => string | undefined;
  user: string;
}

/** One markdown text for each released version, named by it. Read once. */
export class ReleaseNotes {
  readonly #folders: ReleaseNotesFolders;
  #notes: ReadonlyMap<string, string> | undefined;
  #isInitialized = false;

  constructor(folders: ReleaseNotesFolders) {
    this.#folders = folders;
  }

  /** By file name. */
  get notes(): ReadonlyMap<string, string> {
    return (this.#notes ??= readNotes(this.#folders.findBundled() ?? this.#folders.user));
  }

  /** Copies the notes into the user's folder and removes those of versions that no longer ship. */
  initialize(): void {
    if (this.#isInitialized) return;
    this.#isInitialized = true;
    const { findBundled, user } = this.#folders;
    mkdirSync(user, { recursive: true });
    if (findBundled()) removeOtherNotes(user, this.notes);
    for (const [name, text] of this.notes) atomicWriteFileSync(join(user, name), text);
    debug(`[release-notes] Synced ${this.notes.size} release notes`);
  }

  /** The latest notes as one text, newest first. */
  combine(): string {
    return this.#sortNewestFirst()
      .slice(0, MAX_DISPLAY_NOTES)
      .map((name) => this.notes.get(name)!.trim())
      .join('\n\n---\n\n');
  }

  get latestVersion(): string | undefined {
    return this.#sortNewestFirst()[0]?.replace(/\.md$/, '');
  }

  /** By number, not by text: 0.47.1 is newer than 0.9.0. */
  #sortNewestFirst(): string[] {
    const read = (name: string) => NOTE_NAME.exec(name)!.slice(1).map(Number) as [number, number, number];
    return [...this.notes.keys()].toSorted((a, b) => {
      const [x, y] = [read(a), read(b)];
      return y[0] - x[0] || y[1] - x[1] || y[2] - x[2];
    });
  }
}

const releaseNotes = new ReleaseNotes({
  findBundled: () => getBundledAssetsDir('release-notes'),
  user: RELEASE_NOTES_DIR,
});

export function loadBundledReleaseNotes(): Map<string, string> {
  return readNotes(getBundledAssetsDir('release-notes') ?? RELEASE_NOTES_DIR);
}

export function getBundledReleaseNotes(): ReadonlyMap<string, string> {
  return releaseNotes.notes;
}

/** For the start of the application; later calls do nothing. */
export function initializeReleaseNotes(): void {
  releaseNotes.initialize();
}

export function getCombinedReleaseNotes(): string {
  return releaseNotes.combine();
}

export function getLatestReleaseVersion(): string | undefined {
  return releaseNotes.latestVersion;
}

function readNotes(folder: string): Map<string, string> {
  const notes = new Map<string, string>();
  for (const name of listNotes(folder)) {
    try {
      notes.set(name, readFileSync(join(folder, name), 'utf8'));
    } catch (error) {
      console.error(`[release-notes] Failed to load ${name}:`, error);
    }
  }
  return notes;
}

function listNotes(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => NOTE_NAME.test(name));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.warn(`[release-notes] Could not read release notes dir: ${folder}`);
    }
    return [];
  }
}

function removeOtherNotes(folder: string, notes: ReadonlyMap<string, string>): void {
  for (const name of readdirSync(folder)) {
    if (!name.endsWith('.md') || notes.has(name)) continue;
    try {
      rmSync(join(folder, name));
    } catch (error) {
      debug(`[release-notes] Failed to remove ${name}:`, error);
    }
  }
}
