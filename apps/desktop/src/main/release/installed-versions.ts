import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readReleaseRecord } from './release-record.ts';

const VERSION = /^(\d+\.\d+\.\d+)(?:-([\da-z.]+))?$/i;
const inOrder = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true });

/** False for anything that is no version, so a newer one is always fit to name a folder. */
export function isNewer(version: string, than: string): boolean {
  const [, number, preview] = VERSION.exec(version) ?? [];
  const [, otherNumber, otherPreview] = VERSION.exec(than) ?? [];
  if (!number || !otherNumber) return false;
  if (number !== otherNumber) return inOrder(number, otherNumber) > 0;
  return otherPreview !== undefined && (preview === undefined || inOrder(preview, otherPreview) > 0);
}

/**
 * The versions that came as updates, each in a folder of its own: a running application loads modules late, so its
 * files are never replaced. Beside a version lies a note from its start until its first window stands.
 */
export class InstalledVersions {
  readonly #folder: string;

  constructor(configDir: string) {
    this.#folder = join(configDir, 'versions');
  }

  folderOf(version: string): string {
    return join(this.#folder, version);
  }

  has(version: string): boolean {
    return readReleaseRecord(this.folderOf(version))?.version === version;
  }

  /** Its last start showed no window. */
  hasFailed(version: string): boolean {
    return existsSync(this.#noteOf(version));
  }

  /** The newest one after the installed version that starts here. */
  choose(installed: string): string | undefined {
    return this.#newestFirst().find((version) => isNewer(version, installed) && !this.hasFailed(version));
  }

  noteStart(version: string): void {
    writeFileSync(this.#noteOf(version), '');
  }

  clearStartNote(version: string): void {
    rmSync(this.#noteOf(version), { force: true });
  }

  /** Removes what a broken-off update left, and of the older versions all but one to fall back on. */
  async tidy(running: string): Promise<void> {
    const outdated = this.#newestFirst().filter((version) => isNewer(running, version));
    const unfinished = this.#names().filter((name) => name.includes('.new-'));
    for (const name of [...unfinished, ...outdated.slice(1)]) {
      await rm(this.folderOf(name), { recursive: true, force: true });
      this.clearStartNote(name);
    }
  }

  #noteOf(version: string): string {
    return join(this.#folder, `starting-${version}`);
  }

  #names(): string[] {
    return existsSync(this.#folder) ? readdirSync(this.#folder) : [];
  }

  #newestFirst(): string[] {
    const complete = this.#names().filter((name) => this.has(name));
    return complete.toSorted((a, b) => (isNewer(a, b) ? -1 : 1));
  }
}
