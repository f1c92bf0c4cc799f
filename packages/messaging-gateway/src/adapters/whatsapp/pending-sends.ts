import type { MessagingLogger } from '../../logger.ts';
import type { SendCommand, WorkerSendResult } from './protocol.ts';

const DEFAULT_SEND_TIMEOUT_MS = 60_000;

/** Sends that wait for the worker's answer. The first of answer, time-out and drain settles one. */
export class PendingSends {
  readonly #waiting = new Map<string, (result: WorkerSendResult) => void>();
  readonly #log: MessagingLogger;
  readonly #timeoutMs: number;

  constructor(log: MessagingLogger, timeoutMs = 0) {
    this.#log = log;
    this.#timeoutMs = timeoutMs > 0 ? timeoutMs : DEFAULT_SEND_TIMEOUT_MS;
  }

  wait({ id, type }: SendCommand): Promise<WorkerSendResult> {
    const timeoutMs = this.#timeoutMs;
    const timer = setTimeout(() => {
      const fields = { event: 'whatsapp_send_timeout', commandId: id, commandType: type, timeoutMs };
      this.#log.warn('WhatsApp send timed out', fields);
      this.settle(id, { ok: false, error: `send timed out after ${timeoutMs}ms` });
    }, timeoutMs);
    return new Promise<WorkerSendResult>((resolve) => this.#waiting.set(id, resolve)).finally(() =>
      clearTimeout(timer),
    );
  }

  settle(id: string, result: WorkerSendResult): void {
    this.#waiting.get(id)?.(result);
    this.#waiting.delete(id);
  }

  drain(reason: string): void {
    const count = this.#waiting.size;
    if (count === 0) return;
    this.#log.warn('draining pending WhatsApp sends', { event: 'whatsapp_pending_drain', count, reason });
    for (const id of this.#waiting.keys()) this.settle(id, { ok: false, error: reason });
  }
}
