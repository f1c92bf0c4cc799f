/*
 * Runs KeptFiles against real git repositories and checks what comes back after files were taken
 * from a workspace. Before each test, a repository with a workspace and FILES is made, and
 * followAll gives second names to what is ours. A test then cleans, stashes, moves or deletes, and
 * calls bringBack, mostly on a new instance from open(), so that what carries over lies on the
 * disk. left() tells which of FILES are in the workspace at that moment.
 */
import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, it } from 'vitest';
import { forgetWorkspaceFolders } from '../../utils/disk/workspace-presence.ts';
import { createWorkspaceAtPath } from '../create.ts';
import { KeptFiles } from './kept-files.ts';

const CHAT = 'sessions/260101-calm-river';
/**
 * The order counts: left() answers in the order of these keys, and the tests compare whole lists.
 */
const OURS = {
  [`${CHAT}/session.jsonl`]: '{"id":"260101-calm-river","workspaceRootPath":"~/shop","lastUsedAt":1}\n',
  [`${CHAT}/attachments/plan.txt`]: 'Attached',
  'canvases/0123456789abcdef/canvas.json': '{"blocks":[],"edges":[]}',
  'canvases/0123456789abcdef/.gitignore': '*',
  'sources/weather/config.json': '{"type":"api","slug":"weather"}',
  'labels/config.json': '{"version":1,"labels":[{"id":"mine","name":"Mine"}]}',
};
/**
 * A clean-up takes these as well, and bringBack leaves them gone, even sources/data.csv, which
 * lies right beside a connector of ours.
 */
const NOT_OURS = { 'sources/data.csv': '1,2', 'build/out.js': 'built', 'projects/web/dist.js': 'built' };
const FILES = { ...OURS, ...NOT_OURS };

const [root, data] = ['shop', 'data'].map((name) => join(homedir(), name)) as [string, string];
/**
 * The name and address are given with each call, so that commits work on a machine where git has
 * none set.
 */
const git = (...args: string[]) =>
  execFileSync('git', ['-C', root, '-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { stdio: 'pipe' });

/** As at a start. */
function open(): KeptFiles {
  forgetWorkspaceFolders();
  // The constructor finds the folder of second names by the mark in it, so nothing is handed over
  // from an earlier instance.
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
  // Single tests leave folders beside the workspace, and git refuses to clone into one that isn't
  // empty.
  for (const folder of [root, data, `${data}-away`, `${root}.git`, `${root}-moved`])
    rmSync(folder, { recursive: true, force: true });
  makeRepository('Shop');
  createWorkspaceAtPath(root, 'Shop');
  write(FILES);
  // Links what is there at this moment, so the files have to be written before.
  await open().followAll();
});

/**
 * README.md is all that was committed, so the clone has none of FILES.
 */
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
  // One name is in the workspace, the other in the kept folder. The same inode afterwards shows
  // that the file was linked back and not copied.
  const { ino, nlink } = statSync(join(root, CHAT, 'session.jsonl'));
  expect(nlink).toBe(2);
  take();
  expect(left()).toEqual([]);
  await open().bringBack();
  expect(left()).toEqual(Object.keys(OURS));
  expect(statSync(join(root, CHAT, 'session.jsonl')).ino).toBe(ino);
  // Cut off before it, the next start goes on.
  const times = [...Object.keys(OURS), '.velto-workspace/kept.jsonl'].map((path) => statSync(join(root, path)).ctimeMs);
  // A new link changes the ctime of a file. The mark stands last in the list, and none of the
  // others may have been linked after it.
  expect(times.at(-1)).toBe(Math.max(...times));
  expect(git('status', '--short', '--', 'sessions', '.velto-workspace', 'canvases').toString()).toBe('');
});

it('leaves to a stash what git could not bring back over others', async () => {
  git('stash', '-aq');
  // With -a, the stash has taken the ignored files too, the mark among them. Finding the mark in
  // git, bringBack returns before it links anything, which leaves the names free for the pop.
  await open().bringBack();
  expect(left()).toEqual([]);
  git('stash', 'pop', '-q');
  expect(left()).toEqual(Object.keys(FILES));
});

it('leaves its files to a workspace that was moved when a new clone comes to lie in its place', async () => {
  execFileSync('git', ['clone', '-q', '--bare', root, `${root}.git`]);
  renameSync(root, `${root}-moved`);
  execFileSync('git', ['clone', '-q', `${root}.git`, root], { stdio: 'pipe' });
  // The moved workspace still holds its mark, so the kept one has two names. For a clone, that
  // makes #isSame undefined, and nothing is linked.
  await open().bringBack();
  expect(left()).toEqual([]);
});

