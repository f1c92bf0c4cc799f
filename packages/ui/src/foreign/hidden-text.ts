import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import { escapeHidden, HIDDEN, ORDINARY, toEscape } from '@velto/shared/utils/escape-hidden';
import { scriptOf, splitAtLookAlikes } from '@velto/shared/utils/look-alikes';

export { escapeHidden, escapeHiddenInMarkdown, escapeToLine } from '@velto/shared/utils/escape-hidden';

export type TextPiece =
  | { type: 'text'; text: string }
  | { type: 'escape'; text: string }
  /** Letters that look Latin and are not. */
  | { type: 'look-alike'; text: string; script: string }
  | { type: 'blank-lines'; count: number }
  | { type: 'blanks'; count: number };

const WHITE_RUN = /([ \t\n\u3000]{3,})/;
const LONG_BLANKS = /([ \t\u3000]{24,})/;
const ESCAPE_RUN = new RegExp(`(?:${ORDINARY})|((?:${HIDDEN}){1,200})`, 'gu');
const FOLDED_FROM_LINES = 3;

function markEscapes(text: string): TextPiece[] {
  const pieces: TextPiece[] = [];
  let position = 0;
  for (const { 1: hidden, index } of text.matchAll(ESCAPE_RUN)) {
    if (!hidden) continue;
    const escapes = Array.from(hidden, toEscape).join('');
    pieces.push({ type: 'text', text: text.slice(position, index) }, { type: 'escape', text: escapes });
    position = index + hidden.length;
  }
  return [...pieces, { type: 'text', text: text.slice(position) }];
}

function markLookAlike(letters: string): TextPiece {
  const script = scriptOf(letters);
  return script
    ? { type: 'look-alike', text: letters, script }
    : { type: 'escape', text: Array.from(letters, toEscape).join('') };
}

const markHidden = (text: string): TextPiece[] =>
  splitAtLookAlikes(text).flatMap((part, index) => (index % 2 ? markLookAlike(part) : markEscapes(part)));

const foldBlanks = (run: string): TextPiece[] =>
  run
    .split(LONG_BLANKS)
    .map((text, index) => (index % 2 ? { type: 'blanks', count: text.length } : { type: 'text', text }));

function foldWhiteRun(run: string): TextPiece[] {
  const lines = run.split('\n');
  const count = lines.length - 2;
  if (count < FOLDED_FROM_LINES) return foldBlanks(run);
  return [...foldBlanks(`${lines[0]}\n`), { type: 'blank-lines', count }, ...foldBlanks(`\n${lines.at(-1)}`)];
}

/**
 * Takes a text apart so that nothing in it can be overlooked: empty stretches are counted, the invisible is spelled.
 */
export const toVisiblePieces = (text: string): TextPiece[] =>
  breakEndlessWords(text)
    .split(WHITE_RUN)
    .flatMap((part, index) => (index % 2 ? foldWhiteRun(part) : markHidden(part)))
    .filter((piece) => piece.type !== 'text' || piece.text !== '');

/**
 * Code that may be copied and run as it reads. What a long run of blanks pushes out at the side comes back into view.
 */
export const revealCode = (code: string): string =>
  escapeHidden(code.replaceAll('\r\n', '\n')).replaceAll(/(?<=\S)[ \t]{60,}(?=\S)/g, (run) => ` ␣×${run.length} `);
