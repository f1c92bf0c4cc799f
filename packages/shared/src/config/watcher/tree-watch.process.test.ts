import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchTree } from './tree-watch.ts';

test('tells its listener nothing of files that configure nothing', async () => {
  const root = mkdtempSync(join(tmpdir(), 'tree-watch-'));
  const heard: string[] = [];
  const watch = watchTree(root, (path) => heard.push(path));
  onTestFinished(() => {
    watch.dispose();
    rmSync(root, { recursive: true });
  });
  await vi.waitFor(() => {
    for (const name of ['build.log', 'permissions.json']) writeFileSync(join(root, name), '{}');
    expect(heard).toContain('permissions.json');
  }, 20_000);
  expect(heard).not.toContain('build.log');
}, 30_000);
