import type { Word, WordPart } from 'unbash';
import { parseWord } from './braces.ts';

/** What a variable of the line stands for, as a shell would take it without quotes. */
export interface LineValue {
  text: string;
  /** Only the shell knows its letters. Without quotes it may become several words, and an option among them. */
  isOpen: boolean;
}

export type LineValues = ReadonlyMap<string, LineValue>;

const FOLDER: LineValue = { text: '.', isOpen: true };
const IS_FOLDER = /^\$(?:\(pwd\)|PWD|\{PWD\})$/;
const NAME = /^\$(?:(\w+)|\{(\w+)\})$/;
/** To zsh "$a:h" and "$a[1]" are only parts of it. */
const TAKES_PART = /^[:[]/;

interface Filled {
  word: Word;
  /** Whether a file's name may bring words of its own into the line. */
  isSplit: boolean;
}

/**
 * The word with the folder that the shell is in as ".", and with the values of the loops around it. What it can't fill
 * in stays, and is refused like any variable.
 */
export function fillIn(word: Word, values: LineValues): Filled {
  let isSplit = false;
  const valueOf = ({ text }: WordPart, before: string, after: string): LineValue | undefined => {
    if (!text.startsWith('${') && !text.startsWith('$(') && TAKES_PART.test(after)) return undefined;
    if (IS_FOLDER.test(text)) return /(?:^|[\s=:"])$/.test(before) && /^(?:$|[\s/:"])/.test(after) ? FOLDER : undefined;
    const [, bare, braced = bare] = NAME.exec(text) ?? [];
    return values.get(braced ?? '');
  };
  const fill = (parts: readonly WordPart[], isQuoted: boolean): string =>
    parts
      .map((part, index) => {
        if (part.type === 'DoubleQuoted') return `"${fill(part.parts, true)}"`.replace(/^""(?=.)|(?<=.)""$/gs, '');
        const value = valueOf(part, parts[index - 1]?.text ?? '', parts[index + 1]?.text ?? '');
        if (!value) return part.text;
        if (!isQuoted) isSplit ||= value.isOpen;
        return isQuoted && /[*?]/.test(value.text) ? `"${value.text}"` : value.text;
      })
      .join('');
  const text = word.parts?.some(({ text }) => text.includes('$')) ? fill(word.parts, false) : word.text;
  return text === word.text ? { word, isSplit } : { word: parseWord(text, word), isSplit };
}
