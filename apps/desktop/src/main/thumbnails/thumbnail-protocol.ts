import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { getWorkspaceAllowedDirs, validateFilePath } from '@velto/server-core/domain/index';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { mainLog } from '../logger/index.ts';
import type { ImageAnswer, Shell } from '../shell/types.ts';
import { DiskCache } from './disk-cache.ts';
import { ALL_PREVIEWABLE, generateThumbnail, THUMBNAIL_SIZE } from './generate.ts';
import { NewestFirst } from './newest-first.ts';

const MAX_CACHE_ENTRIES = 200;
/** Decoding uses the four threads that also write the chats; two stay free for them. */
const GENERATED_AT_ONCE = 2;
/** Read side by side, hundreds of pictures reach the page in one burst, and it drops frames. */
const READ_AT_ONCE = 1;

/** Small pictures of files, made once and then kept in memory and on the disk. */
export class Thumbnails {
  readonly #memory = new Map<string, { time: number; picture: Buffer }>();
  readonly #decoders = new NewestFirst(GENERATED_AT_ONCE);
  readonly #readers = new NewestFirst(READ_AT_ONCE);
  readonly #disk: DiskCache;
  readonly #allowedFolders: () => string[];

  constructor(disk: DiskCache, allowedFolders: () => string[]) {
    this.#disk = disk;
    this.#allowedFolders = allowedFolders;
  }

  async serve(url: string): Promise<ImageAnswer> {
    try {
      const path = decodeURIComponent(new URL(url).pathname.slice(1));
      if (!isAbsolute(path)) return { status: 400 };
      const data = await this.#find(path);
      return data && { type: 'image/png', data, maxAgeSeconds: 3600 };
    } catch (error) {
      mainLog.error('A thumbnail could not be served:', error);
      return { status: 500 };
    }
  }

  async #find(named: string): Promise<Buffer | null> {
    const extension = named.slice(named.lastIndexOf('.') + 1).toLowerCase();
    if (!ALL_PREVIEWABLE.has(extension)) return null;
    // The text of a chat can name any path.
    const path = await validateFilePath(named, this.#allowedFolders()).catch(() => null);
    const info = path && (await stat(path).catch(() => null));
    if (!info || !info.isFile()) return null;
    const time = info.mtimeMs;
    const known = this.#memory.get(path);
    if (known?.time === time) return known.picture;
    const key = [path, time, THUMBNAIL_SIZE].join('\0');
    const stored = await this.#readers.run(() => this.#disk.read(key));
    const picture = stored ?? (await this.#generate(path, extension, key));
    if (picture) this.#remember(path, time, picture);
    return picture;
  }

  async #generate(path: string, extension: string, key: string): Promise<Buffer | null> {
    const picture = await this.#decoders.run(() => generateThumbnail(path, extension));
    if (picture) void this.#disk.write(key, picture);
    return picture;
  }

  #remember(path: string, time: number, picture: Buffer): void {
    this.#memory.delete(path);
    this.#memory.set(path, { time, picture });
    if (this.#memory.size > MAX_CACHE_ENTRIES) this.#memory.delete(this.#memory.keys().next().value!);
  }
}

/** Before the first window opens: a window is told of our schemes only once. */
export function registerThumbnailHandler(shell: Pick<Shell, 'serveImages'>): void {
  const workspaceFolders = () => getWorkspaces().flatMap(({ id }) => getWorkspaceAllowedDirs(id));
  const thumbnails = new Thumbnails(new DiskCache(join(CONFIG_DIR, 'browser', 'thumbnail-cache')), workspaceFolders);
  shell.serveImages('thumbnail', (url) => thumbnails.serve(url));
}
