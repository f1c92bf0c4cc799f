/*
 * Registers the RPC handlers for a workspace's tasks, from validating and creating them to running
 * and approving them. Authoring calls go to the lazily loaded task-editing module, while run
 * control goes to the task runner that the session manager supplies for the workspace. Reading
 * results combines both: the stored results come first, then the runner's snapshot of the run they
 * name.
 */
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getWorkspaceOrThrow } from '../../domain/index.ts';
import { rootOf } from '../../domain/workspaces.ts';
import { hostWithin } from '../../runs/own-sessions.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

const C = RPC_CHANNELS.tasks;

/**
 * None of the three channels listed after C has a handler below; GENERATED is instead pushed from
 * the GENERATE handler.
 */
export const HANDLED_CHANNELS = channelsOf(C, C.GET_OUTPUT, C.GENERATED, C.RUN_UPDATED);

/**
 * Loaded on first use; later calls get the same module from the import cache.
 */
const editing = () => import('../../engines/task-editing.ts');

export function registerTasksHandlers(server: RpcServer, { sessionManager }: HandlerDeps): void {
  const within = (nameOrId: string) => hostWithin(sessionManager, getWorkspaceOrThrow(nameOrId).id);
  const runner = (workspaceId: string) => sessionManager.taskRunnerForWorkspace(workspaceId);

  server.handle(C.VALIDATE, async (_context, _workspaceId, yaml) => (await editing()).validateTask(yaml));
  server.handle(C.CREATE, async (_context, id, request) => {
    await sessionManager.waitForInit();
    return (await editing()).createTask(sessionManager, getWorkspaceOrThrow(id), request);
  });
  server.handle(C.GENERATE, async (_context, id, request) => {
    const { generateTask } = await import('../../tasks/generation.ts');
    // Resolved once, so generation and the push to the workspace use the same id.
    const workspaceId = getWorkspaceOrThrow(id).id;
    return generateTask(sessionManager, workspaceId, request, (result) =>
      pushTyped(server, C.GENERATED, { to: 'workspace', workspaceId }, workspaceId, result),
    );
  });
  server.handle(C.GET, async (_context, id, slug, runId) =>
    (await editing()).getTask(await runner(id), slug, runId ?? undefined),
  );
  server.handle(C.LIST, async (_context, id) => (await editing()).listTaskSlugs(rootOf(id)));
  server.handle(C.GET_RESULTS, async (_context, id, slug, wanted) => {
    const results = await (await editing()).readTaskResults(within(id), rootOf(id), slug, wanted);
    const { runId } = results;
    // Without a runId the results go back unchanged and no runner is requested.
    return runId ? { ...results, run: (await runner(id)).snapshotOf(slug, runId) } : results;
  });
  server.handle(C.GET_LATEST_RUNS, async (_context, id) => {
    // Every window asks as it opens, and most workspaces have no tasks.
    const { listTaskSlugs } = await editing();
    return listTaskSlugs(rootOf(id)).length > 0 ? (await runner(id)).latestRuns() : [];
  });

  // Replies with the run's state as soon as run() returns, without awaiting completion.
  server.handle(C.RUN, async (_context, id, request) => (await runner(id)).run(request).snapshot());
  // If get finds no run, this resolves to undefined instead of throwing.
  server.handle(C.PAUSE, async (_context, id, slug, runId) => (await runner(id)).get(slug, runId)?.pause());
  server.handle(C.RESUME, async (_context, id, slug, runId) => (await runner(id)).resume(slug, runId));
  server.handle(C.STOP, async (_context, id, slug, runId) => (await runner(id)).get(slug, runId)?.stop());
  server.handle(C.APPROVE, async (_context, id, slug, runId, nodeId, decision, reason, planId) =>
    (await runner(id)).decideApproval(slug, runId, nodeId, {
      decision,
      reason: reason ?? undefined,
      planId: planId ?? undefined,
    }),
  );
}
