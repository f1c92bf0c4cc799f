import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const MARKS: Readonly<Record<string, string>> = { '␤': '\n', '␍': '\r', '␠': '\u00A0' };

/** The command lines of one of the tables in this folder. */
export function readTable(name: 'allowed' | 'refused' | 'walled'): string[] {
  return readFileSync(join(import.meta.dirname, `${name}.txt`), 'utf8')
    .split('\n')
    .filter((line) => line && !line.startsWith('##'))
    .map((line) => line.replace(/[␤␍␠]/g, (mark) => MARKS[mark]!));
}
