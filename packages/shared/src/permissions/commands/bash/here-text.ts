import type { Word } from 'unbash';
import { quoted } from './words.ts';
import { parseWord } from './braces.ts';

/** How coding agents write a text of several lines: a here-document that is only printed, between double quotes. */
const PRINTED_TEXT = /^"\$\(cat <<'([A-Z]+)'\n([^]+)\n\1\n\)"$/;

/**
 * Before version 4 bash looked for the end of "$(" without knowing of here-documents, and others do with faults of
 * their own. Each quote or comment in the text may hide from them what follows. But they never stop too early where
 * both brackets of a pair are seen or hidden together; and where they stop too late, nothing of the line runs, unless
 * what follows ends the quote or the bracket that they are looking for.
 */
const SIGN = String.raw`[^()\\$\r'"\`]|\\(?=\w)|\$(?![({[])`;
const IN_LINE = `(?!\n)(?:${SIGN})`;
const UNQUOTED = `(?:${IN_LINE}|\\((?:${IN_LINE})*\\))*`;
/** Quotes of one kind, all of them closed, are open before the second bracket if they were before the first. */
const PAIR = `\\((?:${[...`'"\``].map((quote) => `${UNQUOTED}(?:${quote}${UNQUOTED}${quote}${UNQUOTED})*`).join('|')})\\)`;
const IS_TEXT_TO_ALL = new RegExp(`^(?:${SIGN}|['"\`]|${PAIR})*$`);
const MAY_END_SOMETHING = /[()'"`\n]/;

/** The word with the text in the place of such a document, or as it stands. */
export function readPrintedText(word: Word, source: string): Word {
  const [, delimiter = '', text = ''] = PRINTED_TEXT.exec(word.text) ?? [];
  const isPlain =
    text !== '' &&
    !text.includes(delimiter) &&
    IS_TEXT_TO_ALL.test(text) &&
    !MAY_END_SOMETHING.test(source.slice(word.end).trimEnd());
  return isPlain ? parseWord(quoted(text.replace(/\n+$/, '')), word) : word;
}
