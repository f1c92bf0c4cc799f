/*
 * Checks that a second checkout of a project, made as a git worktree or as a plain copy, works on
 * its own files and chats only. The original first gets a source, a canvas, a flow and a task that
 * have all been used, and its files and chats are recorded. The same kinds of work are then done
 * in the second folder, and the record must still hold. The agent is a stub that answers at once
 * and notes its working directory, which shows where each request ran.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AirCanvas, AirCanvasSummary } from '@velto/shared/air/spec';
import type { Workspace } from '@velto/shared/config/types';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import type { TaskCreateResult, TaskResultsDto, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { FolderSourceConfig, LoadedSource } from '@velto/shared/sources/types';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startHandlers, type TestHandlers } from '../handlers/handlers-fixture.ts';

let app: TestHandlers;
let base: string;
/** The folder that each agent worked in when it was asked something. */
let workedIn: (string | undefined)[];

beforeEach(async () => {
  freshConfigFolder();
  // The temporary folder can be a symbolic link, as on macOS. With the real path, the comparisons
  // of `rootPath` and working directories below hold.
  base = realpathSync(mkdtempSync(join(tmpdir(), 'checkouts-')));
  workedIn = [];
  app = await startHandlers(({ message, agent }) => {
    workedIn.push(agent.config?.session?.workingDirectory);
    return [{ type: 'text_complete', text: `re ${message}` }, { type: 'complete' }];
  });
});
afterEach(async () => {
  // Closed before the folder is removed, so that the app does not write into it any more.
  await app.close();
  rmSync(base, { recursive: true, force: true });
});

const open = (rootPath: string) => app.call<Workspace>('workspaces:create', rootPath, 'Shop');
/**
 * Name and address are given with each call, so that a commit works on a machine without a git
 * configuration.
 */
const git = (folder: string, ...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=T', '-c', 'user.email=t@localhost', ...args], { stdio: 'pipe' });

/** All that lies below, by path. The log of events is still told of what was done before. */
const filesIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.name !== 'events.jsonl')
      .map((entry) => join(entry.parentPath, entry.name))
      .map((path) => [path, readFileSync(path, 'utf8')]),
  );

/**
 * The prompt is the id itself, so the stub answers the block `one` with "re one".
 */
const card = (id: string) => ({ id, x: 0, y: 0, prompt: id, enabled: true, status: 'idle' as const, createdAt: 0 });

const canvasOf = async (id: string) => {
  const [{ id: canvasId }] = (await app.call<AirCanvasSummary[]>('air:listCanvases', id)) as [AirCanvasSummary];
  return app.call<AirCanvas>('air:getCanvas', id, canvasId);
};
const blockOf = async (id: string, blockId: string) =>
  (await canvasOf(id)).blocks.find((block) => block.id === blockId)!;
/**
 * `air:runBlock` may return before the answer is there, so the block is polled until it is done.
 */
async function ask(id: string, blockId: string) {
  await app.call('air:runBlock', id, (await canvasOf(id)).id, blockId);
  await vi.waitFor(async () => expect(await blockOf(id, blockId)).toMatchObject({ status: 'done' }));
}
/**
 * Returns only once the run has settled; a run still going would write files after they have been
 * recorded.
 */
async function runFlow(id: string) {
  const { runId } = await app.call<FlowRunSnapshotDto>('flows:run', id, { slug: 'f' });
  const runner = await app.engine.manager.flowRunnerForWorkspace(id);
  await runner.get('f', runId)!.waitUntilSettled();
  return runId;
}

/**
 * Pairs of slug and state, such as `['mail', true]` for a source whose credentials are there.
 */
const readsConnected = async (id: string) =>
  (await app.call<LoadedSource[]>('sources:get', id)).map(({ config }) => [config.slug, config.isAuthenticated]);

/** A chat on the canvas, a flow and a task, each of which has run. */
async function work(id: string) {
  const mail = {
    name: 'Mail',
    provider: 'mail',
    type: 'api',
    api: { baseUrl: 'https://mail.test', authType: 'bearer' },
  };
  const { slug } = await app.call<FolderSourceConfig>('sources:create', id, mail);
  await app.call('sources:saveCredentials', id, slug, 'secret');
  const canvas = await app.call<AirCanvas>('air:createCanvas', id, 'Plan');
  const groups = [{ id: 'chat', x: 0, y: 0, createdAt: 0, blockIds: ['one', 'two'] }];
  await app.call('air:saveCanvas', id, canvas.id, { ...canvas, blocks: [card('one'), card('two')], groups });
  // Only `one` is asked. `two` stays idle in the same group, so that the second checkout can go on
  // with it.
  await ask(id, 'one');
  const flow = { id: 'f', title: 'F', description: '', retention: 1, steps: [{ id: 's', prompt: 'Step' }] };
  await app.call('flows:save', id, { yaml: JSON.stringify(flow), isNew: true });
  await runFlow(id);
  const task = { id: 't', title: 'T', goal: 'G', nodes: [{ id: 'n', prompt: 'Node' }] };
  const { orchestratorSessionId } = await app.call<TaskCreateResult>('tasks:create', id, {
    yaml: JSON.stringify(task),
  });
  const run = await app.call<TaskRunSnapshotDto>('tasks:run', id, { slug: 't', orchestratorSessionId });
  await (await app.engine.manager.taskRunnerForWorkspace(id)).get('t', run.runId)!.waitUntilSettled();
  // What is still held back is written now; otherwise the copy or commit would lack it, and it
  // would later show up as a change to the original.
  await app.engine.manager.flushAllSessions();
}

