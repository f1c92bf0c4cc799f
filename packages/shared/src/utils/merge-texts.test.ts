import { expect, it } from 'vitest';
import { mergeTexts } from './merge-texts.ts';

it.each([
  // base, theirs, ours, merged
  ['Buy', 'Buy', 'Buy bread', 'Buy bread'],
  ['Buy', 'Buy bread', 'Buy', 'Buy bread'],
  ['Buy', 'Buy bread', 'Buy bread', 'Buy bread'],
  ['Buy', 'Buy bread', 'Buy milk', 'Buy bread milk'],
  ['', 'bread', 'milk', 'bread milk'],
  ['Buy bread', 'Please buy bread', 'Buy bread today', 'Please buy bread today'],
  ['Buy bread', 'Buy bread today', 'Please buy bread', 'Please buy bread today'],
  ['Buy red wine', 'Buy white wine', 'Buy dry wine', 'Buy white dry wine'],
  ['Buy', 'Buy milk', 'Buyers', 'Buyers milk'],
  // A message that both windows got back, one of them below something else.
  ['', 'One\n\nTwo', 'Two', 'One\n\nTwo'],
  ['Hm', 'Hm\n\nTwo', 'Hm\n\nOne\n\nTwo', 'Hm\n\nOne\n\nTwo'],
  // Sent over there, while one more word came here.
  ['Buy bread', '', 'Buy bread now', ' now'],
  ['Buy bread now', 'Buy now', 'Buy bread, now!', 'Buy bread, now!'],
])('%j, made %j there and %j here, is %j', (base, theirs, ours, merged) => {
  expect(mergeTexts(base, theirs, ours)).toBe(merged);
});
