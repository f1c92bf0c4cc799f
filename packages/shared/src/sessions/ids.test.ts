/*
 * Pins down the form of session ids: how they are drawn, numbered, parsed, refused and turned into
 * folder names. `drawHighComet` queues results for the next two calls of `Math.random`, so it has
 * to run right before the draw it steers. Later draws are random again.
 */
import { expect, test, vi } from 'vitest';
import {
  ADJECTIVES,
  generateDatePrefix,
  generateUniqueSessionId,
  NOUNS,
  parseSessionId,
  sanitizeSessionId,
  validateSessionId,
} from './ids.ts';

/**
 * Late in the evening, local time: west of Greenwich the UTC day is already 1 March, so a prefix
 * taken from UTC would fail there.
 */
const day = new Date(2026, 1, 28, 23, 30);

function drawHighComet() {
  // The half aims at the middle of a word's slot: index 3 of 10 gives 0.35, and 3.5 rounds down to
  // 3.
  const index = (words: readonly string[], word: string) => (words.indexOf(word) + 0.5) / words.length;
  vi.spyOn(Math, 'random').mockReturnValueOnce(index(ADJECTIVES, 'high')).mockReturnValueOnce(index(NOUNS, 'comet'));
}

test('an id is the local day, an adjective and a noun, numbered from 2 when taken', () => {
  expect(generateDatePrefix(day)).toBe('260228');
  drawHighComet();
  expect(generateUniqueSessionId([], day)).toBe('260228-high-comet');
  drawHighComet();
  expect(generateUniqueSessionId(['260228-high-comet'], day)).toBe('260228-high-comet-2');
});

test('another name is drawn when all numbers are taken, and a random end when all names are', () => {
  const taken = new Set(['260228-high-comet']);
  for (let i = 2; i < 100; i++) taken.add(`260228-high-comet-${i}`);
  drawHighComet();
  expect(generateUniqueSessionId(taken, day)).not.toContain('high-comet');

  // It has to be a `Set`, since any other iterable is copied into a new one and would lose this
  // `has`.
  const everything = new (class extends Set<string> {
    override has = () => true;
  })();
  expect(generateUniqueSessionId(everything, day)).toMatch(/^260228-[a-z]+-[a-z]+-[0-9a-f]{1,4}$/);
});

test('parsing', () => {
  expect(parseSessionId('260228-high-comet-3')).toEqual({
    datePrefix: '260228',
    date: new Date(2026, 1, 28),
    slug: 'high-comet',
    suffix: 3,
  });
  // `toEqual` overlooks keys that hold undefined, so the absence of the key needs its own check.
  expect(parseSessionId('260228-high-comet')).not.toHaveProperty('suffix');
  for (const id of ['260228-High-comet', '2602-high-comet', '260228-very-high-comet', '260228-high-comet-a1']) {
    expect(parseSessionId(id)).toBeUndefined();
  }
});

// '..' is its own basename, so it passes the path check and only the pattern stops it.
test.each([
  ['', 'ID is required'],
  [7, 'ID is required'],
  ['../secrets', 'path traversal detected'],
  ['a.b', 'Invalid session ID format'],
  ['..', 'Invalid session ID format'],
])('the id %j from outside is refused', (id, message) => expect(() => validateSessionId(id)).toThrow(message));

test('every id names a folder directly inside the sessions folder', () => {
  for (const id of ['260228-high-comet-2', 'Any_id-7']) {
    validateSessionId(id);
    expect(sanitizeSessionId(id)).toBe(id);
  }
  for (const id of ['', '.', '..', '../../x', 'a\\b', 'a/b']) expect(sanitizeSessionId(id)).toMatch(/^[\w-]+$/);
});
