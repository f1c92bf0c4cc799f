/*
 * Tests loading, repairing and saving the status list, and the icon files beside it. Each test
 * writes its own list into a fresh workspace, or none to get the defaults. The icon tests download
 * from a local server that answers with the requested path, so a file's content tells which
 * request it came from.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { lockFile } from '@velto/test-kit/lock-file';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { getDefaultStatusConfig } from './defaults.ts';
import { downloadStatusIcon, findStatusIcon, statusNeedsIconDownload } from './icons.ts';
import * as store from './store.ts';

let root: string;
beforeEach(() => {
  root = join(freshConfigFolder(), 'workspaces', 'notes');
  // The folder is made here because the tests write the list directly.
  mkdirSync(join(root, 'statuses'), { recursive: true });
});

const file = () => join(root, store.STATUS_CONFIG_FILE);
const icons = () => join(root, 'statuses', 'icons');
/**
 * A string goes in as it is, which allows broken JSON; other values are serialised.
 */
const write = (value: unknown) => writeFileSync(file(), typeof value === 'string' ? value : JSON.stringify(value));

it('works on the default list without writing it, and brings deleted default icons back', () => {
  expect(store.listStatuses(root).map((status) => status.id)).toEqual([
    'backlog',
    'todo',
    'needs-review',
    'done',
    'cancelled',
  ]);
  // The defaults exist only in memory, although the same load has already written their icons.
  expect(existsSync(file())).toBe(false);
  writeFileSync(join(icons(), 'done.png'), '');
  rmSync(join(icons(), 'done.svg'));
  store.loadStatusConfig(root);
  // Six built-in icons, with done.svg restored, plus the done.png that was added.
  expect(readdirSync(icons())).toHaveLength(7);
  // With both files present, the svg is preferred.
  expect(findStatusIcon(root, 'done')).toBe(join(icons(), 'done.svg'));
});

// The first text can't be parsed. The others can, but fail validation: statuses is no array, a
// required id is missing, or an entry is null.
it.each([
  '{',
  '{"statuses": 5}',
  { statuses: getDefaultStatusConfig().statuses.filter((status) => status.id !== 'cancelled') },
  { statuses: [null, ...getDefaultStatusConfig().statuses] },
])('keeps a copy of a list it cannot use when the next one is saved', (text) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
  write(text);
  const before = readFileSync(file(), 'utf8');
  const config = store.loadStatusConfig(root);
  expect(config).toEqual(getDefaultStatusConfig());
  // Loading alone must not touch the file; the copy is made by the save that follows.
  expect(readFileSync(file(), 'utf8')).toBe(before);
  store.saveStatusConfig(root, config);
  const copy = readdirSync(join(root, 'statuses')).find((name) => name.includes('.unreadable-'))!;
  expect(readFileSync(join(root, 'statuses', copy), 'utf8')).toBe(before);
});

it('rewrites old colours once', () => {
  const config = getDefaultStatusConfig();
  write({ ...config, statuses: config.statuses.map((status) => ({ ...status, color: 'text-warning' })) });
  // The old name "text-warning" becomes "info", both in the result and in the file.
  expect(store.loadStatusConfig(root).statuses[0]?.color).toBe('info');
  const rewritten = readFileSync(file(), 'utf8');
  expect(rewritten).not.toContain('text-');
  store.loadStatusConfig(root);
  expect(readFileSync(file(), 'utf8')).toBe(rewritten);
});

it('completes a status that somebody wrote by hand, where it stands in the file', () => {
  const { statuses, ...config } = getDefaultStatusConfig();
  // No address can hold half a character, and the list of chats asks for one.
  const half = { id: 'half-\ud83d', label: 'Half' };
  // JSON.stringify escapes the lone surrogate, so it comes back from the file unchanged and it is
  // the loader that has to replace it.
  write({ ...config, statuses: [...statuses, half, { id: 'waiting' }, { label: 'No id' }] });
  // Five defaults and "half" come before it, hence order 6. The entry without an id is dropped and
  // does not count.
  expect(store.listStatuses(root).at(-1)).toEqual({ id: 'waiting', label: 'waiting', category: 'open', order: 6 });
  expect(store.listStatuses(root).at(-2)?.id).toBe('half-\ufffd');
  expect(store.validateSessionStatus(root, 'waiting')).toBe('waiting');
});

it('keeps the statuses of a workspace that cannot be written', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { statuses, ...config } = getDefaultStatusConfig();
  write({ ...config, statuses: [...statuses, { id: 'waiting', color: 'text-warning' }] });
  // The new colour can't be written back to a locked file, yet the loaded list must hold it and
  // the status added by hand.
  lockFile(file());
  expect(store.listStatuses(root).at(-1)).toMatchObject({ id: 'waiting', color: 'info' });
});

it('gives a session whose status was deleted back to the inbox', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect([undefined, '', 'done', 'gone'].map((id) => store.validateSessionStatus(root, id))).toEqual([
    'todo',
    'todo',
    'done',
    'todo',
  ]);
  // Only "gone" warns; a session without a status is an ordinary case.
  expect(warn).toHaveBeenCalledOnce();
  expect(store.getStatusCategory(root, 'done')).toBe('closed');
});

describe('downloaded icons', () => {
  const server = createServer((request, response) => {
    const found = !request.url?.includes('missing');
    // The type carries a parameter and the addresses have no extension, so ".png" has to come from
    // the part before the semicolon.
    response.writeHead(found ? 200 : 404, { 'content-type': 'image/png; charset=binary' });
    response.end(request.url);
  });
  let address = '';
  beforeAll(async () => {
    // Port 0 lets the system pick a free one, which is read back below.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
    address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  });
  afterAll(() => new Promise((resolve) => server.close(resolve)));

  it('end up as one file for each status, also when they arrive together', async () => {
    store.loadStatusConfig(root);
    await Promise.all(['todo', 'done'].map((id) => downloadStatusIcon(root, id, `${address}/${id}`)));
    const names = readdirSync(icons()).filter((name) => /^(?:todo|done)/.test(name));
    expect(names.toSorted()).toEqual(['done.png', 'todo.png']);
    expect(readFileSync(join(icons(), 'todo.png'), 'utf8')).toBe('/todo');
  });

  it('leave the old one when the download fails', async () => {
    store.loadStatusConfig(root);
    expect(await downloadStatusIcon(root, 'todo', `${address}/missing`)).toBeUndefined();
    // The built-in icon is still found, since nothing is deleted before a download succeeds.
    expect(findStatusIcon(root, 'todo')).toBe(join(icons(), 'todo.svg'));
  });

  it('never leave the icons folder', async () => {
    // This is where "../../x" leads from statuses/icons, so a lookup or deletion that followed the
    // id would hit this file.
    writeFileSync(join(root, 'x.svg'), 'mine');
    const status = { ...getDefaultStatusConfig().statuses[0]!, id: '../../x', icon: `${address}/x` };
    expect(statusNeedsIconDownload(root, status)).toBe(false);
    expect(await downloadStatusIcon(root, status.id, status.icon)).toBeUndefined();
    expect(findStatusIcon(root, status.id)).toBeUndefined();
    // The file is still there and nothing was added beside it.
    expect(readdirSync(root).toSorted()).toEqual(['statuses', 'x.svg']);
  });
});
