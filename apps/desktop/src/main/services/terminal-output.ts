export const SCROLLBACK_CAP = 256 * 1024;
const JOIN_MS = 10;
/** In one push. Together with the pause between pushes, about what a window can draw. */
const MAX_PIECE = 64 * 1024;
const MAX_WAITING = 1024 * 1024;

/** Moves a cut that would part the two halves of a character. */
const wholeAt = (text: string, index: number): number =>
  /[\uDC00-\uDFFF]/.test(text[index] ?? '') ? index + 1 : index;

/** Begins with a line where there is one: half an escape sequence would be drawn as noise. */
export function lastOf(text: string): string {
  const start = text.length - SCROLLBACK_CAP;
  if (start <= 0) return text;
  const lineStart = text.indexOf('\n', start - 1) + 1;
  return text.slice(lineStart > 0 && lineStart < text.length ? lineStart : wholeAt(text, start));
}

interface Source {
  pause(): void;
  resume(): void;
}

/** Joins what a shell prints into few pushes, holds back a shell that floods, and keeps the end for later views. */
export class TerminalOutput {
  readonly #source: Source;
  readonly #send: (data: string) => void;
  #waiting = '';
  /** Only what was sent: a snapshot and the pushes after it never overlap. */
  #sent = '';
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(source: Source, send: (data: string) => void) {
    this.#source = source;
    this.#send = send;
  }

  add(data: string): void {
    if (this.#isDisposed) return;
    this.#waiting += data;
    if (this.#waiting.length > MAX_WAITING) this.#source.pause();
    this.#timer ??= setTimeout(() => this.#sendPiece(), JOIN_MS);
  }

  snapshot(): string {
    return lastOf(this.#sent);
  }

  /** The shell has ended: its last words go out at once. */
  finish(): void {
    if (this.#waiting) this.#send(this.#waiting);
    this.dispose();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#isDisposed = true;
    this.#waiting = '';
  }

  #sendPiece(): void {
    const piece = this.#waiting.slice(0, wholeAt(this.#waiting, MAX_PIECE));
    this.#waiting = this.#waiting.slice(piece.length);
    this.#sent += piece;
    if (this.#sent.length > 2 * SCROLLBACK_CAP) this.#sent = lastOf(this.#sent);
    this.#send(piece);
    if (this.#waiting.length <= MAX_WAITING) this.#source.resume();
    this.#timer = this.#waiting ? setTimeout(() => this.#sendPiece(), JOIN_MS) : undefined;
  }
}
