/*
 * Fills a fresh folder with conflict copies and ordinary files, then checks which slip is noted
 * and that it goes with the copies.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, vi } from 'vitest';
import { getFileSlips } from '../utils/disk/last-sound.ts';
import { noteConflictCopies } from './conflict-copies.ts';

it('names what a syncing program has kept of another computer, and nothing else', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const root = join(freshConfigFolder(), 'shared');
  // In the order of the search, as the slip joins names as found: root, `labels`, then the
  // sessions' folders.
  const copies = [
    "automations (Ann's conflicted copy 2026-05-02).json",
    'labels/config.sync-conflict-20260502-101500-ABCDEFG.json',
    'sessions/260502-calm-river/session (In Konflikt stehende Kopie von Ann).jsonl',
  ];
  // `src` isn't searched, though `session-conflict.md` would match; of `skills/conflict/SKILL.md`
  // only the file's own name is tested.
  const others = ['conflicts.json', 'config.json', 'config.js', 'src/session-conflict.md', 'skills/conflict/SKILL.md'];
  for (const name of [...copies, ...others]) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), '{}');
  }
  await noteConflictCopies(root);
  const path = join(root, copies[0]!);
  expect(getFileSlips()).toContainEqual({ path, spoils: 'copies', names: copies.join(', ') });
  for (const name of copies) rmSync(join(root, name));
  // Finding none, this returns before `noteSlip`, so the earlier slip has to drop out without
  // being replaced.
  await noteConflictCopies(root);
  expect(getFileSlips().filter(({ spoils }) => spoils === 'copies')).toEqual([]);
});
