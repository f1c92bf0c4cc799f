import { i18n } from '@velto/shared/i18n/instance';
import type { WorkbookMessage } from './workbook-worker.ts';
import type { Sheet } from './workbook.ts';

const PATIENCE_MS = 60_000;

/** Reading a large table takes seconds, and one that was made for it takes forever: no window waits for either. */
export function openWorkbook(bytes: Uint8Array, isText: boolean): Promise<Sheet[]> {
  const worker = new Worker(new URL('./workbook-worker.ts', import.meta.url), { type: 'module' });
  const { promise, resolve, reject } = Promise.withResolvers<Sheet[]>();
  const timer = setTimeout(reject, PATIENCE_MS);
  let sheets: Sheet[] = [];
  worker.addEventListener('message', ({ data }: MessageEvent<WorkbookMessage>) => {
    if (!data) resolve(sheets);
    else if (data === 'too large') reject(new Error(i18n.t('preview.tooLarge')));
    else if (Array.isArray(data)) sheets = data;
    else sheets[data.index]!.rows.push(...data.rows);
  });
  worker.addEventListener('error', () => reject());
  // Handing over a copy takes a fraction of the time that the browser needs to make one.
  const copy = bytes.slice();
  worker.postMessage([copy, isText, i18n.language], [copy.buffer]);
  return promise.finally(() => {
    clearTimeout(timer);
    worker.terminate();
  });
}

export const openTextWorkbook = (bytes: Uint8Array): Promise<Sheet[]> => openWorkbook(bytes, true);
export const openBinaryWorkbook = (bytes: Uint8Array): Promise<Sheet[]> => openWorkbook(bytes, false);