it('puts no chats into another project, and looks after those that are made there', async () => {
  renameSync(root, `${root}.git`);
  makeRepository('Garden');
  const kept = open();
  await kept.bringBack();
  expect(left()).toEqual([]);
  createWorkspaceAtPath(root, 'Garden');
  write({ 'sessions/260102-warm-rain/session.jsonl': OURS[`${CHAT}/session.jsonl`]! });
  // The mark is missing and the repository is a different one, so followAll first removes the
  // second names from the shop, then begins anew for the garden.
  await open().followAll();
  git('clean', '-fdxq');
  await open().bringBack();
  expect(existsSync(join(root, 'sessions/260102-warm-rain/session.jsonl'))).toBe(true);
  expect(left()).toEqual([]);
});

it('follows what is saved and deleted, and puts nothing over what is there', async () => {
  const kept = open();
  const path = join(root, CHAT, 'session.jsonl');
  // Deleted and written again, the file is a new one, while its second name still leads to the old
  // text.
  rmSync(path);
  writeFileSync(path, 'newer');
  kept.noteSaved(path);
  // In that of the connector, the user keeps a file of their own.
  write({ 'sources/weather/notes.txt': 'Mine' });
  const removed = ['sources/weather/config.json', 'canvases/0123456789abcdef'].map((name) => join(root, name));
  for (const name of removed) rmSync(name, { recursive: true });
  // The connector's folder still exists because of notes.txt, so its part is dropped for no longer
  // being ours. The canvas is gone altogether and is dropped by its path.
  for (const name of [dirname(removed[0]!), removed[1]!]) kept.noteRemoved(name);
  // noteSaved has merely started a timer of 2000 ms. Disposing follows the change at once, before
  // the clean-up takes the file.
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

it('brings back nothing that others have deleted, nor what git follows or only lets others see', async () => {
  const secrets = 'sources/weather/.credential-cache.json';
  write({ [secrets]: '{}' });
  git('checkout', '-qb', 'shared');
  git('add', '--force', 'sources/weather/config.json', 'canvases');
  git('commit', '-qm', 'Shared');
  rmSync(join(root, CHAT, 'attachments/plan.txt'));
  await open().followAll();
  // The first lost its second name when git began to follow it; the cache of secrets never gets
  // one.
  expect(['sources/weather/config.json', secrets].map((path) => statSync(join(root, path)).nlink)).toEqual([1, 1]);
  // Takes the file out of the index but leaves it on the disk, so a clean-up would take it again.
  git('rm', '-q', '--cached', 'sources/weather/config.json');
  await open().followAll();
  expect(statSync(join(root, 'sources/weather/config.json')).nlink).toBe(2);
  git('rm', '-rq', 'canvases');
  git('commit', '-qm', 'Without the canvas');
  git('clean', '-fdxq');
  await open().bringBack();
  expect(left()).toEqual([`${CHAT}/session.jsonl`, 'sources/weather/config.json', 'labels/config.json']);
  rmSync(join(root, 'sessions'), { recursive: true });
  // The mark is still in place, so the missing folder counts as deleted and not as cleaned up.
  await open().bringBack();
  expect(existsSync(join(root, 'sessions'))).toBe(false);
});

it('tells a project from another one before its first commit', async () => {
  rmSync(join(root, '.git'), { recursive: true });
  git('init', '-q');
  await open().followAll();
  // README.md isn't committed here and would go too. With neither a commit nor an index, the
  // project is known by its .git folder alone.
  git('clean', '-fdxq', '--exclude=README.md');
  await open().bringBack();
  expect(left()).toEqual(Object.keys(OURS));
  rmSync(root, { recursive: true });
  makeRepository('Garden');
  await open().bringBack();
  expect(left()).toEqual([]);
});

it('keeps two workspaces of one repository apart where only that has room for second names', async () => {
  const inner = join(root, 'web');
  write({ 'web/index.js': '' });
  git('add', 'web');
  createWorkspaceAtPath(inner, 'Web');
  write({ 'web/sessions/260102-warm-rain/session.jsonl': OURS[`${CHAT}/session.jsonl`]! });
  // As on another drive, nothing can be linked into the application's own folder.
  symlinkSync(join(root, 'missing/drive'), `${data}-away`);
  // Both fall back to the same git folder, where the last part of the data folder keeps them
  // apart: velto-kept-ws0 and velto-kept-ws1.
  const openBoth = () => [root, inner].map((place, index) => new KeptFiles(place, join(`${data}-away`, `ws${index}`)));
  for (const kept of openBoth()) await kept.followAll();
  git('clean', '-fdxq');
  for (const kept of openBoth()) await kept.bringBack();
  const chats = ['', 'web'].map((place) =>
    readdirSync(join(root, place, 'sessions')).filter((name) => /^\d/.test(name)),
  );
  expect(chats).toEqual([['260101-calm-river'], ['260102-warm-rain']]);
});
