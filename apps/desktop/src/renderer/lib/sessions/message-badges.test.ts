/*
 * Checks how badges are read from JSON text, how a message is reduced to the user's own words, and
 * how a plan's path becomes a file badge.
 */
import { expect, it } from 'vitest';
import { getOwnWords, parseBadges, withWordingBadges } from './message-badges.ts';
import { buildPlanApprovalMessage } from './plan-approval.ts';

/**
 * Fits `Hello there`: the parser cuts `rawText` anew from 0 to 5, which gives `Hello` again.
 */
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

it.each([
  ['an accepted plan', buildPlanApprovalMessage(), ''],
  ['an accepted plan with a remark', buildPlanApprovalMessage({ draftInput: 'Keep it small' }), 'Keep it small'],
  ['an edit', 'Rename it\n<edit_request>\nin config.json\n</edit_request>', 'Rename it'],
])('a stop gives back what the user wrote: %s', (_what, message, words) => {
  expect(getOwnWords(message)).toBe(words);
});

// The second path has backslashes and a space, so the match must run on to ` and execute it`.
it.each(['plans/x.md', 'C:\\Users\\Jörg Müller\\plans\\x.md'])('names a plan by its file: %s', (filePath) => {
  expect(withWordingBadges(`Read the plan at ${filePath} and execute it.`, [])).toMatchObject([
    { label: 'x.md', filePath },
  ]);
});
