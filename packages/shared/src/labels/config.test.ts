import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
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
  const tree = { labels: [{ id: 'a', color: '#FF0000', children: [{ id: 'b', color: 'text-foreground/150' }] }] };
  writeFileSync(file(), JSON.stringify(tree));
  const expected = {
    labels: [{ id: 'a', color: { light: '#FF0000' }, children: [{ id: 'b', color: 'foreground/100' }] }],
  };
  expect(loadLabelConfig(root)).toEqual(expected);
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toEqual(expected);
});
