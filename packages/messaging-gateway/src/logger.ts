export type LogFields = Record<string, unknown>;

/** Never hand it a token, a pairing code or an address that contains one. */
export interface MessagingLogger {
  child(context: Record<string, string>): MessagingLogger;
  info(message: string, fields?: LogFields): void;
  warn(message: string, fields?: LogFields): void;
  error(message: string, fields?: LogFields): void;
}

export const silentLogger: MessagingLogger = { child: () => silentLogger, info() {}, warn() {}, error() {} };
