import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { lockFile } from '@velto/test-kit/lock-file';
import { beforeEach, expect, it, vi } from 'vitest';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE, loadLabelConfig, saveLabelConfig } from './config.ts';

let root: string;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  root = join(freshConfigFolder(), 'workspaces', 'notes');
  mkdirSync(join(root, 'labels'), { recursive: true });
});

const file = () => join(root, LABEL_CONFIG_FILE);

it('seeds a missing file with the default tree', () => {
  expect(loadLabelConfig(root)).toEqual(getDefaultLabelConfig());
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual(getDefaultLabelConfig());
});

it('keeps the labels of a workspace that cannot be written', () => {
  writeFileSync(file(), JSON.stringify({ version: 1, labels: [{ id: 'own', name: 2048, color: 'text-warning' }] }));
  lockFile(file());
  expect(loadLabelConfig(root).labels).toEqual([{ id: 'own', name: '2048', color: 'info' }]);
});

it.each(['{', '{"version": 1}', '{"labels": [{"children": [null]}]}'])(
  'keeps what it cannot use, and a copy when it is replaced: %s',
  (text) => {
    writeFileSync(file(), text);
    const config = loadLabelConfig(root);
    expect(config).toEqual(getDefaultLabelConfig());
    expect(readFileSync(file(), 'utf8')).toBe(text);
    saveLabelConfig(root, config);
    expect(readdirSync(join(root, 'labels')).some((name) => name.includes('.unreadable-'))).toBe(true);
  },
);

it('migrates old colours at every depth', () => {
  const child = { id: 'b', name: 'B' };
  const tree = { labels: [{ id: 'a', name: 'A', color: '#FF0000', children: [{ ...child, color: 'text-accent' }] }] };
  writeFileSync(file(), JSON.stringify(tree));
  const expected = {
    labels: [{ id: 'a', name: 'A', color: { light: '#FF0000' }, children: [{ ...child, color: 'accent' }] }],
  };
  expect(loadLabelConfig(root)).toEqual(expected);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual(expected);
});

it('reads a tree with slips as far as it is sound, and keeps a copy when it is saved', () => {
  const rules = [null, { pattern: 5 }, { pattern: 'x', valueTemplate: 5 }, { pattern: 'y' }];
  const labels = [{ name: 'no id' }, { id: 'a', autoRules: rules }, { id: 'b', name: 'B', autoRules: 5 }];
  writeFileSync(file(), JSON.stringify({ labels }));
  const config = loadLabelConfig(root);
  expect(config.labels).toEqual([
    { id: 'a', name: 'a', autoRules: [{ pattern: 'y' }] },
    { id: 'b', name: 'B' },
  ]);
  for (const _time of [1, 2]) saveLabelConfig(root, config);
  expect(readdirSync(join(root, 'labels')).filter((name) => name.includes('.unreadable-'))).toHaveLength(1);
});
