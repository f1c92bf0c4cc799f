/*
 * Checks that `markQuery` ignores case, takes the signs of a query literally and escapes text
 * inside and outside the marks.
 */
import { expect, test } from 'vitest';
import { markQuery } from './pdf-search.ts';

test.each([
  ['Total and total', 'TOTAL', '<mark>Total</mark> and <mark>total</mark>'],
  ['1.5 (net) or 125 net', '.5 (net', '1<mark>.5 (net</mark>) or 125 net'],
  ['<img src=x> &lt;', '<img', '<mark>&lt;img</mark> src=x> &amp;lt;'],
])('%s is marked for %s and never becomes markup', (text, query, marked) => {
  expect(markQuery(text, query)).toBe(marked);
});
