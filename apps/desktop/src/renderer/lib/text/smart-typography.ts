/** The first row that fits wins. */
const REPLACEMENTS: ReadonlyArray<[sequence: string, symbol: string]> = [
  ['<=>', '⇔'],
  ['<->', '↔'],
  ['...', '…'],
  ['->', '→'],
  ['<-', '←'],
  ['=>', '⇒'],
  ['--', '–'],
  ['!=', '≠'],
];

interface TypographyResult {
  text: string;
  cursor: number;
  replaced: boolean;
}

function endsInsideCode(text: string): boolean {
  const betweenFences = text.split('```');
  return betweenFences.length % 2 === 0 || betweenFences.join('').split('`').length % 2 === 0;
}

/** For a space that was just typed, never for pasted text or while an input method composes. */
export function applySmartTypography(text: string, cursor: number): TypographyResult {
  const before = text.slice(0, cursor);
  const row = REPLACEMENTS.find(([sequence]) => before.endsWith(`${sequence} `));
  if (!row || endsInsideCode(before)) return { text, cursor, replaced: false };
  const [sequence, symbol] = row;
  const head = `${before.slice(0, -sequence.length - 1)}${symbol} `;
  return { text: head + text.slice(cursor), cursor: head.length, replaced: true };
}
