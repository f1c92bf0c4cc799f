/*
 * Checks the parsing in a thread against JSON.parse, with chunks of one byte, so that longer
 * characters are whole only after the chunks are joined.
 */
import { expect, test } from 'vitest';
import { parseJsonAside } from './parse-aside.ts';

/** Cut everywhere, also within a character. */
const parse = (text: string) => parseJsonAside([...Buffer.from(text)].map((byte) => Uint8Array.of(byte)));

test.each(['null', '"ż😀"', '{"__proto__":{"value":[]},"keys":[[[[1]]],{},null],"2":0}'])('reads %s', async (text) => {
  expect(JSON.stringify(await parse(text))).toBe(JSON.stringify(JSON.parse(text)));
});

test('fails on what is no JSON', () => expect(parse('{"a":')).rejects.toThrow('JSON'));
