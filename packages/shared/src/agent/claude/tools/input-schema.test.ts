/*
 * Runs tool schemas through the conversion and compares the whole result, from ordinary ones to
 * input that is no schema.
 */
import { expect, it } from 'vitest';
import { toInputSchema } from './input-schema.ts';

const text = { type: 'string' };
const $defs = { Page: { type: 'object', properties: { id: text }, required: ['id'] } };
const limited = {
  type: 'object',
  properties: { parent: { $ref: '#/$defs/Page' }, size: { type: ['integer', 'null'], default: 5, maximum: 9 } },
  $defs,
};

// Each row holds a name, the given schema and the expected one. With choices, properties are
// pooled but requirements are intersected: the first demands a and b, the second only a, so a
// alone stays required. The reference to itself is followed once, found again among those seen,
// and then dropped.
it.each<[string, unknown, unknown]>([
  ['leaves what is inside as it is', limited, limited],
  ['follows a reference at the top', { $ref: '#/$defs/Page', $defs }, { ...$defs.Page, $defs }],
  [
    'takes all of several at the top',
    { allOf: [{ $ref: '#/$defs/Page' }, { properties: { b: text } }], $defs },
    { type: 'object', properties: { id: text, b: text }, required: ['id'], $defs },
  ],
  [
    'demands only what each choice at the top does',
    {
      anyOf: [
        { properties: { a: text, b: text }, required: ['a', 'b'] },
        { properties: { a: text }, required: ['a'] },
      ],
    },
    { type: 'object', properties: { a: text, b: text }, required: ['a'] },
  ],
  ['makes an object of nothing', undefined, { type: 'object' }],
  ['makes an object of what is no schema', { anyOf: 'a', $ref: '#/nowhere' }, { type: 'object' }],
  ['ends at a reference to itself', { $ref: '#' }, { type: 'object' }],
])('%s', (_name, given, expected) => {
  expect(toInputSchema(given)).toEqual(expected);
});
