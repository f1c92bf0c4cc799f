/*
 * Checks that cutting a message into pieces leaves its parsed content unchanged, and that byte
 * lengths are compared correctly at the limit.
 */
import type { MessageEnvelope } from '@velto/shared/protocol/envelope';
import { expect, test } from 'vitest';
import { isLongerThan, serializeEnvelope, serializeInPieces } from './codec.ts';

test.each([
  ['nothing long', { small: ['x', new Uint8Array(3)] }, 1],
  ['a text whose characters lie across the cuts', `x${'😀'.repeat(300_000)}`, 4],
  ['half characters', `${'\ud83d'.repeat(400_000)}"`, 3],
  ['bytes', { list: [new Uint8Array(1_000_001).fill(7), 'x', 'y'.repeat(400_000)] }, 8],
  ['many small values', Array.from({ length: 200_000 }, () => 'a😀'), 5],
])('%s is sent as it would be at once', (_name, result, fewestPieces) => {
  const envelope: MessageEnvelope = { id: '1', type: 'response', result };
  const sent = serializeInPieces(envelope);
  // Each piece is turned into UTF-8 on its own, as separate sends would do. A surrogate pair cut
  // in two would become replacement characters here, and the comparison below would fail.
  const pieces = typeof sent === 'string' ? [sent] : Array.from(sent, (piece) => Buffer.from(piece));
  expect(pieces.length).toBeGreaterThanOrEqual(fewestPieces);
  const text = pieces.join('');
  expect(JSON.parse(text)).toEqual(JSON.parse(serializeEnvelope(envelope)));
});

test('a long message says what was true when it was sent', () => {
  const result = { text: 'x'.repeat(300_000), state: 'before' };
  const sent = serializeInPieces({ id: '1', type: 'response', result }) as Iterable<string>;
  result.state = result.text = 'after';
  expect(JSON.parse([...sent].join(''))).toMatchObject({ result: { text: 'x'.repeat(300_000), state: 'before' } });
});

// The last two rows have three characters but 2 + 2 + 3 = 7 bytes, so the length alone cannot
// decide and the bytes are counted: 7 exceeds 5, but not 7.
test.each([
  [5, 'abcde', false],
  [5, 'abcdef', true],
  [5, 'äö€', true],
  [7, 'äö€', false],
])('more than %i bytes: %s', (bytes, text, isLonger) => {
  expect(isLongerThan(bytes, text)).toBe(isLonger);
});
