type LogFields = Record<string, unknown>;

/** Never hand it a token, a pairing code or an address that contains one. */
export interface MessagingLogger {
  child(context: Record<string, string>): MessagingLogger;
  info(message: string, fields?: LogFields): void;
  warn(message: string, fields?: LogFields): void;
  error(message: string, fields?: LogFields): void;
}

export const silentLogger: MessagingLogger = { child: () => silentLogger, info() {}, warn() {}, error() {} };

type LogTarget = Record<'info' | 'warn' | 'error', (...values: unknown[]) => void>;

/** For a host that has no messaging log of its own. */
export function createMessagingLogger(target: LogTarget, context: Record<string, string> = {}): MessagingLogger {
  const writer = (level: keyof LogTarget) => (message: string, fields?: LogFields) =>
    target[level]('[messaging]', message, { ...context, ...fields });
  return {
    child: (more) => createMessagingLogger(target, { ...context, ...more }),
    info: writer('info'),
    warn: writer('warn'),
    error: writer('error'),
  };
}
