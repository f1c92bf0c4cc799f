/*
 * Holds the piecewise reader and writer against the platform's own JSON, with values that parse,
 * texts that may not and members that JSON leaves out. Texts are cut at fixed sizes, so that
 * strings, escapes and numbers break at many different places.
 */
import { expect, it } from 'vitest';
import { jsonFragments, parseJsonPieces } from './json-pieces.ts';

async function* inPieces(text: string, size: number) {
  for (let start = 0; start < text.length; start += size) yield text.slice(start, start + size);
}

const bundle = {
  text: 'a "quoted" \\ backslash \\\\" and \n a brace } ] ,',
  escapes: ['\\', '\\\\', '"', '\\"', '', 'ü💡\u2028'],
  numbers: [0, -1.5e-7, 1e21, true, false, null],
  empty: [{}, [], [[]], [{}], { a: {} }],
  session: { header: { id: 'x' }, messages: [{ id: 1, parts: [{ text: '[{"' }] }, { id: 2 }] },
  files: [{ name: 'a', data: '\\'.repeat(9) }],
};

it.each([1, 2, 3, 7, 10_000])('reads what was cut into pieces of %i characters', async (size) => {
  // The bundle as a string is one long text full of escaped quotes, which tests the counting of
  // backslashes across cuts.
  for (const value of [bundle, JSON.stringify(bundle), [], {}, '', 12, null, [1, [2, [3, [4, [5]]]]]]) {
    for (const text of [JSON.stringify(value), ` ${JSON.stringify(value, null, 2)}\n`]) {
      expect(await parseJsonPieces(inPieces(text, size))).toEqual(value);
    }
  }
});

it('fails where the whole text would fail', async () => {
  const texts = [
    '',
    ' ',
    '{',
    '[1,]',
    '{"a":1,}',
    '{"a" 1}',
    '{a:1}',
    '[1 2]',
    '1 2',
    '[1]]',
    '[1}',
    'nul',
    '"a',
    '"\\',
    '{"a":{"b":[1,[2}]}}',
  ];
  const whole = JSON.stringify(bundle);
  // Every fifth position gives a text that ends there and one that lacks a single character. The
  // latter may still be valid JSON, so the platform decides below what to expect.
  for (let cut = 1; cut < whole.length; cut += 5)
    texts.push(whole.slice(0, cut), whole.slice(0, cut) + whole.slice(cut + 1));
  for (const text of texts) {
    let expected: unknown = 'failed';
    try {
      expected = JSON.parse(text);
    } catch {}
    for (const size of [1, 4, 1000]) {
      // The text stands on both sides so that a mismatch shows which one caused it.
      expect([text, await parseJsonPieces(inPieces(text, size)).catch(() => 'failed')]).toEqual([text, expected]);
    }
  }
});

it('keeps a field that is named like a prototype a field', async () => {
  const value = (await parseJsonPieces(inPieces('{"__proto__":{"admin":true}}', 5))) as { admin?: boolean };
  // Plain assignment to that key would set the prototype, and the inherited field would be found
  // here.
  expect(value.admin).toBeUndefined();
  expect(Object.keys(value)).toEqual(['__proto__']);
});

it('writes what the platform writes', () => {
  // Fields without a JSON form vanish, but in a list they become null. Of the nested lists, the
  // outer two are walked and the rest goes to the platform whole.
  const odd = {
    none: undefined,
    call: () => 1,
    date: new Date(0),
    list: [undefined, () => 1, new Date(1)],
    deep: [[[[undefined]]]],
  };
  for (const value of [bundle, odd, [], {}, null, 'x', 1]) {
    expect([...jsonFragments(value)].join('')).toBe(JSON.stringify(value));
  }
});
