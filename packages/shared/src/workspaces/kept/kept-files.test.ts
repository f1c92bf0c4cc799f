import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it } from 'vitest';
import { forgetWorkspaceFolders } from '../../utils/disk/workspace-presence.ts';
import { createWorkspaceAtPath } from '../create.ts';
import { KeptFiles } from './kept-files.ts';

const CHAT = 'sessions/260101-calm-river';
const OURS = {
  [`${CHAT}/session.jsonl`]: '{"id":"260101-calm-river","workspaceRootPath":"~/shop","lastUsedAt":1}\n',
  [`${CHAT}/attachments/plan.txt`]: 'Attached',
  'canvases/0123456789abcdef/canvas.json': '{"blocks":[],"edges":[]}',
  'canvases/0123456789abcdef/.gitignore': '*',
  'sources/weather/config.json': '{"type":"api","slug":"weather"}',
  'labels/config.json': '{"version":1,"labels":[{"id":"mine","name":"Mine"}]}',
};
const NOT_OURS = { 'sources/data.csv': '1,2', 'build/out.js': 'built', 'projects/web/dist.js': 'built' };
const FILES = { ...OURS, ...NOT_OURS };

const [root, data] = ['shop', 'data'].map((name) => join(homedir(), name)) as [string, string];
const git = (...args: string[]) =>
  execFileSync('git', ['-C', root, '-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { stdio: 'pipe' });

/** As at a start. */
function open(): KeptFiles {
  forgetWorkspaceFolders();
  return new KeptFiles(root, data);
}

const left = () => Object.keys(FILES).filter((path) => existsSync(join(root, path)));

function write(files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
}

function makeRepository(text: string): void {
  write({ 'README.md': text });
  git('init', '-q');
  git('add', 'README.md');
  git('commit', '-qm', text);
}

beforeEach(async () => {
  freshConfigFolder();
  for (const folder of [root, data, `${root}.git`]) rmSync(folder, { recursive: true, force: true });
  makeRepository('Shop');
  createWorkspaceAtPath(root, 'Shop');
  write(FILES);
  await open().followAll();
});

const cloneAnew = () => {
  execFileSync('git', ['clone', '-q', '--bare', root, `${root}.git`]);
  rmSync(root, { recursive: true });
  execFileSync('git', ['clone', '-q', `${root}.git`, root], { stdio: 'pipe' });
};

it.each<[string, () => void]>([
  ['a clean-up', () => git('clean', '-ffdxq')],
  ['a new clone in the place', cloneAnew],
  [
    'a stash that was given up',
    () => {
      git('stash', '-aq');
      git('stash', 'drop', '-q');
    },
  ],
])('brings back what is ours after %s, without a second copy of it', async (_what, take) => {
  const { ino, nlink } = statSync(join(root, CHAT, 'session.jsonl'));
  expect(nlink).toBe(2);
  take();
  expect(left()).toEqual([]);
  await open().bringBack();
  expect(left()).toEqual(Object.keys(OURS));
  expect(statSync(join(root, CHAT, 'session.jsonl')).ino).toBe(ino);
  // Cut off before it, the next start goes on.
  const times = [...Object.keys(OURS), '.velto-workspace/kept.jsonl'].map((path) => statSync(join(root, path)).ctimeMs);
  expect(times.at(-1)).toBe(Math.max(...times));
  expect(git('status', '--short', '--', 'sessions', '.velto-workspace', 'canvases').toString()).toBe('');
});

it('leaves to a stash what git could not bring back over others', async () => {
  git('stash', '-aq');
  await open().bringBack();
  expect(left()).toEqual([]);
  git('stash', 'pop', '-q');
  expect(left()).toEqual(Object.keys(FILES));
});

it('puts no chats into another project, and looks after those that are made there', async () => {
  renameSync(root, `${root}.git`);
  makeRepository('Garden');
  const kept = open();
  await kept.bringBack();
  expect(left()).toEqual([]);
  createWorkspaceAtPath(root, 'Garden');
  write({ 'sessions/260102-warm-rain/session.jsonl': OURS[`${CHAT}/session.jsonl`]! });
  await open().followAll();
  git('clean', '-fdxq');
  await open().bringBack();
  expect(existsSync(join(root, 'sessions/260102-warm-rain/session.jsonl'))).toBe(true);
  expect(left()).toEqual([]);
});

it('follows what is saved and deleted, and puts nothing over what is there', async () => {
  const kept = open();
  const path = join(root, CHAT, 'session.jsonl');
  rmSync(path);
  writeFileSync(path, 'newer');
  kept.noteSaved(path);
  // In that of the connector, the user keeps a file of their own.
  write({ 'sources/weather/notes.txt': 'Mine' });
  const removed = ['sources/weather/config.json', 'canvases/0123456789abcdef'].map((name) => join(root, name));
  for (const name of removed) rmSync(name, { recursive: true });
  for (const name of [dirname(removed[0]!), removed[1]!]) kept.noteRemoved(name);
  kept.dispose();
  git('clean', '-fdxq');
  write({ 'labels/config.json': 'made since' });
  await open().bringBack();
  expect([path, join(root, 'labels/config.json')].map((file) => readFileSync(file, 'utf8'))).toEqual([
    'newer',
    'made since',
  ]);
  expect(removed.filter((name) => existsSync(name))).toEqual([]);
});
