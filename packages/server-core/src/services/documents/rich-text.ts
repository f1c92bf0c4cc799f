import { toMarkdownTable } from './blocks.ts';
import { textOfField } from './fields.ts';

/** Alphabets that have a name of their own, by the numbers that Windows gives them. */
const ENCODINGS: Readonly<Record<string, string>> = {
  '932': 'shift_jis',
  '936': 'gbk',
  '949': 'euc-kr',
  '950': 'big5',
  '10000': 'macintosh',
  '65001': 'utf-8',
};
const encodingOf = (page: string) =>
  ENCODINGS[page] ?? (/^(125\d|874)$/.test(page) ? `windows-${page}` : 'windows-1252');

/** Each font of a text has an alphabet, too, in numbers of its own. */
const PAGE_OF_FONT: Readonly<Record<string, string>> = {
  '77': '10000',
  '128': '932',
  '129': '949',
  '134': '936',
  '136': '950',
  '161': '1253',
  '162': '1254',
  '177': '1255',
  '178': '1256',
  '186': '1257',
  '204': '1251',
  '222': '874',
  '238': '1250',
};

const SIGNS: Readonly<Record<string, string>> = {
  tab: '\t',
  line: '\n',
  emdash: '—',
  endash: '–',
  bullet: '•',
  lquote: '‘',
  rquote: '’',
  ldblquote: '“',
  rdblquote: '”',
  nestcell: ', ',
  nestrow: '\n',
  '~': '\u00A0',
  _: '-',
  '\\': '\\',
  '{': '{',
  '}': '}',
};

const setOf = (words: string) => new Set(words.split(' '));
/** Where fonts have their signs. Nearly all stand before the items of a list. */
const FIRST_SIGN = 0xf020;
const LAST_SIGN = 0xf0ff;

/** Groups that tell how the text looks and who wrote it, or say for older programs what is said already. */
const UNSEEN = setOf(
  '* fonttbl colortbl stylesheet info pict objdata listtable generator nonshppict nonesttables shprslt sp',
);
/** Text within such groups. */
const SEEN = setOf('shptxt annotation footnote atnauthor');
const ENDS_PARAGRAPH = setOf('par sect page \n \r');

const TOKEN =
  /\\'(?<hex>[\da-f]{2})|\\(?<word>[a-z]+)(?<value>-?\d+)? ?|\\(?<sign>[^a-z])|(?<brace>[{}])|(?<letters>[^\\{}\r\n]+)/gi;

interface Group {
  isUnseen: boolean;
  /** Deleted while changes were tracked, or hidden. */
  isGone?: boolean;
  font: string;
  /** What stands behind a letter of Unicode, for programs that know only old alphabets. */
  standIns: number;
  /** Where a link leads is said before its words. */
  field?: { code: string };
  isCode?: boolean;
  isNote?: boolean;
  isInTable: boolean;
}

class RichText {
  readonly #groups: Group[] = [{ isUnseen: false, font: '', standIns: 1, isInTable: false }];
  readonly #pages = new Map<string, string>();
  readonly #rows: string[][] = [];
  #page = '1252';
  #cells: string[] = [];
  #text = '';
  #line = '';
  /** A letter of some alphabets takes two of them. */
  #bytes: number[] = [];
  #toSkip = 0;

  get #group(): Group {
    return this.#groups.at(-1)!;
  }

  addByte(value: number): void {
    if (this.#toSkip > 0) this.#toSkip--;
    else this.#bytes.push(value);
  }

  /** Before anything else is added. */
  endBytes(): void {
    if (this.#bytes.length === 0) return;
    const encoding = encodingOf(this.#pages.get(this.#group.font) ?? this.#page);
    this.#write(new TextDecoder(encoding).decode(Buffer.from(this.#bytes.splice(0))));
  }

  addLetters(letters: string): void {
    this.#write(letters.slice(this.#toSkip));
    this.#toSkip = Math.max(0, this.#toSkip - letters.length);
  }

  #write(text: string): void {
    const { isUnseen, isGone, isCode, field } = this.#group;
    if (isCode && field) field.code += text;
    else if (!isUnseen && !isGone) this.#line += text;
  }

  open(): void {
    this.#groups.push({ ...this.#group, isNote: false });
    this.#toSkip = 0;
  }

  close(): void {
    if (this.#groups.length === 1) return;
    const { field, isNote } = this.#groups.pop()!;
    this.#toSkip = 0;
    if (field && field !== this.#group.field) this.#write(textOfField(field.code));
    if (isNote) this.#write(']');
  }

  command(word: string, value: string): void {
    const group = this.#group;
    if (word === 'field') group.field = { code: '' };
    else if (word === 'fldinst') group.isCode = true;
    else if (SEEN.has(word)) {
      group.isUnseen = false;
      group.isNote = word !== 'shptxt';
      if (group.isNote) this.#write(' [');
    } else if (UNSEEN.has(word)) group.isUnseen = true;
    else if (word === 'deleted' || word === 'v') group.isGone = value !== '0';
    else if (word === 'plain') group.isGone = false;
    else if (word === 'f') group.font = value;
    else if (word === 'fcharset') this.#pages.set(group.font, PAGE_OF_FONT[value] ?? this.#page);
    else if (word === 'ansicpg') this.#page = value;
    else if (word === 'mac') this.#page = '10000';
    else if (word === 'uc') group.standIns = Number(value);
    else if (word === 'u') {
      const letter = Number(value) & 0xffff;
      this.#write(letter >= FIRST_SIGN && letter <= LAST_SIGN ? '•' : String.fromCharCode(letter));
      this.#toSkip = group.standIns;
    } else if (group.isCode) this.#write(SIGNS[word] ?? '');
    else if (!group.isUnseen) this.#place(word);
  }

  #place(word: string): void {
    this.#line += SIGNS[word] ?? '';
    if (word === 'pard') this.#group.isInTable = false;
    else if (word === 'intbl') this.#group.isInTable = true;
    else if (word === 'cell') {
      this.#cells.push(this.#line.trim());
      this.#line = '';
    } else if (word === 'row') this.#rows.push(this.#cells.splice(0));
    else if (ENDS_PARAGRAPH.has(word)) this.#endParagraph();
  }

  #endParagraph(): void {
    this.#line += '\n';
    if (this.#group.isInTable) return;
    if (this.#rows.length > 0) this.#text += `\n${toMarkdownTable(this.#rows.splice(0))}\n\n`;
    this.#text += this.#line;
    this.#line = '';
  }

  toString(): string {
    this.#groups.splice(1);
    this.#group.isInTable = false;
    this.#endParagraph();
    return this.#text;
  }
}

/** A text of WordPad, TextEdit and many older programs: plain letters with commands between them. */
export function readRichText(bytes: Buffer): string {
  const text = new RichText();
  for (const { groups } of bytes.toString('latin1').matchAll(TOKEN)) {
    const { hex, sign, word = sign, value = '', brace, letters } = groups!;
    if (hex) {
      text.addByte(Number.parseInt(hex, 16));
      continue;
    }
    text.endBytes();
    if (letters) text.addLetters(letters);
    else if (word) text.command(word, value);
    else if (brace === '{') text.open();
    else text.close();
  }
  return String(text);
}
