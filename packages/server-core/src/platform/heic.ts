import { runThread } from '@velto/session-tools-core/runtime/run-thread';
import type { Unpacked } from './bitmap.ts';

const MOST_PIXELS = 120_000_000;
const PATIENCE_MS = 60_000;

/** A photo of an iPhone, whatever its name: many programs that pass one on call it ".jpg". */
export const isHeic = (file: Uint8Array): boolean =>
  /^ftyp.*?hei[cmsx]/s.test(Buffer.from(file.subarray(4, 40)).toString('latin1'));

/** Takes a second, in which others are served. */
export const unpackHeic = (file: Uint8Array, maxPixels = MOST_PIXELS): Promise<Unpacked> =>
  runThread(new URL('./heic-thread.ts', import.meta.url), { file, maxPixels }, AbortSignal.timeout(PATIENCE_MS));
