/*
 * Answers what clients ask of the server as a whole, such as its workspaces, load and health, and
 * creates workspaces. The handlers read the state from the session manager or the process at each
 * call; nothing is cached here. Creating a workspace takes several steps: a free folder is picked,
 * the workspace is registered, made active and opened, and then all clients are told that the list
 * has changed.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { addWorkspace, setActiveWorkspace } from '@velto/shared/config/workspaces';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { ensureDefaultWorkspacesDir, getDefaultWorkspacesDir } from '@velto/shared/workspaces/paths';
import { generateSlug } from '@velto/shared/workspaces/slug';
import { pushTyped } from '../transport/push-typed.ts';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps, ServerHandlerContext } from './deps.ts';

const C = RPC_CHANNELS.server;
const GIB = 1024 ** 3;
const MAX_HEALTHY_HEAP = 1.5 * GIB;

export const HANDLED_CHANNELS = channelsOf(C);

/**
 * Gives a path where nothing lies yet, but doesn't create it. With `notes` and `notes-1` taken,
 * the loop stops at 2 and the answer is `notes-2`.
 */
function freeFolder(slug: string): string {
  ensureDefaultWorkspacesDir();
  const folder = join(getDefaultWorkspacesDir(), slug);
  if (!existsSync(folder)) return folder;
  let number = 1;
  while (existsSync(`${folder}-${number}`)) number++;
  return `${folder}-${number}`;
}

function createWorkspace({ sessionManager, platform }: HandlerDeps, name?: string | null) {
  // Refuses null, empty and blank names before a folder is chosen or a workspace registered.
  if (!name?.trim()) throw new Error('Workspace name is required');
  const rootPath = freeFolder(generateSlug(name));
  const workspace = addWorkspace({ name: name.trim(), rootPath });
  setActiveWorkspace(workspace.id);
  sessionManager.openWorkspace(workspace);
  platform.logger.info(`Created workspace "${name.trim()}" at ${rootPath} (server:createWorkspace)`);
  // The folder path and the creation time are kept out of the answer to the client.
  const { rootPath: _rootPath, createdAt: _createdAt, ...shown } = workspace;
  return shown;
}

function getHealth({ sessionManager }: HandlerDeps) {
  const { heapUsed } = process.memoryUsage();
  const check = (name: string, passes: boolean, message: string) => ({
    name,
    status: passes ? 'pass' : 'fail',
    message,
  });
  // A throw from the session manager becomes a failed check, so the request still gets an answer.
  let sessions;
  try {
    sessions = check('session_manager', true, `${sessionManager.getWorkspaces().length} workspace(s) loaded`);
  } catch {
    sessions = check('session_manager', false, 'SessionManager not initialized');
  }
  // GB here means 1024³ bytes. A heap of 1.499 is shown as 1.5 after rounding and still passes, as
  // the limit is compared with the exact byte count.
  const heap = `Heap: ${Number((heapUsed / GIB).toFixed(2))} GB`;
  const checks = [sessions, check('memory', heapUsed < MAX_HEALTHY_HEAP, heap)];
  return { status: checks.every(({ status }) => status === 'pass') ? 'ok' : 'unhealthy', checks };
}

/**
 * `uptime` is in whole seconds: 90,500 ms give 91. Memory is in bytes, unlike in the text of the
 * health check.
 */
function getStatus({ sessionManager, platform }: HandlerDeps, context: ServerHandlerContext) {
  const { heapUsed, heapTotal, rss } = process.memoryUsage();
  return {
    serverId: context.serverId,
    version: platform.appVersion,
    uptime: Math.round((Date.now() - context.startedAt) / 1000),
    connectedClients: context.getConnectedClientCount(),
    workspaces: sessionManager.getWorkspacesInfo().map((workspace) => ({
      ...workspace,
      activeSessions: sessionManager.getActiveSessionCount(workspace.id),
      ...sessionManager.getWorkspaceAutomationSummary(workspace.id),
    })),
    memory: { heapUsed, heapTotal, rss },
  };
}

/** Questions about the server itself rather than about one workspace. */
export function registerServerHandlers(server: RpcServer, deps: HandlerDeps, context: ServerHandlerContext): void {
  const { sessionManager, platform } = deps;
  server.handle(C.GET_WORKSPACES, () => {
    const workspaces = sessionManager.getWorkspacesInfo();
    const list = JSON.stringify(workspaces.map(({ id, name }) => ({ id, name })));
    platform.logger.info(`[server:getWorkspaces] returning ${workspaces.length} workspaces: ${list}`);
    return workspaces;
  });
  server.handle(C.CREATE_WORKSPACE, (_context, name) => {
    const created = createWorkspace(deps, name);
    // Not reached when the creation throws, so clients aren't told of a change that didn't happen.
    pushTyped(server, RPC_CHANNELS.workspaces.CHANGED, { to: 'all' });
    return created;
  });
  server.handle(C.GET_STATUS, () => getStatus(deps, context));
  server.handle(C.GET_HEALTH, () => getHealth(deps));
  server.handle(C.GET_ACTIVE_SESSIONS, () => sessionManager.getActiveSessionsInfo());
  server.handle(C.HOME_DIR, () => homedir());
}
