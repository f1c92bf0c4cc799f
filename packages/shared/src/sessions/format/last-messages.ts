import { open } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parseMessages } from './jsonl.ts';
import type { StoredMessage } from '../types.ts';

const END_BYTES = 256 * 1024;

/** The messages that stand whole in the last part of a session file, whatever its size. */
export async function readLastMessages(sessionFile: string): Promise<StoredMessage[]> {
  const file = await open(sessionFile);
  try {
    const { size } = await file.stat();
    const length = Math.min(size, END_BYTES);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, size - length);
    // The first line is the header, or cut.
    return parseMessages(buffer.toString('utf8', 0, bytesRead).split('\n').slice(1), dirname(sessionFile));
  } finally {
    await file.close();
  }
}
