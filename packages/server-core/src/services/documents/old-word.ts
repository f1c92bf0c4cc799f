import { engineError } from '@velto/shared/i18n/say';
import { toMarkdownTable } from './blocks.ts';
import type { Compound } from './compound.ts';
import { textOfField } from './fields.ts';

/** Offsets in the first part, whose beginning tells where all else lies. */
const AT = { version: 2, flags: 0x0a, textStart: 0x18, textEnd: 0x1c, letters: 0xfa, marks: 0x102, pieces: 0x1a2 };
const IS_LOCKED = 0x100;
const IN_FIRST_TABLE = 0x200;
const FIRST_VERSION_WITH_PIECES = 105;
const PAGE = 512;

/** A stretch of text, and where it lies in the file. */
interface Piece {
  text: string;
  start: number;
  /** Bytes of a letter. */
  width: 1 | 2;
}

const toText = (bytes: Buffer, width: 1 | 2) =>
  new TextDecoder(width === 2 ? 'utf-16le' : 'windows-1252', { ignoreBOM: true }).decode(bytes);

const partOf = (table: Buffer, main: Buffer, at: number) => {
  const start = main.readUInt32LE(at);
  return table.subarray(start, start + main.readUInt32LE(at + 4));
};

/** The document as it was last saved is a list of pieces, for what was typed later stands at the end of the file. */
function listPieces(main: Buffer, table: Buffer): Piece[] {
  const bytes = partOf(table, main, AT.pieces);
  let at = 0;
  while (bytes[at] === 1) at += 3 + bytes.readUInt16LE(at + 1);
  const list = bytes.subarray(at + 5, at + 5 + bytes.readUInt32LE(at + 1));
  const count = Math.floor((list.length - 4) / 12);
  return Array.from({ length: count }, (_, index) => {
    const letters = list.readUInt32LE(index * 4 + 4) - list.readUInt32LE(index * 4);
    const place = list.readUInt32LE(count * 4 + 4 + index * 8 + 2);
    const width = place & 0x40000000 ? 1 : 2;
    const start = width === 1 ? (place & 0x3fffffff) / 2 : place;
    return { text: toText(main.subarray(start, start + letters * width), width), start, width };
  });
}

/** A stretch of the file whose text looks alike, and the commands that make it do so. */
interface Stretch {
  start: number;
  end: number;
  looks: Buffer;
}

/** Pages list the looks of letters and those of paragraphs alike, but for the size of an entry. */
function* listStretches(main: Buffer, table: Buffer, where: number, entrySize: number): Generator<Stretch> {
  const list = partOf(table, main, where);
  const count = Math.floor((list.length - 4) / 8);
  for (let index = 0; index < count; index++) {
    const from = (list.readUInt32LE(count * 4 + 4 + index * 4) & 0x3fffff) * PAGE;
    const page = main.subarray(from, from + PAGE);
    const stretches = page[PAGE - 1] ?? 0;
    for (let number = 0; number < stretches; number++) {
      const at = (page[stretches * 4 + 4 + number * entrySize] ?? 0) * 2;
      if (!at) continue;
      const [start, end] = [page.readUInt32LE(number * 4), page.readUInt32LE(number * 4 + 4)];
      yield { start, end, looks: page.subarray(at) };
    }
  }
}

const DELETED = 0x0800;
const HIDDEN = 0x083c;
/** Of what follows a command, by its highest bits. Nothing: it says so itself. */
const OPERAND_SIZES = [1, 1, 2, 4, 2, 2, 0, 3];

function isUnseen(looks: Buffer): boolean {
  const end = 1 + (looks[0] ?? 0);
  for (let at = 1; at + 2 < end && end <= looks.length;) {
    const command = looks.readUInt16LE(at);
    const operand = looks[at + 2]!;
    if ((command === DELETED || command === HIDDEN) && operand === 1) return true;
    at += 2 + (OPERAND_SIZES[command >> 13] || 1 + operand);
  }
  return false;
}

/** Text that was deleted while changes were tracked is still there, beside what replaces it. Tells each byte of the file. */
function markUnseen(main: Buffer, table: Buffer): Uint8Array {
  const unseen = new Uint8Array(main.length);
  for (const { start, end, looks } of listStretches(main, table, AT.letters, 1)) {
    if (isUnseen(looks)) unseen.fill(1, start, end);
  }
  return unseen;
}

