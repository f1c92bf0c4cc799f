import { expect, it } from 'vitest';
import { parseBadges } from './message-badges.ts';

const SOUND = { type: 'context', label: 'Labels', rawText: 'Hello', start: 0, end: 5 };

it.each([
  ['a sound one', [SOUND], [SOUND]],
  ['no records', [null, 'text', 3], []],
  ['a label that can’t be drawn', [{ ...SOUND, label: { a: 1 } }], []],
  ['a place outside the text', [{ ...SOUND, start: -2 }], []],
  ['an icon', [{ ...SOUND, iconDataUrl: 'https://example.com/seen.png' }], [SOUND]],
])('the badges of a link: %s', (_what, given, kept) => {
  expect(parseBadges(JSON.stringify(given), 'Hello there')).toEqual(kept);
});
