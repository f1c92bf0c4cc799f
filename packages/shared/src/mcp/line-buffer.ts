import { deserializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';

const MAX_MESSAGE_BYTES = 256 * 1024 * 1024;
const LINE_FEED = 10;

/**
 * Cuts what a local server writes into messages. The library's own buffer copies all it holds at every chunk, which
 * for an answer of 50 MB stalls the process for minutes.
 */
export class LineBuffer {
  #lines: string[] = [];
  #pieces: Buffer[] = [];
  #size = 0;

  append(chunk: Buffer): void {
    let rest = chunk;
    for (let end = rest.indexOf(LINE_FEED); end >= 0; end = rest.indexOf(LINE_FEED)) {
      this.#lines.push(Buffer.concat([...this.#pieces, rest.subarray(0, end)]).toString());
      this.#pieces = [];
      this.#size = 0;
      rest = rest.subarray(end + 1);
    }
    this.#pieces.push(rest);
    this.#size += rest.length;
    if (this.#size <= MAX_MESSAGE_BYTES) return;
    this.clear();
    throw new Error(`The server sent a message of more than ${MAX_MESSAGE_BYTES} bytes`);
  }

  readMessage(): JSONRPCMessage | null {
    const line = this.#lines.shift();
    return line === undefined ? null : deserializeMessage(line);
  }

  clear(): void {
    this.#lines = [];
    this.#pieces = [];
    this.#size = 0;
  }
}
