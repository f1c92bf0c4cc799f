/*
 * Checks how a folder is displayed, flagged and sorted, and how the recent ones are stored. The
 * first group calls pure helpers; the second goes through `localStorage`, which is emptied after
 * each test.
 */
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, describe, expect, it } from 'vitest';
import { addRecentWorkingDir, getRecentWorkingDirs, removeRecentWorkingDir } from './recent-working-dirs.ts';
import { deriveSelectionFlags, deriveSortedRecent, formatPathForDisplay } from './working-directory.ts';

describe('the working folder', () => {
  // `formatPathForDisplay` takes its words from the shared i18n instance, so that has to be set up
  // before the texts are compared.
  beforeAll(() => void setupI18n([initReactI18next]));

  // `/home/adam` begins with the letters of `/home/ada` but does not lie in it, so it keeps its
  // full path.
  it.each([
    ['/home/ada/code/app', 'in code/app'],
    ['/home/ada', 'in /'],
    ['/home/adam/app', 'in /home/adam/app'],
    [undefined, ''],
  ])('%s reads "%s"', (path, expected) => expect(formatPathForDisplay(path, '/home/ada')).toBe(expected));

  // The root has no base name and so no `folderName`, yet it is a chosen folder. The session's own
  // folder is none, and offers no reset.
  it.each([
    ['/code/app', '/s', { hasFolder: true, folderName: 'app', showReset: true }],
    ['/code/app', undefined, { hasFolder: true, folderName: 'app', showReset: false }],
    ['/', '/s', { hasFolder: true, folderName: undefined, showReset: true }],
    ['/s', '/s', { hasFolder: false, folderName: undefined, showReset: false }],
    [undefined, undefined, { hasFolder: false, folderName: undefined, showReset: false }],
  ])('%s in a session at %s', (path, own, flags) => expect(deriveSelectionFlags(path, own)).toEqual(flags));

  // Case is ignored: by plain character order `Banana` and `Zebra` would come before `apple`.
  it('stands apart from the others, which are sorted by name', () => {
    const recent = ['/p/Zebra', '/p/apple', '/q/Banana', '/q/now'];
    expect(deriveSortedRecent(recent, '/q/now')).toEqual(['/p/apple', '/q/Banana', '/p/Zebra']);
  });
});

describe('recent folders', () => {
  afterEach(() => localStorage.clear());

  // After 26 additions `/p/0` has dropped out and `/p/25` leads. Adding `/p/5` again moves it to
  // the front without making the list longer, and the blank path changes nothing.
  it('are kept by workspace, the latest first, each once and 25 at most', () => {
    for (let index = 0; index < 26; index += 1) addRecentWorkingDir(`/p/${index}`, 'w');
    addRecentWorkingDir('/p/5', 'w');
    addRecentWorkingDir('  ', 'w');
    const known = getRecentWorkingDirs('w');
    expect(known.slice(0, 3)).toEqual(['/p/5', '/p/25', '/p/24']);
    expect([known.length, known.includes('/p/0')]).toEqual([25, false]);
    expect(removeRecentWorkingDir('/p/5', 'w')).not.toContain('/p/5');
    expect(getRecentWorkingDirs('other')).toEqual([]);
  });
});
