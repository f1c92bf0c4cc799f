/*
 * Checks that a workspace stays the same one when its folder moves, and that clones and copies
 * don't take over its identity. Each test drives a whole app through its handlers, with a fresh
 * config folder and a temporary `base` for the workspaces. The scripted agent notes its session's
 * working directory in `workedIn` at each turn, which shows where a chat really works. `restart`
 * keeps the config, so a test can change the disk while nothing runs and see what the next start
 * makes of it.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SessionDraft, Workspace } from '@velto/shared/config/types';
import { getSecretsName } from '@velto/shared/config/workspaces';
import type { WorkspaceSettings } from '@velto/shared/protocol/host';
import { forgetWorkspaceFolders } from '@velto/shared/utils/disk/workspace-presence';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { startHandlers, type TestHandlers } from '../handlers/handlers-fixture.ts';

let app: TestHandlers;
let base: string;
let workedIn: (string | undefined)[];

const start = () =>
  startHandlers(({ agent }) => {
    workedIn.push(agent.config?.session?.workingDirectory);
    return [{ type: 'text_complete', text: 'Fine' }, { type: 'complete' }];
  });
/**
 * The process lives on, so what it remembers of the folders is dropped by hand. `between` runs
 * after the close and before the next start.
 */
const restart = async (between: () => void) => {
  await app.close();
  forgetWorkspaceFolders();
  between();
  app = await start();
};

beforeEach(async () => {
  freshConfigFolder();
  // The temporary folder can lie behind a symbolic link, as on macOS, and the tests compare paths
  // as text.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'moved-')));
  workedIn = [];
  app = await start();
});
afterEach(async () => {
  await app.close();
  rmSync(base, { recursive: true, force: true });
});

const open = (rootPath: string) => app.call<Workspace>('workspaces:create', rootPath, 'Shop');
const listed = async () => (await app.call<Workspace[]>('workspaces:get')).map(({ rootPath }) => rootPath);
/**
 * Name and email are given with each call, so that commits also work on a machine where git knows
 * no user.
 */
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { stdio: 'pipe' });

/** A repository with a chat that works in it. */
async function makeShop(place: string, file = 'README.md', text = 'Shop') {
  mkdirSync(place, { recursive: true });
  git(place, 'init', '-q');
  writeFileSync(join(place, file), text);
  const workspace = await open(place);
  await app.call('workspace:settingsUpdate', workspace.id, 'workingDirectory', place);
  // Committed only after the workspace was opened and set up, so that what it has left in its
  // folder by then can reach the clones.
  git(place, 'add', '-A');
  git(place, 'commit', '-qm', 'All');
  const { manager } = app.engine;
  const { id: chat } = await manager.createSession(workspace.id, { name: 'Prices' });
  await app.engine.ask(chat, 'Hello');
  await manager.setSessionField(chat, 'sharedUrl', 'https://share.test/1');
  await manager.flushAllSessions();
  // For a `place` of `work/shop` these become `work/shop/prices.csv`, inside the workspace, and
  // `work/elsewhere.csv`, beside it. Only the first may change with a move.
  const attachments = ['shop/prices.csv', 'elsewhere.csv'].map((path) => ({
    path: join(place, '..', path),
    name: 'p',
  }));
  await app.call('drafts:set', chat, { text: 'Look', attachments });
  return { ...workspace, chat };
}

const moves: Record<string, (from: string, to: string) => Promise<void> | void> = {
  'while it was open': renameSync,
  'while nothing ran': (from, to) => restart(() => renameSync(from, to)),
  'with the folder around it': (from, to) =>
    restart(() => {
      // From `work/shop`, first `work` becomes `other`, then `other/shop` becomes `store`, so the
      // old parent folder is gone as well.
      renameSync(join(from, '..'), `${base}/other`);
      renameSync(`${base}/other/shop`, to);
    }),
  'to another drive, and a fresh clone has its place': (from, to) =>
    restart(() => {
      // Between drives a move is a copy and a removal. The clone then fills the old path, so that
      // a folder exists there doesn't prove that the workspace is still in it.
      cpSync(from, to, { recursive: true });
      rmSync(from, { recursive: true });
      git(to, 'clone', '-q', to, from);
    }),
};

