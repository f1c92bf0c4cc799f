import { stampOfFile } from '@velto/shared/utils/disk/files';

/** What was read from files, for as long as they stay as they are. */
export class FileCache<T> {
  readonly #entries = new Map<string, { stamp: string; value: T }>();

  get(key: string, paths: (string | undefined)[], read: () => T): T {
    const stamp = paths.map((path) => path && stampOfFile(path)).join();
    const known = this.#entries.get(key);
    if (known?.stamp === stamp) return known.value;
    const value = read();
    this.#entries.set(key, { stamp, value });
    return value;
  }
}
