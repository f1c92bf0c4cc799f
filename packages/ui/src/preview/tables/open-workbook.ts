import type { Sheet } from './workbook.ts';

const PATIENCE_MS = 60_000;

/** Reading a large table takes seconds, and one that was made for it takes forever: no window waits for either. */
export function openWorkbook(bytes: Uint8Array, isText: boolean): Promise<Sheet[]> {
  const worker = new Worker(new URL('./workbook-worker.ts', import.meta.url), { type: 'module' });
  const { promise, resolve, reject } = Promise.withResolvers<Sheet[]>();
  const timer = setTimeout(reject, PATIENCE_MS);
  worker.addEventListener('message', ({ data }: MessageEvent<Sheet[]>) => resolve(data));
  worker.addEventListener('error', () => reject());
  worker.postMessage([bytes, isText]);
  return promise.finally(() => {
    clearTimeout(timer);
    worker.terminate();
  });
}

export const openTextWorkbook = (bytes: Uint8Array): Promise<Sheet[]> => openWorkbook(bytes, true);
export const openBinaryWorkbook = (bytes: Uint8Array): Promise<Sheet[]> => openWorkbook(bytes, false);
