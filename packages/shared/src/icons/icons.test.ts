/*
 * Runs the icon helpers on real files in a temporary folder that is made before each test and
 * removed after it. A stubbed `fetch` stands in for the network and small functions for the image
 * resizer, so the files hold plain filler text instead of real images. The shell line helpers are
 * tested alone first, then through the tool icon lookup that uses them.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { isEmoji } from './constants.ts';
import { downloadIcon } from './download.ts';
import { encodeIconToDataUrl, encodeIconToDataUrlAsync, getThumbPath } from './encode.ts';
import { extractCommandNames, splitCommands } from './shell-commands.ts';
import { listToolIconMappings, resolveToolIcon } from './tool-icons.ts';
import { validateIconValue } from './values.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-test-'));
});
afterEach(() => {
  rmSync(folder, { recursive: true });
});

it('knows an emoji from other text', () => {
  // The heart is a text character followed by U+FE0F, and the last one is two emoji held together
  // by a joiner.
  expect(['🚀', '❤️', '👩‍💻'].filter((text) => !isEmoji(text))).toEqual([]);
  // The thumb with a skin tone and the flag are two code points without a joiner. The keycap has
  // one more mark after U+FE0F, and a bare "1" lacks U+FE0F.
  expect(['👍🏽', '🇭🇺', '1️⃣', '1', 'rocket', '🚀🚀', ''].filter(isEmoji)).toEqual([]);
});

it.each([
  [' 🚀 ', '🚀'],
  ['https://x.org/icon.png', 'https://x.org/icon.png'],
  ['ftp://x/icon.png', undefined],
  ['./icon.svg', undefined],
  ['<svg/>', undefined],
  [5, undefined],
])('takes the icon value %j as %j', (value, expected) => {
  expect(validateIconValue(value)).toBe(expected);
});

// One row for each source of the extension: the type wins over the URL's ".ico", an unknown type
// leaves it to the URL, and with neither it is ".svg".
it.each([
  ['image/png; charset=binary', 'https://x.org/logo.ico', 'icon.png'],
  ['application/octet-stream', 'https://x.org/logo.ICO?v=2', 'icon.ico'],
  ['application/octet-stream', 'https://x.org/logo.php', 'icon.svg'],
])('stores a download of type %s from %s as %s', async (type, url, name) => {
  // A new `Response` for each call, because a body can be read only once.
  const fetched = vi.fn(async () => new Response('image', { headers: { 'content-type': type } }));
  vi.stubGlobal('fetch', fetched);
  expect(await downloadIcon(folder, url)).toBe(join(folder, name));
  expect(readFileSync(join(folder, name), 'utf8')).toBe('image');
  // The file from the first download is still there, yet a failed fetch must give undefined and
  // not the old path.
  vi.stubGlobal('fetch', async () => Promise.reject(new Error('offline')));
  expect(await downloadIcon(folder, url)).toBeUndefined();
});

describe('data URLs', () => {
  const write = (name: string, size: number) => {
    const path = join(folder, name);
    writeFileSync(path, 'x'.repeat(size));
    return path;
  };

  it('hold small files as they are, and nothing else', () => {
    // 51,200 bytes are exactly the limit of 50 KiB; the next file is one byte over it.
    expect(encodeIconToDataUrl(write('a.svg', 51_200))).toMatch(/^data:image\/svg\+xml;base64,/);
    expect(encodeIconToDataUrl(write('b.svg', 51_201))).toBeUndefined();
    expect(encodeIconToDataUrl(write('c.txt', 5))).toBeUndefined();
    expect(encodeIconToDataUrl(join(folder, 'missing.png'))).toBeUndefined();
    expect(encodeIconToDataUrl('data:image/png;base64,AA')).toBe('data:image/png;base64,AA');
    expect(encodeIconToDataUrl('🚀')).toBeUndefined();
  });

  it('hold a thumbnail of a raster image, made again when the image changed', async () => {
    // Too large to be encoded whole, so the expected URL can only come from a thumbnail.
    const path = write('icon.png', 100_000);
    const resize = vi.fn(() => Buffer.from('small'));
    const expected = `data:image/png;base64,${btoa('small')}`;
    expect(encodeIconToDataUrl(path, { resize })).toBe(expected);
    // This call finds the thumbnail stored by the one before, so the count stays at one.
    expect(await encodeIconToDataUrlAsync(path, { resize: async () => resize() })).toBe(expected);
    expect(resize).toHaveBeenCalledTimes(1);
    // Five seconds ahead makes the icon newer than its thumbnail without having to wait.
    const later = new Date(Date.now() + 5000);
    utimesSync(path, later, later);
    expect(await encodeIconToDataUrlAsync(path, { resize: async () => resize() })).toBe(expected);
    expect(resize).toHaveBeenCalledTimes(2);
    expect(existsSync(getThumbPath(path))).toBe(true);
  });

  it('fall back to the whole file when nothing could be resized', () => {
    // Four bytes are within the limit, so the whole file can take the place of the thumbnail.
    const path = write('icon.png', 4);
    expect(encodeIconToDataUrl(path, { resize: () => null })).toBe(`data:image/png;base64,${btoa('xxxx')}`);
    // Throwing differs from returning null: there is no fallback to the whole file.
    const resize = () => {
      throw new Error('broken image');
    };
    expect(encodeIconToDataUrl(path, { resize })).toBeUndefined();
  });
});

it('splits a line at the operators outside quotes', () => {
  // The text itself holds a backslash before the inner quote, so the quoted part goes on and its
  // "|" does not split. A single "&" is no separator either.
  expect(splitCommands(`cd app && make test | tee log; echo 'a;b' "c\\"|d" & e`)).toEqual([
    'cd app',
    'make test',
    'tee log',
    `echo 'a;b' "c\\"|d" & e`,
  ]);
});

// Flags of a prefix command and the duration after `timeout` are skipped. A script given to `bash
// -lc` yields its first command only, and a prefix with nothing after it yields none.
it.each([
  ['sudo -E git push', ['git']],
  ['FOO=1 BAR=2 make build', ['make']],
  ['timeout 10s sleep 5', ['sleep']],
  ["bash -lc 'git status && ls'", ['git']],
  ['bash script.sh', ['bash']],
  ['env FOO=1 make', ['FOO=1']],
  ['$HOME/bin/tool x > out; /usr/bin/git log', ['tool', 'git']],
  ['sudo', []],
  ['  ', []],
])('the commands of %s are %j', (line, expected) => {
  expect(extractCommandNames(line)).toEqual(expected);
});

// "first" matches `cd` but its file is missing, so the search goes on to `git`. "broken" lacks
// most fields and is dropped on loading.
it('shows a line with the icon of its first known tool', () => {
  const tools = [
    { id: 'first', displayName: 'First', icon: 'missing.png', commands: ['cd'] },
    { id: 'git', displayName: 'Git', icon: 'git.svg', commands: ['git'] },
    { id: 'other', displayName: 'Other', icon: '../outside.svg', commands: ['git', 'ls'] },
    { id: 'broken' },
  ];
  const icons = join(folder, 'tool-icons');
  mkdirSync(icons);
  // This file exists, so "other" is left out for its path and not for a missing icon.
  writeFileSync(join(folder, 'outside.svg'), '<svg/>');
  writeFileSync(join(icons, 'git.svg'), '<svg/>');
  writeFileSync(join(icons, 'tool-icons.json'), JSON.stringify({ tools }));
  expect(resolveToolIcon('cd repo && git pull', icons)).toMatchObject({ id: 'git', displayName: 'Git' });
  expect(resolveToolIcon('ls', icons)).toBeUndefined();
  expect(listToolIconMappings(icons).map((tool) => tool.id)).toEqual(['git']);
  // This folder has no `tool-icons.json`.
  expect(resolveToolIcon('git pull', folder)).toBeUndefined();
});
