export type Logger = Record<'info' | 'warn' | 'error', (message: string, ...data: unknown[]) => void>;

/** An error has no fields that JSON would keep. */
const toLoggable = (value: unknown): unknown => (value instanceof Error ? String(value) : value);

/**
 * For notes on what happened; the bridge carries them into the application's log, which is kept in debug mode.
 * A bug goes to `reportError`.
 */
export function scopedLogger(scope: string): Logger {
  const writer =
    (level: keyof Logger) =>
    (message: string, ...data: unknown[]) => {
      const detail = { scope, level, values: [message, ...data.map(toLoggable)] };
      if (level !== 'info') console[level](`[${scope}]`, message, ...data);
      globalThis.dispatchEvent?.(new CustomEvent('velto:log', { detail }));
    };
  return { info: writer('info'), warn: writer('warn'), error: writer('error') };
}

export const rendererLog = scopedLogger('renderer');
export const searchLog = scopedLogger('search');
