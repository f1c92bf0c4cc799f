import type { Readable, Writable } from 'node:stream';
import type { DriverLine } from '../types.ts';
import { SharedPipeLine } from './driver-line.ts';

export interface CdpEvent {
  method: string;
  params: Record<string, unknown>;
  sessionId?: string;
}

interface Waiting {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

interface Answer {
  id?: number;
  error?: { message: string };
  result?: unknown;
}

/** The browser's debugging protocol over a pair of pipes: JSON messages, each ended by a NUL. */
export class CdpConnection {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #onEvent: (event: CdpEvent) => void;
  #driver: SharedPipeLine | undefined;
  #driverOpened: Promise<DriverLine> | undefined;
  #lastId = 0;
  #closed = false;
  #rest: Buffer[] = [];

  constructor(output: Writable, input: Readable, onEvent: (event: CdpEvent) => void) {
    this.#output = output;
    this.#onEvent = onEvent;
    input.on('data', (chunk: Buffer) => this.#read(chunk));
    input.on('close', () => this.close());
    input.on('error', () => this.close());
    output.on('error', () => this.close());
  }

  /** Writes the command at once, so commands sent without awaiting between them arrive in one burst. */
  send(method: string, params: object = {}, sessionId?: string): Promise<unknown> {
    if (this.#closed) return Promise.reject(new BrowserGoneError(method));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  driverLine(): Promise<DriverLine> {
    this.#driverOpened ??= this.send('Target.attachToBrowserTarget').then((answer) => {
      const write = (message: object) => void this.#output.write(`${JSON.stringify(message)}\0`);
      this.#driver = new SharedPipeLine((answer as { sessionId: string }).sessionId, write);
      return this.#driver;
    });
    return this.#driverOpened;
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#driver?.onclose?.();
    for (const { method, reject } of this.#waiting.values()) reject(new BrowserGoneError(method));
    this.#waiting.clear();
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#rest.push(chunk.subarray(start, end));
      const text = Buffer.concat(this.#rest).toString();
      this.#rest = [];
      start = end + 1;
      this.#dispatch(JSON.parse(text) as Answer & CdpEvent);
    }
    if (start < chunk.length) this.#rest.push(chunk.subarray(start));
  }

  #dispatch(message: Answer & CdpEvent): void {
    if (this.#driver?.take(message)) return;
    if (message.id === undefined) return this.#onEvent(message);
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
    else waiting?.resolve(message.result);
  }
}

class BrowserGoneError extends Error {
  constructor(method: string) {
    super(`${method}: the browser has ended`);
  }
}
