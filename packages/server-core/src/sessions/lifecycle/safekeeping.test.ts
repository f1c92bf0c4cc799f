/*
 * Runs one story in a real git repository: three chats are made, one is deleted, and `git clean`
 * then empties the workspace three times, once while the engine is closed and twice while it runs.
 * Each time the files have to come back by another way: at the start, when a chat is asked for,
 * and by the regular look. The steps share one folder and the current engine, so their order
 * matters.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace } from '@velto/shared/config/workspaces';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startEngine, type Script, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;
beforeEach(() => void freshConfigFolder());
afterEach(() => engine.close());

const echo: Script = ({ message }) => [{ type: 'text_complete', text: `Re: ${message}` }, { type: 'complete' }];

it('has all chats of a repository back after a clean-up, at work and at the next start, but no deleted one', async () => {
  const root = join(homedir(), 'shop');
  mkdirSync(root);
  const git = (...args: string[]) => execFileSync('git', ['-C', root, ...args]);
  git('init', '-q');
  engine = await startEngine(echo);
  const workspace = addWorkspace({ name: 'Shop', rootPath: root });
  engine.manager.openWorkspace(workspace);
  // Left to its timer, the following would begin only after 15 seconds, so the test asks for it
  // before there is anything to lose.
  await engine.manager.engine.safekeeping.followAll();
  const [kept, deleted, deletedLater] = [
    await engine.manager.createSession(workspace.id),
    await engine.manager.createSession(workspace.id),
    await engine.manager.createSession(workspace.id),
  ];
  for (const { id } of [kept, deleted, deletedLater]) await engine.ask(id, 'Hello');
  await engine.manager.deleteSession(deleted.id);
  await engine.close();
  // Nothing was committed, so with -d and -x this takes the whole workspace, ignored files
  // included.
  git('clean', '-fdxq');
  engine = await startEngine(echo);
  const ids = engine.manager.getSessions(workspace.id).map(({ id }) => id);
  expect(ids.toSorted()).toEqual([kept.id, deletedLater.id].toSorted());
  git('clean', '-fdxq');
  await engine.manager.deleteSession(deletedLater.id);
  // Nobody has opened it since, and now somebody does.
  expect((await engine.manager.getSession(kept.id))?.messages).toHaveLength(2);
  expect(existsSync(join(root, 'sessions', deletedLater.id))).toBe(false);
  git('clean', '-fdxq');
  const settings = join(root, '.velto-workspace/config.json');
  // No chat is asked for this time; the look about every 5 seconds has to notice, and 20 seconds
  // leave room for several.
  await vi.waitFor(() => expect(existsSync(settings)).toBe(true), { timeout: 20_000 });
});
