import { isRecord } from '@velto/shared/utils/is-record';
import { fileNameOf } from '../../preview/classify-file.ts';
import { linkedFile } from '../links.ts';

export interface BlockFile {
  src: string;
  label: string;
}

/** The files on this machine that a block names, by `src` or as `items`. Drawing a block reads them unasked. */
export function filesOf(block: unknown): BlockFile[] {
  if (!isRecord(block)) return [];
  const items: unknown[] = Array.isArray(block.items) ? block.items : [block];
  return items.filter(isRecord).flatMap(({ src, label }) => {
    if (typeof src !== 'string' || !linkedFile(src)) return [];
    return { src, label: typeof label === 'string' ? label : fileNameOf(src) };
  });
}
