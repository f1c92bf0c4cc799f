/*
 * Tells how many leading characters of a text can still grow into a match of a regular expression.
 * compilePartial cuts the source into tokens, PatternReader turns them into Parts, and building
 * these from back to front links a graph of States. matchLength then walks that graph with a set
 * of states, one character at a time. The answer is approximate, since word boundaries are dropped
 * and a back reference stands for the group's pattern, not for the text it took.
 */
import { attempt } from '@velto/core/attempt';

/** One step of a pattern; without a test it is passed for nothing. */
interface State {
  test?: (character: string) => boolean;
  /** Must hold at the place where the step stands. */
  holds?: (text: string, index: number) => boolean;
  next: State[];
}

interface Part {
  /** How many steps it makes. */
  size: number;
  /** Makes them, in front of those that follow. */
  build(next: State): State;
}

/**
 * The order counts: escapes, classes, group openers and counts come before the final `[^]`, which
 * takes whatever single character is left. So no character is lost, and #lookAround can join
 * tokens back into source.
 */
const TOKEN =
  /\\(?:u[\da-f]{4}|x[\da-f]{2}|c[a-z]|[^])|\[(?:\\[^]|[^\]\\])*\]|\(\?(?:<\w+>|<?[=!]|:)|\{\d+(?:,\d*)?\}|[^]/gi;
const MAX_SIZE = 5000;

const step = (state: Omit<State, 'next'>, isLast = false): Part => ({
  size: 1,
  build: (next) => ({ ...state, next: isLast ? [] : [next] }),
});
const nothing: Part = { size: 0, build: (next) => next };

function sizeOf(parts: readonly Part[]): number {
  // The sum starts at 1 so that repeated empty parts grow, too. In `((a{90}){90}){90}` the inner
  // repetition has size 91, the branch around it 92, and the next repetition 90 × 92 + 1 = 8281,
  // which throws.
  const size = parts.reduce((sum, part) => sum + part.size, 1);
  // Repetitions of repetitions grow without end.
  if (size > MAX_SIZE) throw new Error('The pattern is too large');
  return size;
}

const either = (parts: readonly Part[]): Part => ({
  size: sizeOf(parts),
  build: (next) => ({ next: parts.map((part) => part.build(next)) }),
});
const sequence = (parts: readonly Part[]): Part => ({
  size: sizeOf(parts),
  // Goes from the last part to the first, because each one needs the state that follows it.
  build: (next) => parts.reduceRight((after, part) => part.build(after), next),
});

function repeat(part: Part, least: number, most: number): Part {
  // Checked before the copies are made, since sizeOf only sees them afterwards. Infinity asks for
  // a loop rather than for copies, so it counts as 0 here.
  if (Math.max(least, most === Infinity ? 0 : most) > MAX_SIZE) throw new Error('Too many repetitions');
  const copies = (count: number, copy: Part) => Array.from({ length: count }, () => copy);
  // `a{2,3}` becomes two steps that must be taken and one choice between `a` and nothing.
  if (most !== Infinity) return sequence([...copies(least, part), ...copies(most - least, either([part, nothing]))]);
  const loop: Part = {
    size: part.size + 1,
    build(next) {
      const start: State = { next: [next] };
      // The part leads back to start, so start has to exist before the part is built. From there
      // one way leaves the loop and the other goes round once more.
      start.next.push(part.build(start));
      return start;
    },
  };
  return sequence([...copies(least, part), loop]);
}

const characterClasses = new Map<string, RegExp>();

function characterTest(token: string): (character: string) => boolean {
  if (token.length === 1 && token !== '.') return (character) => character === token;
  const regex = characterClasses.get(token) ?? new RegExp(`^${token}$`);
  characterClasses.set(token, regex);
  return (character) => regex.test(character);
}

/** Nothing may follow, yet up to here the text is fine. */
const END = step({ test: () => false }, true);

class PatternReader {
  readonly #tokens: string[];
  readonly #groups: Part[] = [];
  #at = 0;

  constructor(source: string) {
    this.#tokens = source.match(TOKEN) ?? [];
  }

  read(): Part {
    const part = this.#alternatives();
    if (this.#at < this.#tokens.length) throw new Error('Unexpected ")"');
    return part;
  }

  #alternatives(): Part {
    const branches: Part[] = [];
    do branches.push(this.#branch());
    while (this.#accept('|'));
    return branches.length === 1 ? branches[0]! : either(branches);
  }

  #branch(): Part {
    const parts: Part[] = [];
    while (this.#at < this.#tokens.length && !['|', ')'].includes(this.#tokens[this.#at]!)) {
      parts.push(this.#quantified(this.#atom(this.#tokens[this.#at++]!)));
    }
    return sequence(parts);
  }

  #quantified(part: Part): Part {
    const [, least, comma, most] = /^\{(\d+)(,?)(\d*)\}$/.exec(this.#tokens[this.#at] ?? '') ?? [];
    let range: [number, number] | undefined;
    // `{2}` gives 2 to 2, `{2,}` gives 2 to Infinity because the last capture is empty, and
    // `{2,3}` gives 2 to 3.
    if (least) range = [Number(least), comma ? Number(most || Infinity) : Number(least)];
    else range = { '*': [0, Infinity], '+': [1, Infinity], '?': [0, 1] }[this.#tokens[this.#at] ?? ''] as typeof range;
    if (!range) return part;
    this.#at++;
    this.#accept('?');
    return repeat(part, ...range);
  }

  #atom(token: string): Part {
    if (/^\(\?<?[=!]/.test(token)) return this.#lookAround();
    if (token.startsWith('(')) return this.#group(token !== '(?:');
    // compilePartial strips only a leading `^`, so the second one in `^ab|^ac` arrives here.
    if (token === '^') return step({ holds: (_text, index) => index === 0 });
    if (token === '$') return END;
    if (/^\\[bB]$/.test(token)) return nothing;
    // In `('?)x\1` the reference again takes a quote or nothing, whichever the group took before.
    const group = /^\\[1-9]$/.test(token) ? this.#groups[Number(token[1]) - 1] : undefined;
    return group ?? step({ test: characterTest(token) });
  }

  #group(isNumbered: boolean): Part {
    // The place is taken before the content is read, so that groups count by their opening
    // parentheses and inner ones get higher numbers.
    const number = isNumbered ? this.#groups.push(nothing) - 1 : -1;
    const part = this.#alternatives();
    if (!this.#accept(')')) throw new Error('Unclosed group');
    if (isNumbered) this.#groups[number] = part;
    return part;
  }

  #lookAround(): Part {
    const start = this.#at - 1;
    // Read only to find the closing parenthesis; the real RegExp below does the test, sticky so
    // that it looks at exactly the given index.
    this.#alternatives();
    if (!this.#accept(')')) throw new Error('Unclosed group');
    const regex = new RegExp(this.#tokens.slice(start, this.#at).join(''), 'y');
    const holds = (text: string, index: number) => {
      regex.lastIndex = index;
      return regex.test(text);
    };
    return step({ holds });
  }

  #accept(token: string): boolean {
    const isNext = this.#tokens[this.#at] === token;
    if (isNext) this.#at++;
    return isNext;
  }
}

export type PartialPattern = State;

/** Undefined for an expression that this reader doesn't know. */
export function compilePartial(source: string): PartialPattern | undefined {
  const simplified = source
    .replace(/^\^/, '')
    .replace(/(?<!\\)\$$/, '')
    .replaceAll('\\b', '');
  // END waits behind the whole pattern for a character that it never accepts. Without it no state
  // would be left after the last character of a full match, and matchLength would return one too
  // few.
  return attempt(() => new PatternReader(simplified).read().build(END.build({ next: [] })));
}

/**
 * How many leading characters of the text can still be extended to a match. It follows all ways through the pattern at
 * once, since a regular expression only tells whether the whole text matches.
 */
export function matchLength(pattern: PartialPattern, text: string): number {
  let states = reach([pattern], text, 0);
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!;
    const following = [...states].filter(({ test }) => test?.(character)).flatMap(({ next }) => next);
    states = reach(following, text, index + 1);
    if (states.size === 0) return index;
  }
  return text.length;
}

/** The states that wait for a character, once all others are passed. */
function reach(from: readonly State[], text: string, index: number): Set<State> {
  const [seen, open] = [new Set<State>(), [...from]];
  for (let state = open.pop(); state; state = open.pop()) {
    // A loop around something that can be empty leads back to itself without taking a character;
    // the check of seen ends that round.
    if (seen.has(state) || state.holds?.(text, index) === false) continue;
    seen.add(state);
    if (!state.test) open.push(...state.next);
  }
  for (const state of seen) if (!state.test) seen.delete(state);
  return seen;
}
