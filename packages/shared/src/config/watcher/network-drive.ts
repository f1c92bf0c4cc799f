import { statfsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';

/** As Linux numbers them: NFS, SMB in its three versions, 9P, AFS, Ceph, and FUSE, behind which there may be any. */
const NETWORK_TYPES = [0x6969, 0x517b, 0xfe534d42, 0xff534d42, 0x01021997, 0x5346414f, 0x00c36400, 0x65735546];

/** No system tells what other computers write on such a drive, so it has to be looked at. */
export const isOnNetwork = (path: string): boolean =>
  process.platform === 'linux'
    ? NETWORK_TYPES.includes(attempt(() => statfsSync(path).type, 0) >>> 0)
    : /^(?:\/Volumes\/|\\\\)/.test(path);

/** The files of chats as they were at the last look. */
export class SeenSessions {
  readonly #folder: string;
  #stamps: Map<string, string> | undefined;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** The ids of chats that are new, gone or different; none at the first look. */
  async findChanges(): Promise<string[]> {
    const before = this.#stamps;
    const now = new Map<string, string>();
    for (const id of await readdir(this.#folder).catch(() => [])) {
      // One after the other: there may be thousands, and others need the drive too.
      const stats = await stat(join(this.#folder, id, 'session.jsonl')).catch(() => undefined);
      if (stats) now.set(id, `${stats.ino} ${stats.mtimeMs} ${stats.size}`);
    }
    this.#stamps = now;
    if (!before) return [];
    return [...new Set([...before.keys(), ...now.keys()])].filter((id) => before.get(id) !== now.get(id));
  }
}
