import { unpacksToMore } from './unpacked-size.ts';
import { readWorkbook, type Sheet } from './workbook.ts';

/** First the sheets without their rows, then these in turn, and nothing at the end. */
export type WorkbookMessage = 'too large' | Sheet[] | { index: number; rows: Sheet['rows'] } | undefined;

/** A window stands still while it takes over a message, and a large table would take it seconds. */
const ROWS_AT_ONCE = 500;
const MOST_UNPACKED = 1_000_000_000;

type Question = [bytes: Uint8Array<ArrayBuffer>, isText: boolean, language: string];
const port = globalThis as unknown as {
  onmessage: (event: MessageEvent<Question>) => void;
  postMessage: (message: WorkbookMessage) => void;
  reportError: (error: unknown) => void;
};

async function answer(...[bytes, isText, language]: Question): Promise<void> {
  if (!isText && (await unpacksToMore(MOST_UNPACKED, bytes))) return port.postMessage('too large');
  const sheets = readWorkbook(bytes, isText, language);
  port.postMessage(sheets.map((sheet) => ({ ...sheet, rows: [] })));
  for (const [index, { rows }] of sheets.entries()) {
    for (let from = 0; from < rows.length; from += ROWS_AT_ONCE) {
      port.postMessage({ index, rows: rows.slice(from, from + ROWS_AT_ONCE) });
    }
  }
  port.postMessage(undefined);
}

port.onmessage = ({ data }) => void answer(...data).catch((error: unknown) => port.reportError(error));
