import { basename, extname } from 'node:path';
import { isDeviceName } from '@velto/core/path-segment';

/** A name that every system can hold. On Windows, what follows a colon would be a hidden part of another file. */
export function toPortableName(name: string): string {
  const portable = name
    // oxlint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001F\u007F]/g, '')
    .replace(/[<>:"|?*]/g, '_')
    .replace(/[. ]+$/, '');
  return isDeviceName(portable) ? `_${portable}` : portable;
}

/** Cuts a name before its extension. Disks count bytes, and a character of many languages has two or three. */
export function shortenFileName(name: string, maxBytes: number): string {
  if (Buffer.byteLength(name) <= maxBytes) return name;
  const extension = cutToBytes(extname(name), maxBytes / 2);
  return cutToBytes(basename(name, extname(name)), maxBytes - Buffer.byteLength(extension)) + extension;
}

function cutToBytes(text: string, limit: number): string {
  const characters = Array.from(text.slice(0, limit));
  while (Buffer.byteLength(characters.join('')) > limit) characters.pop();
  return characters.join('');
}
