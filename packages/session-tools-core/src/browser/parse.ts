const ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', '"': '"', "'": "'", '\\': '\\' };

export const decodeEscapes = (text: string): string =>
  text.replace(/\\(.)/gs, (pair, letter: string) => ESCAPES[letter] ?? pair);

const LETTER = /^\p{L}$/u;
const WHOLLY_QUOTED = /^(["'])(?:\\.|(?!\1)[^\\])*\1$/s;
const WHOLLY_ESCAPED = /^(?:\\.|[^\\"'])*\\["'](?:\\.|[^\\"'])*$/s;

/** The text's characters with what they mean; a backslash and the character after it come as one. */
function* scan(text: string): Generator<{ unit: string; kind: 'quote' | 'quoted' | 'bare' }> {
  let quote: string | undefined;
  let before = '';
  for (const { 0: unit, index } of text.matchAll(/\\.|./gs)) {
    // No quote, as in "I'm" and "п'ять": the word would lose its apostrophe.
    const isApostrophe = unit === "'" && LETTER.test(before) && LETTER.test(text.charAt(index + 1));
    before = unit;
    if (!isApostrophe && (unit === quote || (!quote && (unit === '"' || unit === "'")))) {
      quote = quote ? undefined : unit;
      yield { unit, kind: 'quote' };
    } else {
      yield { unit, kind: quote || unit.length > 1 ? 'quoted' : 'bare' };
    }
  }
  if (quote) throw new Error('Parse error: unclosed quote in browser_tool command.');
}

export function splitBatchCommands(text: string): string[] {
  const pieces = [''];
  for (const { unit, kind } of scan(text)) {
    if (kind === 'bare' && unit === ';') pieces.push('');
    else pieces[pieces.length - 1] += unit;
  }
  return pieces.map((piece) => piece.trim()).filter(Boolean);
}

export function tokenizeCommand(text: string): string[] {
  const tokens: (string | undefined)[] = [undefined];
  for (const { unit, kind } of scan(text)) {
    if (kind === 'bare' && /\s/.test(unit)) tokens.push(undefined);
    else tokens[tokens.length - 1] = (tokens.at(-1) ?? '') + (kind === 'quote' ? '' : unit);
  }
  const words = tokens.filter((token) => token !== undefined);
  const verb = words[0]?.toLowerCase();
  const script = verb === 'evaluate' && text.trim().replace(/^\S+\s*/, '');
  // A script's quotes and backslashes are its own, unless it is quoted as a whole or has escaped all that it holds.
  if (script && !WHOLLY_QUOTED.test(script) && !WHOLLY_ESCAPED.test(script)) return ['evaluate', script];
  const isPath = (word: string) => verb === 'upload' && /^[a-z]:\\/i.test(word);
  return words.map((word) => (isPath(word) ? word : decodeEscapes(word)));
}

export const isNumber = (word: string | undefined): boolean => Boolean(word?.trim()) && Number.isFinite(Number(word));

/** A word that may be absent, but must be a number when it is there. */
export function optionalNumber(word: string | undefined, what: string): number | undefined {
  if (word === undefined) return undefined;
  if (!isNumber(word)) throw new Error(`Invalid ${what} "${word}". Expected a number.`);
  return Number(word);
}

export function oneOf<T extends string>(word: string | undefined, allowed: readonly T[], what: string): T | undefined {
  if (word === undefined || allowed.includes(word as T)) return word as T | undefined;
  throw new Error(`${what} must be one of: ${allowed.join(', ')}`);
}

export function required<T>(value: T | undefined, complaint: string): T {
  if (value === undefined || value === '') throw new Error(complaint);
  return value;
}