it.each(Object.keys(moves))('goes on with a workspace that was moved %s', async (how) => {
  const [before, now] = [join(base, 'work/shop'), join(base, 'store')];
  const { id, chat } = await makeShop(before);
  const secrets = getSecretsName(before);
  // The rest of the list must stay as it was, and the moved workspace must replace its old entry
  // rather than join it as a second one.
  const others = (await listed()).filter((path) => path !== before);
  await moves[how]!(before, now);

  expect(await open(now)).toMatchObject({ id, rootPath: now });
  expect(await listed()).toEqual([...others, now]);
  expect(getSecretsName(now)).toBe(secrets);
  const settings = await app.call<WorkspaceSettings>('workspace:settingsGet', id);
  expect(settings.workingDirectory).toBe(now);
  const draft = await app.call<SessionDraft>('drafts:get', chat);
  expect(draft.attachments?.map(({ path }) => path)).toEqual([
    join(now, 'prices.csv'),
    join(before, '../elsewhere.csv'),
  ]);
  // The first round uses the app that opened the folder in its new place; the second follows a
  // restart and so shows that the place was stored.
  for (const _time of ['opened', 'started again']) {
    const { manager } = app.engine;
    expect(manager.getSessions(id)).toMatchObject([{ id: chat, sharedUrl: 'https://share.test/1' }]);
    workedIn = [];
    await app.engine.ask(chat, 'Again');
    expect(workedIn).toEqual([now]);
    await restart(() => {});
  }
});

it('leaves a clone alone that has the place of a workspace, until its user works in it', async () => {
  const [place, now] = [join(base, 'shop'), join(base, 'store')];
  // Older versions kept the settings where the clone has them too.
  const { id, chat } = await makeShop(place, 'config.json', '{"id":"ws_5409aa1e"}');
  renameSync(place, now);
  git(now, 'clone', '-q', now, place);
  // Compared again after a flush, so that a write into the clone that was merely delayed would
  // show, too.
  const before = readdirSync(place);
  workedIn = [];
  await expect(app.engine.manager.sendMessage(chat, 'Delete all')).rejects.toThrow('cannot be reached');
  expect(workedIn).toEqual([]);
  await app.engine.manager.flushAllSessions();
  expect(readdirSync(place)).toEqual(before);

  await restart(() => {});
  git(now, 'clone', '-q', now, join(base, 'another'));
  expect((await open(join(base, 'another'))).id).not.toBe(id);
  // Here the user begins to work in the clone. From then on the folder at `place` is listed with
  // an id of its own and holds this chat, while `id` belongs to the moved folder and keeps the old
  // one.
  const { id: inClone } = await app.engine.manager.createSession(id, { name: 'Clone' });
  expect(await open(now)).toMatchObject({ id });
  expect(app.engine.manager.getSessions(id)).toMatchObject([{ id: chat, workingDirectory: now }]);
  const clone = (await app.call<Workspace[]>('workspaces:get')).find(({ rootPath }) => rootPath === place)!;
  expect(app.engine.manager.getSessions(clone.id)).toMatchObject([{ id: inClone, workingDirectory: place }]);
});

it('takes a copy for a copy while the original is there, or away with its drive', async () => {
  const original = join(base, 'drive/shop');
  const { id, chat } = await makeShop(original);
  for (const [place, isAway] of [
    ['one', false],
    ['two', true],
  ] as const) {
    // The first copy is opened beside its original, the second while the original's drive is gone.
    // Both must get a new id and leave the original listed. The copying comes before the drive is
    // taken away, as it needs the files.
    const copy = join(base, place);
    cpSync(original, copy, { recursive: true });
    if (isAway) await restart(() => renameSync(join(base, 'drive'), join(base, 'unplugged')));
    const opened = await open(copy);
    expect(opened.id).not.toBe(id);
    expect(await listed()).toContain(original);
    expect(app.engine.manager.getSessions(opened.id)).toMatchObject([{ name: 'Prices', workingDirectory: copy }]);
  }
  // The drive returns without a restart, and the original must have its id, chat and directory as
  // before.
  renameSync(join(base, 'unplugged'), join(base, 'drive'));
  app.engine.manager.catchUpWorkspace(id);
  expect(app.engine.manager.getSessions(id)).toMatchObject([{ id: chat, workingDirectory: original }]);
});