const IN_TABLE = Buffer.from([0x16, 0x24, 1]);
const ENDS_ROW = Buffer.from([0x17, 0x24, 1]);

type Mark = 'cell' | 'row';

/** Which paragraphs stand in a table, by the place in the file where they end. */
function readMarks(main: Buffer, table: Buffer): Map<number, Mark> {
  const marks = new Map<number, Mark>();
  for (const { end, looks: page } of listStretches(main, table, AT.marks, 13)) {
    const looks = page.subarray(0, 2 + 2 * (page[0] || page[1] || 0));
    if (looks.includes(IN_TABLE)) marks.set(end, looks.includes(ENDS_ROW) ? 'row' : 'cell');
  }
  return marks;
}

const FIELD = { begin: '\x13', result: '\x14', end: '\x15' };
const SIGNS: Readonly<Record<string, string>> = { '\v': '\n', '\x1e': '-', '\x1f': '' };

/** Its letters one by one, since a field or a cell can begin in one piece and end in another. */
class Lines {
  readonly #fields: { code: string; isResult: boolean }[] = [];
  readonly #rows: string[][] = [];
  #cells: string[] = [];
  #cell = '';
  #line = '';
  #text = '';

  add(letter: string): void {
    const field = this.#fields.at(-1);
    if (letter === FIELD.begin) this.#fields.push({ code: '', isResult: false });
    else if (letter === FIELD.result && field) field.isResult = true;
    else if (letter === FIELD.end) {
      this.#line += textOfField(this.#fields.pop()?.code ?? '');
    } else if (field && !field.isResult) field.code += letter;
    else this.#line += SIGNS[letter] ?? (letter < ' ' && letter !== '\t' ? '' : letter);
  }

  endParagraph(mark: Mark | undefined, isCell: boolean): void {
    const line = this.#line;
    this.#line = '';
    if (mark === 'row') {
      this.#rows.push(this.#cells);
      this.#cells = [];
    } else if (mark === 'cell') {
      this.#cell += `${line}\n`;
      if (!isCell) return;
      this.#cells.push(this.#cell.trim());
      this.#cell = '';
    } else {
      this.#endTable();
      this.#text += `${line}\n\n`;
    }
  }

  #endTable(): void {
    if (this.#cells.length > 0) this.#rows.push(this.#cells.splice(0));
    if (this.#rows.length > 0) this.#text += `${toMarkdownTable(this.#rows.splice(0))}\n\n`;
  }

  toString(): string {
    this.endParagraph(undefined, false);
    return this.#text;
  }
}

/** A document of Word 97 to 2003, and the plain text of older ones. */
export function readOldWord(file: Compound): string {
  const main = file.read('WordDocument');
  if (main.length < PAGE) throw engineError('engine.document.damaged');
  const flags = main.readUInt16LE(AT.flags);
  if (flags & IS_LOCKED) throw engineError('engine.document.locked');
  const isOldest = main.readUInt16LE(AT.version) < FIRST_VERSION_WITH_PIECES;
  const table = file.read(flags & IN_FIRST_TABLE ? '1Table' : '0Table');
  const start = main.readUInt32LE(AT.textStart);
  const whole = main.subarray(start, main.readUInt32LE(AT.textEnd));
  const pieces: Piece[] = isOldest ? [{ text: toText(whole, 1), start, width: 1 }] : listPieces(main, table);
  const marks = isOldest ? new Map<number, Mark>() : readMarks(main, table);
  const unseen = isOldest ? undefined : markUnseen(main, table);
  const lines = new Lines();
  for (const { text, start: from, width } of pieces) {
    for (let index = 0; index < text.length; index++) {
      const letter = text[index]!;
      // Signs of fields and tables hold the rest together.
      if (letter >= ' ' && unseen?.[from + index * width]) continue;
      if (letter !== '\r' && letter !== '\x07' && letter !== '\f') lines.add(letter);
      else lines.endParagraph(marks.get(from + (index + 1) * width), letter === '\x07');
    }
  }
  return String(lines);
}