it.each(['worktree', 'copy'])('works in a %s of a project on nothing of the original', async (kind) => {
  const [first, second] = [join(base, 'shop'), join(base, 'second')];
  const original = await open(first);
  await app.call('workspace:settingsUpdate', original.id, 'workingDirectory', first);
  if (kind === 'worktree') {
    // As earlier versions have stored it.
    const config = JSON.parse(readFileSync(join(first, 'config.json'), 'utf8'));
    // An absolute path to the original, which git carries into the worktree. Taken as it stands,
    // it would have the agents there work in the first folder.
    config.defaults.workingDirectory = first;
    writeFileSync(join(first, 'config.json'), JSON.stringify(config));
  }
  await work(original.id);
  if (kind === 'copy') cpSync(first, second, { recursive: true });
  else {
    git(first, 'init', '-q');
    git(first, 'add', '-A');
    // Earlier versions did not keep them out of git.
    git(first, 'add', '-f', 'canvases', 'flows', 'tasks');
    git(first, 'commit', '-qm', 'All');
    git(first, 'worktree', 'add', '-q', second);
  }
  // Recorded after the git commands, because `filesIn` also reads `.git`, and `git worktree add`
  // writes there.
  const before = filesIn(first);
  const chats = () => app.engine.manager.getSessions(original.id).map(({ id }) => id);
  const chatsBefore = chats();

  const copy = await open(second);
  const listed = await app.call<Workspace[]>('workspaces:get');
  expect(listed.filter(({ isCopy }) => isCopy).map(({ rootPath }) => rootPath)).toEqual([second]);
  // The source comes along but its credentials do not: it is listed in the second checkout as not
  // connected.
  expect(await readsConnected(copy.id)).toEqual([['mail', false]]);
  // Emptied here, so that the check at the end sees only requests made from the second checkout.
  workedIn = [];
  const { sessionId: firstChat } = await blockOf(copy.id, 'one');
  expect(chatsBefore).not.toContain(firstChat);
  // In a copy the chat of the block is there under a new id, and the block stays done. In a
  // worktree the chat is missing, which the block reports as an error.
  expect(await blockOf(copy.id, 'one')).toMatchObject(
    kind === 'copy' ? { status: 'done' } : { status: 'error', error: expect.stringContaining('did not come along') },
  );
  await app.call('air:cancelBlock', copy.id, (await canvasOf(copy.id)).id, 'one');
  await ask(copy.id, 'two');
  // Both blocks belong to one group, so `two` must continue the chat that `one` has in the copy
  // and not start another.
  if (kind === 'copy') expect((await blockOf(copy.id, 'two')).sessionId).toBe(firstChat);
  await app.call('air:askAssistant', copy.id, (await canvasOf(copy.id)).id, 'Hello');
  await runFlow(copy.id);
  await app.call('flows:delete', copy.id, 'f');
  const { runId, nodes } = await app.call<TaskResultsDto>('tasks:getResults', copy.id, 't');
  expect(chatsBefore).not.toContain(nodes[0]!.sessionId);
  // Resumes the run that came along with the files. Its nodes must not point to chats of the
  // original, which the line above has checked.
  await app.call('tasks:resume', copy.id, 't', runId);
  await (await app.engine.manager.taskRunnerForWorkspace(copy.id)).get('t', runId!)!.waitUntilSettled();
  await app.engine.manager.flushAllSessions();
  expect(await readsConnected(original.id)).toEqual([['mail', true]]);
  // As a set, since the number of requests does not matter: one request that ran in the first
  // folder would add a second entry and fail.
  expect(new Set(workedIn)).toEqual(new Set([second]));
  expect(chats()).toEqual(chatsBefore);
  // Compares paths and contents, so a file that was added, removed or changed in the original
  // fails the test, including by the deletion of the flow in the other checkout.
  expect(filesIn(first)).toEqual(before);
});
