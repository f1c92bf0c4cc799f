import { shortenFileName } from '@velto/shared/utils/disk/file-name';

/** An id before the name and an ending after it must still fit into the 255 bytes that disks allow. */
const MAX_BYTES = 200;

/** Makes a name that a user chose safe as the name of a file on every system. */
export function sanitizeFilename(name: string): string {
  const safe = name
    .replace(/[\\/<>:"|?*]/g, '_')
    // oxlint-disable-next-line no-control-regex
    .replace(/[\0-\x1f]/g, '')
    .replace(/\.{2,}/g, '.')
    .replace(/^[.\s]+|[.\s]+$/g, '');
  return shortenFileName(safe, MAX_BYTES) || 'unnamed';
}

/** Few programs on Windows open a path of 260 characters, and the text that models read has one more ending. */
const LONGEST_PATH = 250;
const SHORTEST_NAME = 60;

/** A name that the user's programs can open in that folder. */
export function fitIntoFolder(name: string, folder: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return name;
  return shortenFileName(name, Math.max(LONGEST_PATH - folder.length, SHORTEST_NAME));
}
