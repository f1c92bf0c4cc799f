import { mainLog } from '../logger/index.ts';

/** One forgotten failure must not take the sessions of all windows with it. */
export function surviveUncaughtErrors(): void {
  // The terminal that started us may be gone; writing to it then fails for good.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('uncaughtException', (error) => mainLog.error('Uncaught exception:', error));
  process.on('unhandledRejection', (reason) => mainLog.error('Unhandled rejection:', reason));
}
