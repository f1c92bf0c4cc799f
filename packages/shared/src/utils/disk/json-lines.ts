import { appendFileSync, closeSync, fstatSync, openSync, readSync, truncateSync } from 'node:fs';
import { isRecord } from '../is-record.ts';

const LINE_FEED = 0x0a;
const CHUNK_BYTES = 2 ** 18;

/** After a crash the last line can be cut off; what is appended must not be joined to it, or both would be lost. */
export function appendLinesSync(path: string, lines: readonly string[]): void {
  const file = openSync(path, 'a+');
  const { size } = fstatSync(file);
  try {
    appendFileSync(file, `${endsInLineFeed(file, size) ? '' : '\n'}${joinLines(lines)}`);
  } catch (error) {
    // A nearly full drive takes a part of them, which would stand there twice once the caller tries again.
    truncateSync(path, size);
    throw error;
  } finally {
    closeSync(file);
  }
}

export const appendJsonLineSync = (path: string, record: object): void =>
  appendLinesSync(path, [JSON.stringify(record)]);

export const joinLines = (lines: readonly string[]): string => lines.map((line) => `${line}\n`).join('');

function endsInLineFeed(file: number, size: number): boolean {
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

/** The file's text, split at its line feeds. Read whole, a long file costs several times as much as its lines do. */
export function* readLines(path: string): Generator<string> {
  const file = openSync(path, 'r');
  const chunk = Buffer.allocUnsafe(CHUNK_BYTES);
  let begun: Buffer[] = [];
  const complete = (end: Buffer) => {
    const line = begun.length > 0 ? Buffer.concat([...begun, end]) : end;
    begun = [];
    return line.toString();
  };
  try {
    for (let length; (length = readSync(file, chunk)) > 0;) {
      let rest = chunk.subarray(0, length);
      for (let end; (end = rest.indexOf(LINE_FEED)) >= 0; rest = rest.subarray(end + 1)) {
        yield complete(rest.subarray(0, end));
      }
      // The next read overwrites it.
      if (rest.length > 0) begun.push(Buffer.from(rest));
    }
    yield complete(chunk.subarray(0, 0));
  } finally {
    closeSync(file);
  }
}

/**
 * The records of a log, without the lines that hold none. A missing file has no records; any other failure is thrown.
 */
export function readJsonLinesSync(path: string): Record<string, unknown>[] {
  try {
    return Array.from(readLines(path), parseJsonLine).filter((record) => record !== undefined);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
