import { DedicatedLog, type DedicatedLevel } from './dedicated-log.ts';
import { normalizeMeta } from './normalize.ts';

export const MESSAGING_LOG_MAX_BYTES = 5 * 1024 * 1024;

export type MessagingLogContext = Record<string, string>;

const log = new DedicatedLog('messaging-gateway', MESSAGING_LOG_MAX_BYTES);

export class StructuredMessagingGatewayLogger {
  readonly #context: MessagingLogContext;

  constructor(context: MessagingLogContext) {
    this.#context = context;
  }

  info = (message: string, meta?: unknown): void => this.#write('info', message, meta);
  warn = (message: string, meta?: unknown): void => this.#write('warn', message, meta);
  error = (message: string, meta?: unknown): void => this.#write('error', message, meta);

  child(context: MessagingLogContext): StructuredMessagingGatewayLogger {
    return new StructuredMessagingGatewayLogger({ ...this.#context, ...context });
  }

  #write(level: DedicatedLevel, message: string, meta: unknown): void {
    log.write(level, { ...this.#context, ...normalizeMeta(meta) }, message);
  }
}

export const messagingGatewayLog = new StructuredMessagingGatewayLogger({ component: 'root' });
export const getMessagingGatewayLogFilePath = (): string => log.path;
