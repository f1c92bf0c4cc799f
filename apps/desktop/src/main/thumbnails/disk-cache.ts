/*
 * Keeps one file for each key in a single folder and trims that folder by age. A write makes the
 * folder if need be, moves the finished file into place and now and then prunes; a read goes
 * straight to the file and answers null when that fails.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const MAX_DISK_ENTRIES = 4000;
const WRITES_BETWEEN_PRUNES = 100;

/** Pictures that outlive a run. Nothing here fails: whatever goes wrong only costs a picture made again. */
export class DiskCache {
  readonly #folder: string;
  readonly #maxEntries: number;
  /**
   * Set by the first write and shared by later ones, so the folder is made once. If that fails,
   * this instance writes nothing more.
   */
  #isUsable: Promise<boolean> | undefined;
  #writesSincePrune = 0;

  constructor(folder: string, maxEntries = MAX_DISK_ENTRIES) {
    this.#folder = folder;
    this.#maxEntries = maxEntries;
  }

  read(key: string): Promise<Buffer | null> {
    return readFile(this.#fileOf(key)).catch(() => null);
  }

  async write(key: string, picture: Uint8Array): Promise<void> {
    this.#isUsable ??= mkdir(this.#folder, { recursive: true, mode: 0o700 }).then(
      () => true,
      () => false,
    );
    if (!(await this.#isUsable)) return;
    try {
      // Half a picture under the real name would be served until its file changes.
      const unfinished = join(this.#folder, `${randomUUID()}.tmp`);
      // The random name keeps two writes of one key apart, and a rename within the folder replaces
      // the old picture in one step.
      await writeFile(unfinished, picture);
      await rename(unfinished, this.#fileOf(key));
      if (++this.#writesSincePrune < WRITES_BETWEEN_PRUNES) return;
      this.#writesSincePrune = 0;
      await this.#prune();
    } catch {
      // A full or read-only disk.
    }
  }

  #fileOf(key: string): string {
    // A key may hold slashes or null characters; its hash is a valid file name of fixed length.
    return join(this.#folder, `${createHash('sha256').update(key).digest('hex')}.png`);
  }

  async #prune(): Promise<void> {
    const names = await readdir(this.#folder);
    if (names.length <= this.#maxEntries) return;
    const entries = await Promise.all(
      names.map(async (name) => {
        const path = join(this.#folder, name);
        const info = await stat(path).catch(() => undefined);
        return { path, time: info?.mtimeMs ?? 0 };
      }),
    );
    // With 100 entries and a limit of 40, this takes the 60 oldest. Reading doesn't renew the
    // time, so age counts from the write.
    const oldest = entries.toSorted((a, b) => a.time - b.time).slice(0, -this.#maxEntries);
    await Promise.allSettled(oldest.map(({ path }) => rm(path)));
  }
}
