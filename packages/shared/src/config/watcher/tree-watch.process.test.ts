/*
 * Lets the watch run on real temporary folders and collects the paths it reports. Events arrive at
 * a time the system chooses, so each test writes its files again until the expected path is heard,
 * and only then judges the rest.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchTree } from './tree-watch.ts';

// The platform is passed in, so both ways of watching run on one system: folder by folder for
// linux, recursively for darwin.
test.each(['linux', 'darwin'] as const)('on %s, tells nothing of files that configure nothing', async (platform) => {
  const root = mkdtempSync(join(tmpdir(), 'tree-watch-'));
  for (const folder of ['build', 'labels']) mkdirSync(join(root, folder));
  const heard: string[] = [];
  const watch = watchTree(root, (path) => heard.push(path), platform);
  onTestFinished(() => {
    watch.dispose();
    rmSync(root, { recursive: true });
  });
  await vi.waitFor(() => {
    // The build files are written before the labels file, which serves as the sign that events get
    // through.
    for (const name of ['build.log', 'build/config.json', 'labels/config.json']) writeFileSync(join(root, name), '{}');
    expect(heard).toContain('labels/config.json');
  });
  expect(heard.filter((path) => path.startsWith('build'))).toEqual([]);
});

test('hears of a folder also after an entry of the same name is gone', async () => {
  const root = mkdtempSync(join(tmpdir(), 'tree-watch-'));
  mkdirSync(join(root, 'skills/skills'), { recursive: true });
  const heard: string[] = [];
  const watch = watchTree(root, (path) => heard.push(path));
  onTestFinished(() => {
    watch.dispose();
    rmSync(root, { recursive: true });
  });
  // Dropping the watch of skills/skills must leave the one of its parent skills open, which
  // reports the later file.
  rmSync(join(root, 'skills/skills'), { recursive: true });
  await vi.waitFor(() => {
    writeFileSync(join(root, 'skills/later'), '');
    expect(heard).toContain('skills/later');
  });
});
