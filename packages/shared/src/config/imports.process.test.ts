import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';

const SOURCES = join(import.meta.dirname, '..');
const FOLDERS = [
  'automations',
  'colors',
  'config',
  'config/checks',
  'config/llm',
  'config/models',
  'config/preferences',
  'config/schemas',
  'config/themes',
  'config/validators',
  'credentials',
  'docs',
  'i18n',
  'icons',
  'labels',
  'permissions',
  'statuses',
  'utils',
  'utils/content',
  'utils/disk',
  'utils/network',
  'workspaces',
];

// A circle of imports shows only when it is entered at the wrong end, so every module has to be the first one once.
it.each(FOLDERS)('loads every module of %s by itself', async (folder) => {
  const names = readdirSync(join(SOURCES, folder)).filter((name) => /(?<!\.test|\.d)\.ts$/.test(name));
  expect(names).not.toEqual([]);
  for (const name of names) {
    vi.resetModules();
    await import(/* @vite-ignore */ join(SOURCES, folder, name));
  }
});
