/*
 * Checks where the coarse diff takes over from the real comparison, what it then shows, and when
 * colours are left out. The texts are built to pass one limit at a time.
 */
import { expect, it } from 'vitest';
import { coarseDiff, coarsePatch } from './coarse-diff.ts';
import { diffEffort } from './diff-effort.ts';

/**
 * 4000 lines are well over the 1500 changed ones that are still compared.
 */
const lines = (prefix: string) => Array.from({ length: 4000 }, (_, index) => `${prefix}${index}\n`).join('');

it('leaves a few changes in a long file to the real comparison', () => {
  expect(coarseDiff(`a\n${lines('x')}b\n`, `c\n${lines('x')}d\n`)).toBeUndefined();
});

it('loses no changed line of a file that was written anew', () => {
  const shown = coarseDiff(`head\n${lines('old')}tail\n`, `head\n${lines('new')}tail\n`);
  // The result has no line break at its end, while `lines` has one. The equal head and tail are
  // trimmed.
  expect(`${shown}\n`).toBe(lines('- old') + lines('+ new'));
});

it('compares no endless lines', () => {
  // 500,000 characters, over the limit for all changed lines together. Left unchanged, the same
  // line counts for nothing.
  const line = 'f(1);'.repeat(100_000);
  expect(coarseDiff(`a\n${line}\nb`, `a\n${line}g()\nb`)).toBe(`- ${line}\n+ ${line}g()`);
  expect(coarseDiff(`a\n${line}\nb`, `a\n${line}\nc`)).toBeUndefined();
  expect(coarsePatch(`+${line}`)).toBe(`+${line}`);
  // 38,000 characters: few enough in all, but too many for one line.
  const translations = '"save":"Сохранить",'.repeat(2000);
  expect(coarseDiff('', translations)).toBe(`+ ${translations}`);
});

it('shows only the changes of an excerpt that is too long to draw, and a long patch as it is', () => {
  expect(coarseDiff(`a\n${lines('x')}`, `b\n${lines('x')}`, true)).toBe('- a\n+ b');
  expect(coarseDiff(lines('x'), lines('x'), true)).toBe('');
  expect(coarsePatch(lines('+'))).toBe(lines('+'));
});

it.each([
  ['an ordinary file', 'const sum = add(first, second);\n'.repeat(1000), true],
  ['a few lines that keep a grammar busy', `${'(a<'.repeat(300)}\n`.repeat(6), false],
  ['a very long file', 'f(1);\n'.repeat(16_000), false],
])('colours only what is quick: %s', (_name, text, isColoured) => {
  expect(diffEffort(text).tokenizeMaxLength).toBe(isColoured ? undefined : 0);
});
