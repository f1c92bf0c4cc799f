import { appendFileSync, closeSync, fstatSync, openSync, readFileSync, readSync } from 'node:fs';
import { isRecord } from '../is-record.ts';

const LINE_FEED = 0x0a;

/** After a crash the last line can be cut off; what is appended must not be joined to it, or both would be lost. */
export function appendLinesSync(path: string, lines: readonly string[]): void {
  const file = openSync(path, 'a+');
  try {
    appendFileSync(file, `${endsInLineFeed(file) ? '' : '\n'}${joinLines(lines)}`);
  } finally {
    closeSync(file);
  }
}

export const appendJsonLineSync = (path: string, record: object): void =>
  appendLinesSync(path, [JSON.stringify(record)]);

export const joinLines = (lines: readonly string[]): string => lines.map((line) => `${line}\n`).join('');

function endsInLineFeed(file: number): boolean {
  const { size } = fstatSync(file);
  if (size === 0) return true;
  const last = Buffer.alloc(1);
  readSync(file, last, 0, 1, size - 1);
  return last[0] === LINE_FEED;
}

export function parseJsonLine(line: string): Record<string, unknown> | undefined {
  try {
    const record: unknown = JSON.parse(line);
    return isRecord(record) ? record : undefined;
  } catch {
    return undefined;
  }
}

/** The file's text, split at its line feeds. Made whole first, that text costs several times as much as its lines do. */
export function readLinesSync(path: string): string[] {
  const bytes = readFileSync(path);
  const lines: string[] = [];
  for (let start = 0, end = 0; end >= 0; start = end + 1) {
    end = bytes.indexOf(LINE_FEED, start);
    lines.push(bytes.toString('utf8', start, end < 0 ? bytes.length : end));
  }
  return lines;
}

/** The records of a log, without the lines that hold none. A missing file has no records; any other failure is thrown. */
export function readJsonLinesSync(path: string): Record<string, unknown>[] {
  try {
    return readLinesSync(path)
      .map(parseJsonLine)
      .filter((record) => record !== undefined);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
