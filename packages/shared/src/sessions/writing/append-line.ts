import { open } from 'node:fs/promises';

const LINE_FEED = 0x0a;

/** Adds a line and flushes it to the disk. False for a file whose last line is cut: the two would become one. */
export async function appendLine(path: string, line: string): Promise<boolean> {
  const file = await open(path, 'r+');
  try {
    const { size } = await file.stat();
    const { buffer: last } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1));
    if (last[0] !== LINE_FEED) return false;
    const bytes = Buffer.from(`${line}\n`);
    const { bytesWritten } = await file.write(bytes, 0, bytes.length, size);
    if (bytesWritten < bytes.length) {
      await file.truncate(size);
      return false;
    }
    await file.datasync();
    return true;
  } finally {
    await file.close();
  }
}
