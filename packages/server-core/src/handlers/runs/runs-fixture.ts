/*
 * Runs the real handlers with a scripted agent for the tests of flows and tasks. `setUpRuns`
 * prepares and clears the workspace around each test; the test calls `start` with its replies, and
 * the other helpers talk to the current `app`. A test that closes the app and calls `start` again
 * acts out a restart, since the files stay until the test ends.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import type { FlowRunSnapshotDto, FlowSaveResult } from '@velto/shared/protocol/flows';
import type { TaskCreateResult, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach } from 'vitest';
import type { Asked } from '../../sessions/engine-fixture.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

/**
 * Both are live bindings that `start` replaces, so a copy taken before a restart goes stale.
 */
export let app: TestHandlers;
export let asked: string[];

/** Every turn uses ten tokens. */
export async function start(reply: (message: string, turn: Asked) => string | Promise<string>) {
  asked = [];
  app = await startHandlers(async function* (turn) {
    // Noted before the reply is awaited, so that a turn that hangs is counted too.
    asked.push(turn.message);
    yield { type: 'text_complete', text: await reply(turn.message, turn) };
    yield { type: 'complete', usage: { inputTokens: 7, outputTokens: 3 } };
  });
}

export const root = () => getWorkspaces()[0]!.rootPath;
export const call = <T>(channel: string, ...args: unknown[]) => app.call<T>(channel, app.engine.workspaceId, ...args);
/**
 * Ends with empty text once the turn is stopped.
 */
export const hang = (turn: Asked) => turn.stopped.then(() => '');

/**
 * JSON is valid YAML, so specs can be written as objects; `spec` comes last and may replace the
 * id.
 */
export const saveFlow = (spec: object, isNew = false) =>
  call<FlowSaveResult>('flows:save', {
    yaml: JSON.stringify({ id: 'f', title: 'F', description: '', ...spec }),
    isNew,
  });
export const runFlow = async (more = {}) => (await call<FlowRunSnapshotDto>('flows:run', { slug: 'f', ...more })).runId;
/**
 * Finds runs of flow "f" only, and only while the runner holds them.
 */
export const flowEnd = async (runId: string) =>
  (await (await app.engine.manager.flowRunnerForWorkspace(app.engine.workspaceId)).get('f', runId)!.waitUntilSettled())
    .snapshot;

export const createTask = (nodes: object[], more = {}, request = {}) =>
  call<TaskCreateResult>('tasks:create', {
    yaml: JSON.stringify({ id: 't', title: 'T', goal: 'G', nodes, ...more }),
    ...request,
  });
export async function runTask(nodes: object[], more = {}) {
  const { slug, orchestratorSessionId } = await createTask(nodes, more);
  const { runId } = await call<TaskRunSnapshotDto>('tasks:run', { slug, orchestratorSessionId });
  // The live run belongs to the current app; after a restart, go through the channels.
  return (await app.engine.manager.taskRunnerForWorkspace(app.engine.workspaceId)).get(slug, runId)!;
}

/** Gives each test of a file an empty workspace. */
export function setUpRuns(): void {
  beforeEach(() => {
    freshConfigFolder();
    ensureFirstWorkspace();
  });

  afterEach(async () => {
    const { manager } = app.engine;
    // Sessions go first, as deleting them needs an open engine; the files go last.
    await Promise.all(manager.getSessions().map(({ id }) => manager.deleteSession(id)));
    await app.close();
    for (const folder of ['flows', 'tasks', 'automations.json'])
      rmSync(join(root(), folder), { recursive: true, force: true });
  });
}
