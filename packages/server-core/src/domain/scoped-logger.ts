/*
 * Wraps a logger in another that puts a bracketed scope before the values of each call. Wrappers
 * nest from the base outwards: `b` around `a` around the console prints `[a] [b] text`.
 */
import type { Logger } from '../platform/types.ts';

/** Serves until the platform's own logger is known. */
export const CONSOLE_LOGGER: Logger = {
  info: (...values) => console.log(...values),
  warn: (...values) => console.warn(...values),
  error: (...values) => console.error(...values),
  debug: (...values) => console.debug(...values),
};

export function createScopedLogger(base: Logger, scope: string): Logger {
  const prefix = `[${scope}]`;
  return {
    info: (...values) => base.info(prefix, ...values),
    warn: (...values) => base.warn(prefix, ...values),
    error: (...values) => base.error(prefix, ...values),
    debug: (...values) => base.debug(prefix, ...values),
  };
}
