import { expect, test } from 'vitest';
import { attempt } from './attempt.ts';

test('gives what it reads, and the stand-in only where that throws', () => {
  const fail = (): string => {
    throw new Error('unreadable');
  };
  expect(attempt(() => '', 'other')).toBe('');
  expect(attempt(fail)).toBeUndefined();
  expect(attempt(fail, 'other')).toBe('other');
});
