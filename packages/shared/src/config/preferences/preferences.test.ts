/*
 * Runs the preferences module and its two texts against a real file in a fresh configuration
 * folder for each test. Most tests write the file through `store`, call the functions, and compare
 * the result or what is then on disk. They cover damaged files, merging, saves that should be
 * skipped, and the exact wording of the prompt block.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { formatPreferencesDisplay, formatPreferencesForPrompt } from './preferences-text.ts';
import * as preferences from './preferences.ts';

let folder: string;
beforeEach(() => {
  // Warnings are silenced, since several tests store damaged files on purpose.
  vi.spyOn(console, 'warn').mockReturnValue();
  folder = freshConfigFolder();
});

const path = preferences.getPreferencesPath();
/**
 * A string is written as it is, which lets a test store broken JSON; other values are serialised.
 */
const store = (value: unknown) => writeFileSync(path, typeof value === 'string' ? value : JSON.stringify(value));

// The first three are valid JSON but not records, and the last two don't parse at all. Either way
// the old text must survive in a copy beside the file once a save replaces it.
it.each(['null', '[1]', '"text"', '{', ''])('reads %s as no preferences and keeps it on the next save', (text) => {
  store(text);
  expect(preferences.getPersistedUiLanguage()).toBeUndefined();
  expect(formatPreferencesForPrompt()).toBe('');
  preferences.setPersistedUiLanguage('hu');
  expect(preferences.getPersistedUiLanguage()).toBe('hu');
  const copy = readdirSync(folder).find((name) => name.startsWith('preferences.json.unreadable-'));
  expect(readFileSync(`${folder}/${copy}`, 'utf8')).toBe(text);
});

it('merges location and viewer options field by field and drops the old language key', () => {
  // The old `language` key is missing from the expected record, because loading strips it and the
  // save then writes the record without it.
  store({ name: 'Ada', language: 'de', location: { city: 'Pécs', country: 'Hungary' }, diffViewer: { wrap: true } });
  // `name: undefined` must leave "Ada" in place, and the region must join the stored city and
  // country, not replace them.
  const merged = preferences.updatePreferences({ name: undefined, location: { region: 'Baranya' }, timezone: 'CET' });
  const expected = {
    name: 'Ada',
    timezone: 'CET',
    location: { city: 'Pécs', region: 'Baranya', country: 'Hungary' },
    diffViewer: { wrap: true },
    updatedAt: expect.any(Number),
  };
  expect(merged).toEqual(expected);
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(expected);
});

it('writes the language only when it changes', () => {
  preferences.setPersistedUiLanguage('hu');
  const before = readFileSync(path, 'utf8');
  preferences.setPersistedUiLanguage('hu');
  // A second save would normally show here through its new `updatedAt`, so equal text means that
  // the write was skipped.
  expect(readFileSync(path, 'utf8')).toBe(before);
  expect(preferences.resolveTitleLanguageName()).toBe('Magyar');
  // "xx" is no known language, so it reads as unset and no title language comes back.
  store({ uiLanguage: 'xx', includeCoAuthoredBy: false });
  expect(preferences.resolveTitleLanguageName()).toBeUndefined();
  expect(preferences.getCoAuthorPreference()).toBe(false);
});

describe('the block of the system prompt', () => {
  // Written out here in full, so a change to the heading's wording or blank line fails these
  // cases.
  const HEADING = '## User Preferences - User has explicitly set these preferences, so adhere to them\n\n';
  it.each([
    [{ updatedAt: 1, uiLanguage: 'en' }, ''],
    [{ name: 'Ada' }, `${HEADING}- Name: Ada\n- Preferred language: English\n`],
    [{ location: { city: '' } }, `${HEADING}- Preferred language: English\n`],
    [
      { location: { city: 'Pécs', country: 'Hungary' }, notes: 'Short answers.' },
      `${HEADING}- Location: Pécs, Hungary\n- Preferred language: English\n\n### Notes about this user\nShort answers.\n`,
    ],
  ])('for %j', (stored, expected) => {
    store(stored);
    expect(formatPreferencesForPrompt()).toBe(expected);
  });
});

it('tells the user what is stored and where', () => {
  expect(formatPreferencesDisplay()).toContain('**Status:** Nothing saved yet.');
  store({ name: 'Ada' });
  // `[^]*` also matches line breaks, and the closing `$` requires the path of the file to be the
  // last line.
  expect(formatPreferencesDisplay()).toMatch(/- Name: Ada\n- Timezone: \(not set\)\n[^]*\*\*Config file:\*\* `.*`$/);
});
