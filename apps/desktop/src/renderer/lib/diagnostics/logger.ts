export type Logger = Record<'info' | 'warn' | 'error', (message: string, ...data: unknown[]) => void>;

/** For notes on what happened. A bug goes to `reportError`. */
export function scopedLogger(scope: string): Logger {
  const writer =
    (level: keyof Logger) =>
    (message: string, ...data: unknown[]) =>
      console[level](`[${scope}]`, message, ...data);
  return { info: writer('info'), warn: writer('warn'), error: writer('error') };
}

export const rendererLog = scopedLogger('renderer');
export const searchLog = scopedLogger('search');
