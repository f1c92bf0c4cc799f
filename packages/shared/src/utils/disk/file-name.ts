import { basename, extname } from 'node:path';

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
