import { engineError } from '@velto/shared/i18n/say';
import { toMarkdownTable } from './blocks.ts';

/** Cells can share one long text, and lie far apart, and so be much more than their file holds. */
const MOST_CHARACTERS = 100_000_000;
/** What one takes beside its text. A file can repeat a short one endlessly. */
const CELL = 10;

/** A sheet is as large as its filled cells: it may state any size, and hold something in its last corner. */
export class Grid {
  readonly #rows: Map<number, string>[] = [];
  readonly #columns = new Set<number>();
  #row = new Map<number, string>();
  #length = 0;

  add(column: number, text: string): void {
    if (!text.trim()) return;
    this.#row.set(column, text);
    this.#columns.add(column);
    this.#count(text.length + CELL);
  }

  endRow(times = 1): void {
    if (this.#row.size > 0) {
      this.#count((times - 1) * this.#row.size * CELL);
      for (let left = times; left > 0; left--) this.#rows.push(this.#row);
    }
    this.#row = new Map();
  }

  toString(): string {
    this.#count(this.#rows.length * this.#columns.size);
    const columns = [...this.#columns].toSorted((a, b) => a - b);
    return toMarkdownTable(this.#rows.map((row) => columns.map((column) => row.get(column) ?? '')));
  }

  #count(length: number): void {
    this.#length += length;
    if (this.#length > MOST_CHARACTERS) throw engineError('engine.document.tooLarge');
  }
}
