import { i18n } from '@velto/shared/i18n/instance';
import { decodeText } from '@velto/shared/utils/content/decode-text';
import { desktopApi } from './desktop-api.ts';

const PART = 2 ** 20;
const MOST_PARTS = 256;

/**
 * For files that are only shown: one message with a table of fifty megabytes stops the window for seconds by its mere
 * arrival. What is to be changed and written back is read at once, since a file can change between two parts.
 */
export async function readBytes(path: string): Promise<Uint8Array<ArrayBuffer>> {
  const parts: Uint8Array<ArrayBuffer>[] = [];
  do {
    if (parts.length === MOST_PARTS) throw new Error(i18n.t('preview.tooLarge'));
    parts.push(await desktopApi().readFileBinary(path, { from: parts.length * PART, length: PART }));
  } while (parts.at(-1)!.length === PART);
  if (parts.length === 1) return parts[0]!;
  const whole = new Uint8Array((parts.length - 1) * PART + parts.at(-1)!.length);
  for (const [index, part] of parts.entries()) whole.set(part, index * PART);
  return whole;
}

export const toText = (bytes: Uint8Array): string => decodeText(bytes, i18n.language);

export const readText = async (path: string): Promise<string> => toText(await readBytes(path));

/** Enough for a glance at a text. */
export const readStart = (path: string): Promise<Uint8Array<ArrayBuffer>> =>
  desktopApi().readFileBinary(path, { from: 0, length: 2 ** 16 });
