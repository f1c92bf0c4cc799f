/** Groups that only look around; at the end of an unfinished text they say nothing. */
const LOOK_AROUND = /^\(\?<?[=!]/;
const TOKEN =
  /\\(?:u[\da-f]{4}|x[\da-f]{2}|c[a-z]|k<\w+>|[^])|\[\^?\]?(?:\\[^]|[^\]\\])*\]|\(\?(?:<\w+>|<?[=!:])|[^]/gi;
const STRUCTURE = /^(?:\(|[)|^$*+?]|\\[bB1-9k])/;

/**
 * An expression for every text that can be extended to a match of the pattern: each of its characters may also be the
 * end. Undefined for patterns that can't be rewritten so.
 */
export function compilePartial(source: string): RegExp | undefined {
  const simplified = source
    .replace(/^\^/, '')
    .replace(/(?<!\\)\$$/, '')
    .replaceAll('\\b', '');
  try {
    return new RegExp(`^(?:${rewrite(simplified)})$`);
  } catch {
    return undefined;
  }
}

function rewrite(source: string): string {
  const tokens: string[] = source.match(TOKEN) ?? [];
  let result = '';
  for (let index = 0; index < tokens.length; index++) {
    const token = tokens[index]!;
    if (LOOK_AROUND.test(token)) {
      const end = groupEnd(tokens, index);
      result += tokens.slice(index, end + 1).join('');
      index = end;
    } else if (token === '{') {
      const end = tokens.indexOf('}', index);
      if (end < 0) throw new Error('Unclosed quantifier');
      result += tokens.slice(index, end + 1).join('');
      index = end;
    } else {
      result += STRUCTURE.test(token) ? token : `(?:${token}|$)`;
    }
  }
  return result;
}

function groupEnd(tokens: readonly string[], start: number): number {
  let depth = 0;
  for (let index = start; index < tokens.length; index++) {
    if (tokens[index]!.startsWith('(')) depth++;
    else if (tokens[index] === ')' && --depth === 0) return index;
  }
  throw new Error('Unclosed group');
}

/** How many leading characters of the text can still be extended to a match; at least `atLeast`, or 0. */
export function matchLength(partial: RegExp, text: string, atLeast: number): number {
  if (!partial.test(text.slice(0, atLeast))) return 0;
  // What follows a dead end is dead too, so the last living length is found by halving.
  let [alive, dead] = [atLeast, text.length + 1];
  while (dead - alive > 1) {
    const middle = (alive + dead) >> 1;
    if (partial.test(text.slice(0, middle))) alive = middle;
    else dead = middle;
  }
  return alive;
}
