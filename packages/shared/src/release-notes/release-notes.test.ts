import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ReleaseNotes } from './release-notes.ts';

let root: string;
let notes: ReleaseNotes;
const write = (folder: string, name: string) => writeFileSync(join(root, folder, name), `# ${name} - Title\n\nBody\n`);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-notes-'));
  mkdirSync(join(root, 'bundled'));
  for (let minor = 0; minor < 12; minor++) write('bundled', `0.${minor}.0.md`);
  for (const name of ['0.47.1.md', 'next.md', 'notes.txt']) write('bundled', name);
  notes = new ReleaseNotes({ findBundled: () => join(root, 'bundled'), user: join(root, 'user') });
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('the ten newest notes are shown, the newest first', () => {
  const shown = notes.combine().split('\n---\n');
  expect(shown.map((note) => /# 0\.(\d+)/.exec(note)![1])).toEqual([
    '47',
    '11',
    '10',
    '9',
    '8',
    '7',
    '6',
    '5',
    '4',
    '3',
  ]);
  expect(notes.latestVersion).toBe('0.47.1');
});

test('the first call brings the user up to date', () => {
  mkdirSync(join(root, 'user'));
  write('user', '0.0.9.md');
  notes.initialize();
  expect(readdirSync(join(root, 'user'))).toEqual([...notes.notes.keys()].toSorted());
  write('user', '0.0.9.md');
  notes.initialize();
  expect(readdirSync(join(root, 'user'))).toHaveLength(14);
});

test('without the shipped notes, those of an earlier start are shown', () => {
  const user = join(root, 'bundled');
  expect(new ReleaseNotes({ findBundled: () => undefined, user }).latestVersion).toBe('0.47.1');
  expect(new ReleaseNotes({ findBundled: () => undefined, user: join(root, 'none') }).combine()).toBe('');
});
