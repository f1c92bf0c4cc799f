import { withoutUnseen } from '@velto/shared/utils/escape-hidden';
import { Terminal, type ITerminalInitOnlyOptions, type ITerminalOptions } from '@xterm/xterm';

/** Between two pieces the screen lets the window draw and take keys. */
const LONGEST_PIECE = 4096;
const PIECE = new RegExp(`[^]{1,${LONGEST_PIECE}}`, 'gu');

/** Signs without a width of their own. All that follow a letter share its place, and are drawn as one. */
const UNSPACED = String.raw`[\p{M}\p{Cf}\u1160-\u11FF]`;
const ENDLESS_LETTER = new RegExp(`(${UNSPACED}{16})${UNSPACED}+`, 'gu');

/** The library carries these out one by one, as often as they say, and two thousand million is as short as two. */
const COUNTED_BY_ROWS = ['L', 'M', 'S', 'T'];
const COUNTED_BY_COLUMNS = ['I', 'Z', 'b'];

/**
 * A shell waits with what is pasted until the user presses Enter. Some of these end the paste, and the rest would run
 * at once.
 */
const CONTROL = /(?![\t\r\n])\p{Cc}/gu;

/** Official add-ons reach into it as well: the public way only gets a copy of the numbers. */
interface Core {
  registerCsiHandler(id: { final: string }, handle: (sequence: { params: Int32Array }) => boolean): unknown;
}

/**
 * A screen that no program can lock by what it prints, were it a file that someone only wanted to read, and no page by
 * what it puts on the clipboard.
 */
export class SteadyTerminal extends Terminal {
  constructor(options: ITerminalOptions & ITerminalInitOnlyOptions) {
    super(options);
    const core = (this as unknown as { _core: Core })._core;
    const limit = (final: string, most: () => number) =>
      core.registerCsiHandler({ final }, ({ params }) => {
        params[0] = Math.min(params[0]!, most());
        return false;
      });
    for (const final of COUNTED_BY_ROWS) limit(final, () => this.rows);
    for (const final of COUNTED_BY_COLUMNS) limit(final, () => this.cols);
  }

  override open(parent: HTMLElement): void {
    super.open(parent);
    const paste = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
      this.paste(event.clipboardData?.getData('text/plain') ?? '');
    };
    // Ahead of the library, which would pass the text on as it is.
    this.element!.addEventListener('paste', paste, { capture: true });
  }

  override paste(text: string): void {
    super.paste(withoutUnseen(text).replace(CONTROL, ''));
  }

  override write(text: string, whenDone?: () => void): void {
    const pieces = text.replace(ENDLESS_LETTER, '$1').match(PIECE) ?? [''];
    for (const [index, piece] of pieces.entries())
      super.write(piece, index === pieces.length - 1 ? whenDone : undefined);
  }
}
