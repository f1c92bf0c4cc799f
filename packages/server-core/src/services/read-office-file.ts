import { runThread } from '@velto/session-tools-core/runtime/run-thread';

/** In a thread of its own: a large sheet takes many seconds, in which no chat would go on. */
export const readOfficeFile = (path: string, signal?: AbortSignal): Promise<string> =>
  runThread(new URL('./office-worker.ts', import.meta.url), path, signal);
