import { expect, it } from 'vitest';
import { coarseDiff } from './coarse-diff.ts';

const lines = (prefix: string) => Array.from({ length: 4000 }, (_, index) => `${prefix}${index}\n`).join('');

it('leaves a few changes in a long file to the real comparison', () => {
  expect(coarseDiff(`a\n${lines('x')}b\n`, `c\n${lines('x')}d\n`)).toBeUndefined();
});

it('loses no changed line of a file that was written anew', () => {
  const shown = coarseDiff(`head\n${lines('old')}tail\n`, `head\n${lines('new')}tail\n`);
  expect(`${shown}\n`).toBe(lines('- old') + lines('+ new'));
});
