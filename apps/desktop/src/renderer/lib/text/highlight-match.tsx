import type { ReactNode } from 'react';

/** A pattern, since lower-casing a text can change its length. */
const patternOf = (query: string) => new RegExp(`(${query.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`)})`, 'giu');

const LETTERS_BEFORE_MATCH = 16;

/** From shortly before the match on: a narrow row shows little more than a text's beginning. */
export function cutToMatch(text: string, query: string): string {
  const match = text.search(patternOf(query));
  if (match <= LETTERS_BEFORE_MATCH) return text;
  const word = text.indexOf(' ', match - LETTERS_BEFORE_MATCH) + 1;
  return `…${text.slice(word > 0 && word < match ? word : match)}`;
}

/** Marks every occurrence. */
export function highlightMatch(text: string, query = ''): ReactNode {
  if (!query.trim()) return text;
  const pieces = text.split(patternOf(query));
  if (pieces.length === 1) return text;
  return pieces.map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <mark key={index} className="bg-info/35 text-foreground rounded-xs">
        {piece}
      </mark>
    ),
  );
}
