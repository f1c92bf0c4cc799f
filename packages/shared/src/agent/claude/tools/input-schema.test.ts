import { expect, it } from 'vitest';
import { z } from 'zod';
import { jsonPropToInputSchema, jsonSchemaToInputShape } from './input-schema.ts';

const accepts = (schema: unknown, ...values: unknown[]) =>
  values.map((value) => jsonPropToInputSchema(schema).safeParse(value).success);

it.each<[string, unknown, unknown[], boolean[]]>([
  ['numbers of an enumeration', { enum: [1, 2] }, [1, 3], [true, false]],
  ['an integer', { type: 'integer' }, [1, 'x'], [true, false]],
  ['several types', { type: ['string', 'null'] }, ['a', null, 4], [true, true, true]],
  ['one of two', { oneOf: [{ type: 'string' }, { type: 'number' }] }, ['a', 1, true], [true, true, false]],
  ['a list', { type: 'array', items: { type: 'string' } }, [['a'], [1]], [true, false]],
  [
    'all of two',
    { allOf: [{ properties: { a: { type: 'string' } }, required: ['a'] }, { properties: { b: {} } }] },
    [{ a: '' }, {}],
    [true, false],
  ],
  ['nothing', undefined, ['x', {}], [true, true]],
  ['what is no schema', { enum: 'a', oneOf: 'b', allOf: 'c' }, ['x'], [true]],
])('takes %s', (_name, schema, values, expected) => {
  expect(accepts(schema, ...values)).toEqual(expected);
});

it('keeps undeclared properties unless the source forbids them', () => {
  const parse = (additionalProperties?: boolean) =>
    jsonPropToInputSchema({ type: 'object', properties: { a: {} }, additionalProperties }).parse({ a: 1, b: 2 });
  expect([parse(), parse(false)]).toEqual([{ a: 1, b: 2 }, { a: 1 }]);
});

it('ends at a schema that contains itself', () => {
  const node: Record<string, unknown> = { type: 'object' };
  node.properties = { next: node };
  expect(z.looseObject(jsonSchemaToInputShape(node)).safeParse({ next: { next: {} } }).success).toBe(true);
});
