/*
 * Connects the flow channels of the RPC server to the code that does the work. Requests about a
 * flow's file go to the editing module with the workspace's root path, while those about runs go
 * through the workspace's flow runner or the views that it carries. A save that yields a slug and
 * a delete that succeeds also push CHANGED to the workspace.
 */
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getWorkspaceOrThrow } from '../../domain/index.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RpcServer } from '../../transport/types.ts';
import type { HandlerDeps } from '../deps.ts';

const C = RPC_CHANNELS.flows;

/**
 * CHANGED and RUN_UPDATED are named apart because neither gets a handler below.
 */
export const HANDLED_CHANNELS = channelsOf(C, C.CHANGED, C.RUN_UPDATED);

/**
 * The module is loaded at the first request that needs it; later calls get the same instance.
 */
const editing = () => import('../../flows/editing.ts');

export function registerFlowsHandlers(server: RpcServer, { sessionManager }: HandlerDeps): void {
  const runner = (workspaceId: string) => sessionManager.flowRunnerForWorkspace(workspaceId);
  const views = async (workspaceId: string) => (await runner(workspaceId)).views;
  const notifyChanged = (workspaceId: string) =>
    pushTyped(server, C.CHANGED, { to: 'workspace', workspaceId }, workspaceId);

  // The verdict depends on the text alone, so the workspace is ignored.
  server.handle(C.VALIDATE, async (_context, _workspaceId, yaml) => (await editing()).validateFlow(yaml));
  server.handle(C.SAVE, async (_context, workspaceId, request) => {
    const { id, rootPath } = getWorkspaceOrThrow(workspaceId);
    const saved = (await editing()).saveFlow(rootPath, request);
    // A result without a slug goes back to the caller and notifies nobody.
    if (saved.slug) notifyChanged(id);
    return saved;
  });
  server.handle(C.DELETE, async (_context, workspaceId, slug) => {
    const { id } = getWorkspaceOrThrow(workspaceId);
    if ((await runner(id)).deleteFlow(slug)) notifyChanged(id);
  });
  server.handle(C.GET, async (_context, id, slug) => (await editing()).getFlow(getWorkspaceOrThrow(id).rootPath, slug));
  server.handle(C.LIST, async (_context, id) => (await views(id)).listFlowSummaries());

  server.handle(C.RUN, async (_context, id, request) => (await runner(id)).runFromWindow(request));
  // A run that the runner does not hold makes pause and stop do nothing. Resume asks the runner
  // itself, which can also bring back a run from before a restart.
  server.handle(C.PAUSE, async (_context, id, slug, runId) => (await runner(id)).get(slug, runId)?.pause());
  server.handle(C.RESUME, async (_context, id, slug, runId) => (await runner(id)).resume(slug, runId));
  server.handle(C.STOP, async (_context, id, slug, runId) => (await runner(id)).get(slug, runId)?.stop());
  server.handle(C.RERUN, async (_context, id, slug, runId) => (await runner(id)).rerun(slug, runId));

  server.handle(C.LIST_RUNS, async (_context, id, slug) => (await views(id)).listRuns(slug));
  // Reads the engine's own record of runs and needs no runner for the workspace.
  server.handle(C.GET_ACTIVE_RUNS, (_context, id) =>
    sessionManager.engine.runs.getActiveFlowRuns(getWorkspaceOrThrow(id).id),
  );
  server.handle(C.GET_RUN, async (_context, id, slug, runId) => (await views(id)).snapshot(slug, runId));
  server.handle(C.GET_RUN_RESULTS, async (_context, id, slug, runId) => (await views(id)).results(slug, runId));
  server.handle(C.GET_STEP_TRANSCRIPT, async (_context, id, slug, runId, stepId) =>
    (await views(id)).transcript(slug, runId, stepId),
  );
}
