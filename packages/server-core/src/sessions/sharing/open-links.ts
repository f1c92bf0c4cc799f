/*
 * Keeps a list of shares on disk and calls the given function on each until it succeeds. A single
 * timer starts a round a minute after construction, and an hour after a share is added or fails to
 * close. As the list is read from the file each time, it outlives a restart.
 */
import { join } from 'node:path';
import { isRecord } from '@velto/shared/utils/is-record';
import { atomicWriteFileSync, readJsonFileSync } from '@velto/shared/utils/disk/files';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { sessionLogger } from '../runtime-hooks.ts';
import type { Share } from './viewer.ts';

const FIRST_TRY_MS = 60_000;
const NEXT_TRY_MS = 3_600_000;

const isShare = (value: unknown): value is Share => isRecord(value) && typeof value.sharedId === 'string';

/** Links to sessions that are gone, while the service could not be reached. Nothing else remembers them. */
export class OpenLinks {
  readonly #file = join(CONFIG_DIR, 'open-links.json');
  readonly #close: (share: Share) => Promise<void>;
  #timer: NodeJS.Timeout | undefined;

  constructor(close: (share: Share) => Promise<void>) {
    this.#close = close;
    this.#tryLater(FIRST_TRY_MS);
  }

  add(share: Share): void {
    this.#write([...this.#read(), share]);
    this.#tryLater(NEXT_TRY_MS);
  }

  async closeAll(): Promise<void> {
    for (const share of this.#read()) {
      try {
        await this.#close(share);
        // Reads the list again, because `add` may have stored a share during the wait, and writing
        // back the older list would lose it.
        this.#write(this.#read().filter(({ sharedId }) => sharedId !== share.sharedId));
      } catch (error) {
        sessionLogger().warn(`The link ${share.sharedUrl ?? share.sharedId} is still open:`, error);
        this.#tryLater(NEXT_TRY_MS);
      }
    }
  }

  #tryLater(delay: number): void {
    clearTimeout(this.#timer);
    // `unref` keeps a waiting timer from holding the process open.
    this.#timer = setTimeout(() => void this.closeAll(), delay).unref();
  }

  #read(): Share[] {
    try {
      const stored: unknown = readJsonFileSync(this.#file);
      return Array.isArray(stored) ? stored.filter(isShare) : [];
    } catch {
      // Mostly there is none.
      return [];
    }
  }

  #write(shares: Share[]): void {
    atomicWriteFileSync(this.#file, JSON.stringify(shares));
  }
}
