/*
 * Parses the conditions of guards and loops, evaluates them and reports what is wrong with them.
 * An expression is split at || into groups and at && into comparisons, each of which may be
 * negated and has one operand or two around an operator. Evaluation takes this parsed form and a
 * `resolve` function that supplies the value of each operand. checkWhen runs the same parser but
 * resolves nothing: it reports syntax errors, and warns of operands that would be read as plain
 * text.
 */
import { type EngineText, say } from '../i18n/say.ts';
import type { Findings } from '../config/checks/findings.ts';

type WhenOperator = '==' | '!=' | 'contains';

/** The operands are as written, with their quotes. */
export interface WhenComparison {
  negated: boolean;
  left: string;
  op?: WhenOperator;
  right?: string;
}

/** Holds when all comparisons of one group hold. */
export interface ParsedWhen {
  anyOf: WhenComparison[][];
}

export interface WhenParseError {
  error: EngineText;
}

const WHEN_SYNTAX = 'Supported: a reference on its own, or ==, != and contains, combined with && and ||.';
/**
 * Compared in lower case, so "No" and "FALSE" count too. The empty string makes an operand without
 * content false.
 */
export const FALSEY: readonly string[] = ['', 'false', '0', 'no', 'null', 'undefined'];

/** The places that lie in no quote and no reference. */
function* openPlaces(text: string): Generator<number> {
  // Only the character that opened a quote closes it, so the apostrophe in "it's" is plain text.
  // After a quote that isn't closed, no further place is yielded.
  let quote: string | undefined;
  let depth = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (quote) quote = character === quote ? undefined : quote;
    else if (character === '"' || character === "'") quote = character;
    else if (text.startsWith('${', at)) depth++;
    else if (character === '}' && depth > 0) depth--;
    else if (depth === 0) yield at;
  }
}

export function splitTop(text: string, separator: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  for (const at of openPlaces(text)) {
    // Places inside a separator that was just cut are passed over. In "a || b" the separator is
    // found at 1, the next piece starts at 5, and the result is "a" and "b".
    if (at < start || !text.startsWith(separator, at)) continue;
    pieces.push(text.slice(start, at));
    start = at + separator.length;
  }
  return [...pieces, text.slice(start)];
}

export function findOperators(text: string): { op: WhenOperator; at: number }[] {
  const found: { op: WhenOperator; at: number }[] = [];
  // The sticky flag makes the pattern match exactly at `lastIndex`, which has to be set before
  // each try because a failed match resets it. The lookarounds accept `contains` only as a word of
  // its own.
  const operator = /!=|==|(?<!\S)contains(?!\S)/y;
  let next = 0;
  for (const at of openPlaces(text)) {
    operator.lastIndex = at;
    const op = at >= next && (operator.exec(text)?.[0] as WhenOperator | undefined);
    if (!op) continue;
    found.push({ op, at });
    // Keeps the rest of a found operator from being matched again: in "a === b" the == at 2 moves
    // `next` to 4, and the third = stays with the right operand.
    next = at + op.length;
  }
  return found;
}

export function parseComparison(source: string): WhenComparison | WhenParseError {
  let text = source.trim();
  if (!text) return { error: say('engine.check.emptyCondition') };
  let negated = false;
  // Each ! flips the result, so "!!x" equals "x". A leading != is left alone, so that it is
  // reported as an operator without a left side.
  while (text.startsWith('!') && !text.startsWith('!=')) {
    negated = !negated;
    text = text.slice(1).trim();
  }
  if (!text) return { error: say('engine.check.nothingToNegate') };
  const [first, second] = findOperators(text);
  if (second) return { error: say('engine.check.twoOperators', { or: '||' }) };
  if (!first) return { negated, left: text };
  const { op, at } = first;
  const left = text.slice(0, at).trim();
  const right = text.slice(at + op.length).trim();
  return left && right
    ? { negated, left, op, right }
    : { error: say('engine.check.oneSidedOperator', { operator: op }) };
}

export function parseWhen(expression: string): ParsedWhen | WhenParseError {
  if (!expression.trim()) return { error: say('engine.check.emptyGuard') };
  const groups = splitTop(expression, ' || ').map((group) => splitTop(group, ' && ').map(parseComparison));
  // The first error in reading order is returned for the whole expression. Only when there is none
  // do the groups hold nothing but comparisons, which the cast relies on.
  return groups.flat().find((entry) => 'error' in entry) ?? { anyOf: groups as WhenComparison[][] };
}

/** Trims first: replies of models often end in a line feed. */
export function unquote(operand: string): string {
  const text = operand.trim();
  return /^(["'])([^]*)\1$/.exec(text)?.[2] ?? text;
}

/**
 * `resolve` receives operands with their quotes still on; these are removed from what it returns.
 * Only the test of a lone operand ignores case, the operators don't.
 */
export function evaluateWhen({ anyOf }: ParsedWhen, resolve: (operand: string) => string): boolean {
  const compare = ({ left, op, right = '' }: WhenComparison) => {
    const value = unquote(resolve(left));
    if (!op) return !FALSEY.includes(value.toLowerCase());
    const other = unquote(resolve(right));
    // For != the equality has to be false: "a" and "b" give false === false, which is true.
    return op === 'contains' ? value.includes(other) : (value === other) === (op === '==');
  };
  // The inequality of two booleans applies the negation: a true comparison fails when negated, and
  // a false one then holds.
  return anyOf.some((group) => group.every((comparison) => compare(comparison) !== comparison.negated));
}

/** What was meant as a comparison, but is read as text: "${params.n} > 5" always counts as true. */
function textForComparison({ left, op, right = '' }: WhenComparison): string | undefined {
  // A right side starting with = is what "a === b" leaves, namely "= b".
  if (op) return right.startsWith('=') ? right : undefined;
  const text = unquote(left).replace(/\$\{[^}]*\}/g, '');
  return ['true', ...FALSEY].includes(text.trim().toLowerCase()) ? undefined : left;
}

export function checkWhen(
  expression: string | undefined,
  at: string,
  failure: 'engine.check.unreadableGuard' | 'engine.check.unreadableLoop',
  findings: Findings,
  hint = '',
): void {
  if (expression === undefined) return;
  const parsed = parseWhen(expression);
  if ('error' in parsed) return findings.error(at, say(failure, { reason: parsed.error }), WHEN_SYNTAX + hint);
  for (const text of parsed.anyOf.flat().map(textForComparison)) {
    if (text) findings.warn(at, say('engine.check.guardIsText', { text }), WHEN_SYNTAX + hint);
  }
}
