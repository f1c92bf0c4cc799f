import { expect, it, vi } from 'vitest';
import { selectOfferedTools } from './offered-tools.ts';

const text = { type: 'string' };
const properties = { a: text, b: text };

it.each([
  [{ properties: { a: { type: 'array' } } }, { properties: { a: { type: 'array', items: {} } } }],
  [
    { properties: { a: { type: 'array', items: [text, text] } } },
    { properties: { a: { type: 'array', items: { anyOf: [text, text] } } } },
  ],
  [{ properties, anyOf: [{ required: ['a'] }, { required: ['b'] }], not: { required: ['a', 'b'] } }, { properties }],
  [{ oneOf: [{ properties: { a: text } }, { properties: { b: text } }] }, { properties }],
])('makes of a schema what every provider takes: %j', (given, accepted) => {
  const tool = (schema: object) => ({ name: 'find', inputSchema: { type: 'object' as const, ...schema } });
  expect(selectOfferedTools([tool(given)], vi.fn())).toEqual([tool(accepted)]);
});
