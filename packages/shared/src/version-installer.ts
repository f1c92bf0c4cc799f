import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { assertSafeDownloadUrl, type ReleaseFile } from './version-manifest.ts';

interface InstallOptions {
  signal?: AbortSignal;
  /** Gets the share that has arrived, from 0 to 1. */
  onProgress?: (share: number) => void;
}

/**
 * Downloads a release and unpacks it into a new folder. The folder appears complete or not at all, nothing in the
 * archive is touched before it is known to be the one that the manifest names, and nothing in it is run.
 */
export async function installVersion(file: ReleaseFile, folder: string, options: InstallOptions = {}): Promise<void> {
  if (existsSync(folder)) throw new Error(`There is something at ${folder} already`);
  assertSafeDownloadUrl(file.url);
  await mkdir(dirname(folder), { recursive: true });
  const work = await mkdtemp(`${folder}.new-`);
  try {
    const archive = join(work, 'archive');
    const unpacked = join(work, 'unpacked');
    await download(file, archive, options);
    await mkdir(unpacked);
    // Every supported system has it; it refuses paths that lead out of the folder.
    await promisify(execFile)('tar', ['-xf', archive, '-C', unpacked], { signal: options.signal });
    await rename(unpacked, folder);
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

async function download({ url, size, sha256 }: ReleaseFile, path: string, options: InstallOptions): Promise<void> {
  const { signal, onProgress } = options;
  const response = await fetch(url, { signal });
  if (!response.ok || !response.body) throw new Error(`${url} answered ${response.status}`);
  const hash = createHash('sha256');
  let received = 0;
  const check = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      received += chunk.length;
      hash.update(chunk);
      onProgress?.(Math.min(received / size, 1));
      done(received > size ? new Error('The download is larger than announced') : null, chunk);
    },
  });
  await pipeline(response.body, check, createWriteStream(path), { signal });
  if (hash.digest('hex') !== sha256) throw new Error('The download is not the file that was announced');
}
