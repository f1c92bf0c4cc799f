import { breakEndlessWords } from '@velto/shared/utils/endless-words';

// oxlint-disable-next-line no-control-regex -- escape sequences are what is looked for
const SEQUENCE = /(\u001B\[[\d;?]*[A-Za-z])/;

/** In the order of the eight terminal colours, as the theme's own, which stay readable in light and dark. */
const COLOURS = [
  'text-faint',
  'text-destructive-ink',
  'text-success-ink',
  'text-info-ink',
  'text-accent-ink',
  'text-accent-ink',
  'text-accent-ink',
  '',
];

function colourAfter(sequence: string, before: string): string {
  if (!sequence.endsWith('m')) return before;
  let colour = before;
  for (const code of sequence.slice(2, -1).split(';').map(Number)) {
    // What follows these two are the parts of a colour, not codes.
    if (code === 38) return '';
    if (code === 48) break;
    if (code === 0 || code === 39) colour = '';
    else colour = COLOURS[code - 30] ?? COLOURS[code - 90] ?? colour;
  }
  return colour;
}

/** Each becomes an element, and tens of thousands would stall the window. */
const MOST_COLOURED_PIECES = 5000;

/** A program's output without its escape sequences, in pieces of one colour. */
export function toColouredPieces(output: string): { text: string; className: string }[] {
  let className = '';
  const pieces = breakEndlessWords(output)
    .split(SEQUENCE)
    .flatMap((text, index) => {
      if (index % 2 === 0) return text ? [{ text, className }] : [];
      className = colourAfter(text, className);
      return [];
    });
  if (pieces.length <= MOST_COLOURED_PIECES) return pieces;
  return [{ text: pieces.map(({ text }) => text).join(''), className: '' }];
}
