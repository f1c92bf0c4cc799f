/*
 * Pins the edge cases of the file list's helpers: rounding of sizes, choice of a category by
 * extension, search, and the order of months. The `file` factory fills in a plain generated file,
 * so each test names just the fields it depends on.
 */
import type { WorkspaceFile } from '@velto/shared/protocol/sessions';
import { expect, test } from 'vitest';
import { fileCategory, filterFiles, filterMedia, formatSize, groupByMonth } from './workspace-files.ts';

const file = (name: string, more?: Partial<WorkspaceFile>): WorkspaceFile => ({
  name,
  path: name,
  size: 0,
  sessionId: 's',
  origin: 'generated',
  category: 'other',
  ...more,
});

// 1536 / 1024 is 1.5 and rounds up to 2. One byte below 1024 ** 2 is still counted in KB, where it
// rounds to 1024.
test.each([
  [1023, '1023 B'],
  [1536, '2 KB'],
  [1_048_575, '1024 KB'],
  [1_048_576, '1.0 MB'],
])('%i bytes are %s', (bytes, text) => {
  expect(formatSize(bytes)).toBe(text);
});

test.each([
  ['a.JSON', 'data'],
  ['a.csv', 'sheet'],
  ['a.tar.gz', 'archive'],
  ['png', 'other'],
])('%s is %s', (name, category) => {
  expect(fileCategory(name)).toBe(category);
});

test('the prefix under which an upload is stored is not searched', () => {
  const name = '0A1B2C3D-0000-0000-0000-000000000000_report.pdf';
  const files = [file(name, { origin: 'upload' }), file(name)];
  expect(filterFiles(files, '0a1b', 'all')).toEqual([files[1]]);
  expect(filterFiles(files, '  Report ', 'upload')).toEqual([files[0]]);
});

test('an umlaut is found however the file system wrote it', () => {
  // The second name has a plain U, so a search that merely dropped accents would fail here.
  const files = [file('Übersicht.pdf'.normalize('NFD')), file('Ubersicht.pdf')];
  expect(filterFiles(files, 'über'.normalize('NFC'), 'all')).toEqual([files[0]]);
  expect(filterMedia(files, 'über'.normalize('NFC'))).toEqual([files[0]]);
});

test('months stand newest first, and files without a time last', () => {
  // A time of 0 counts as none. Months in the keys start at 0, so '2026-2' is March.
  const files = [
    file('a', { mtime: 0 }),
    file('b', { mtime: Date.UTC(2026, 0, 9) }),
    file('c', { mtime: Date.UTC(2026, 2, 9) }),
  ];
  expect(groupByMonth(files).map(({ key }) => key)).toEqual(['2026-2', '2026-0', 'unknown']);
});
