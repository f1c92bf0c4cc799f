import type { ReactNode } from 'react';

/** Marks every occurrence. By a pattern, since lower-casing a text can change its length. */
export function highlightMatch(text: string, query = ''): ReactNode {
  if (!query.trim()) return text;
  const literal = query.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
  const pieces = text.split(new RegExp(`(${literal})`, 'giu'));
  if (pieces.length === 1) return text;
  return pieces.map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <mark key={index} className="bg-info/35 rounded-xs text-inherit">
        {piece}
      </mark>
    ),
  );
}
