import { writeSync } from 'node:fs';
import type { IPty } from '@lydell/node-pty';

const FIRST_WAIT_MS = 1;
const LONGEST_WAIT_MS = 250;
/** No one pastes as much. A program can ask the screen for its state without end, and never read the answers. */
const MOST_BYTES = 64 * 1024 * 1024;

/** What the library doesn't declare; on Windows there is no such file. */
interface Device {
  fd?: number;
  _socket: { destroyed: boolean };
}

/**
 * Hands a program what is typed as fast as it reads. The library itself writes on until all is taken: a long text
 * pasted into a program that reads nothing would hold up the whole application.
 */
export class TerminalInput {
  readonly #pty: IPty & Device;
  #waiting: Buffer[] = [];
  #size = 0;
  #pause = FIRST_WAIT_MS;
  #timer: NodeJS.Timeout | undefined;

  constructor(pty: IPty) {
    this.#pty = pty as IPty & Device;
  }

  write(text: string): void {
    if (this.#pty.fd === undefined) return this.#pty.write(text);
    const bytes = Buffer.from(text);
    if (this.#size + bytes.length > MOST_BYTES) return;
    this.#waiting.push(bytes);
    this.#size += bytes.length;
    if (!this.#timer) this.#send(this.#pty.fd);
  }

  #send(file: number): void {
    this.#timer = undefined;
    try {
      for (let next = this.#waiting[0]; next; next = this.#waiting[0]) {
        // The number of a closed file is given to the next one that is opened.
        if (this.#pty._socket.destroyed) return this.#drop();
        const taken = writeSync(file, next);
        this.#size -= taken;
        this.#pause = FIRST_WAIT_MS;
        if (taken < next.length) {
          this.#waiting[0] = next.subarray(taken);
          return this.#sendLater(file);
        }
        this.#waiting.shift();
      }
    } catch (error) {
      // Anything else says that its shell is ending.
      if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') return this.#drop();
      this.#sendLater(file);
      this.#pause = Math.min(2 * this.#pause, LONGEST_WAIT_MS);
    }
  }

  #sendLater(file: number): void {
    this.#timer = setTimeout(() => this.#send(file), this.#pause).unref();
  }

  #drop(): void {
    this.#waiting = [];
    this.#size = 0;
  }
}
