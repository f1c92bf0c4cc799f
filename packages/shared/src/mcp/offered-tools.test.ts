/*
 * Passes one tool at a time through selectOfferedTools and compares the whole result, so each row
 * pairs a given schema with the one that has to be offered in its place.
 */
import { expect, it, vi } from 'vitest';
import { selectOfferedTools } from './offered-tools.ts';

const text = { type: 'string' };
const properties = { a: text, b: text };
/**
 * They differ in their enum, so choiceOf keeps both under anyOf, while equal schemas, such as text
 * given twice for b, become one.
 */
const [make, drop] = ['make', 'drop'].map((name) => ({ enum: [name] }));

it.each([
  [{ properties: { a: { type: 'array' } } }, { properties: { a: { type: 'array', items: {} } } }],
  [
    { properties: { a: { type: 'array', items: [text, make] } } },
    { properties: { a: { type: 'array', items: { anyOf: [text, make] } } } },
  ],
  [{ properties, anyOf: [{ required: ['a'] }, { required: ['b'] }], not: { required: ['a', 'b'] } }, { properties }],
  [{ oneOf: [{ properties: { a: text } }, { properties: { b: text } }] }, { properties }],
  [
    { oneOf: [{ properties: { a: make, b: text } }, { properties: { a: drop, b: text } }] },
    { properties: { a: { anyOf: [make, drop] }, b: text } },
  ],
])('makes of a schema what every provider takes: %j', (given, accepted) => {
  const tool = (schema: object) => ({ name: 'find', inputSchema: { type: 'object' as const, ...schema } });
  expect(selectOfferedTools([tool(given)], vi.fn())).toEqual([tool(accepted)]);
});
