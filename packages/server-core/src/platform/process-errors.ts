import type { Logger } from './types.ts';

/** One forgotten failure must not take the sessions of all windows with it. */
export function surviveUncaughtErrors(logger: Pick<Logger, 'error'>, report?: (error: unknown) => void): void {
  // The terminal that started us may be gone; writing to it then fails for good.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('uncaughtException', (error) => logger.error('Uncaught exception:', error));
  process.on('unhandledRejection', (reason) => logger.error('Unhandled rejection:', reason));
  if (report) process.on('uncaughtException', report).on('unhandledRejection', report);
}
