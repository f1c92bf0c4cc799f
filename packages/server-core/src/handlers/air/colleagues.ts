/*
 * Answers the requests about the colleagues of a workspace, and makes a colleague out of a canvas.
 * Handlers look the workspace up by name or id and pass its root folder to the storage functions.
 * Whatever alters a colleague runs through one helper, which sends word to the workspace
 * afterwards. Starting a chat alters none and so sends nothing.
 */
import { existsSync } from 'node:fs';
import { loadCanvas } from '@velto/shared/air/storage/index';
import { briefing } from '@velto/shared/colleagues/briefings';
import { crystallise } from '@velto/shared/colleagues/crystallise';
import * as storage from '@velto/shared/colleagues/storage';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { getWorkspaceAllowedDirs, validateFilePath } from '../../domain/index.ts';
import type { RpcServer } from '../../transport/types.ts';
import { isOwnWindow } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { behindStartGate } from '../sessions/start-gate.ts';

const C = RPC_CHANNELS.colleagues;
const { CRYSTALLISE } = RPC_CHANNELS.air;

/**
 * CRYSTALLISE is one of the air channels but is served here, because its result is a colleague.
 * C.CHANGED is not listed, as it is only pushed.
 */
export const HANDLED_CHANNELS = [C.LIST, C.GET, C.CREATE, C.UPDATE, C.DELETE, C.SET_AVATAR, C.START_CHAT, CRYSTALLISE];

function workspaceOf(nameOrId: string) {
  const workspace = getWorkspaceByNameOrId(nameOrId);
  if (!workspace) throw new Error(`Workspace ${nameOrId} not found`);
  return workspace;
}

export function registerColleaguesHandlers(rpcServer: RpcServer, deps: HandlerDeps): void {
  const server = behindStartGate(rpcServer, deps);
  // The change must be synchronous: the push follows as soon as it returns, so a promise would be
  // announced before its work is done. A change that throws is not announced. The push uses the id
  // that was looked up, since the caller may have sent a name.
  const changing = <T>(nameOrId: string, change: (root: string) => T): T => {
    const { id: workspaceId, rootPath } = workspaceOf(nameOrId);
    const result = change(rootPath);
    server.push(C.CHANGED, { to: 'workspace', workspaceId }, workspaceId);
    return result;
  };

  server.handle(C.LIST, (_, workspaceId) => storage.listColleagues(workspaceOf(workspaceId).rootPath));
  server.handle(C.GET, (_, workspaceId, id) => storage.readColleague(workspaceOf(workspaceId).rootPath, id));
  server.handle(C.CREATE, (_, workspaceId, request) =>
    changing(workspaceId, (root) => storage.createColleague(root, request)),
  );
  server.handle(C.UPDATE, (_, workspaceId, id, patch) =>
    changing(workspaceId, (root) => storage.updateColleague(root, id, patch)),
  );
  server.handle(C.DELETE, (_, workspaceId, id) => changing(workspaceId, (root) => storage.deleteColleague(root, id)));
  server.handle(C.SET_AVATAR, async (context, workspaceId, id, path) => {
    // Own windows may name any existing file, while other clients have theirs checked. The check
    // is awaited before the change, so a refused path leaves the avatar as it was and tells
    // nobody.
    const isUnchecked = existsSync(path) && !isOwnWindow(context);
    if (isUnchecked) await validateFilePath(path, getWorkspaceAllowedDirs(workspaceId));
    return changing(workspaceId, (root) => storage.setColleagueAvatar(root, id, path));
  });
  server.handle(CRYSTALLISE, (_, workspaceId, canvasId, request) =>
    changing(workspaceId, (root) => {
      // Slug and canvas are both settled before anything is written, so a canvas that fails to
      // load leaves no colleague behind.
      const id = storage.colleagueSlug(root, request.name);
      const canvas = loadCanvas(root, canvasId);
      return storage.writeColleague(root, crystallise({ ...request, canvas, id, now: Date.now() }));
    }),
  );
  server.handle(C.START_CHAT, (_, workspaceId, id) => startChat(deps, workspaceId, id));
}

/**
 * Returns as soon as the session exists. The hidden briefing is not awaited, so a failure there is
 * only logged and the caller still gets the chat.
 */
async function startChat({ sessionManager, platform }: HandlerDeps, workspaceId: string, id: string) {
  const workspace = workspaceOf(workspaceId);
  const colleague = storage.requireColleague(workspace.rootPath, id);
  const { name, model, llmConnection, sources } = colleague;
  // An empty list becomes undefined, which leaves the option unset instead of asking for a session
  // with no sources.
  const enabledSourceSlugs = sources.length > 0 ? sources : undefined;
  const options = { name, model, llmConnection, enabledSourceSlugs, colleagueId: id };
  const session = await sessionManager.createSession(workspace.id, options);
  sessionManager
    .sendMessage(session.id, briefing(colleague), null, null, { hidden: true })
    .catch((error: unknown) => platform.logger.error(`Colleague ${id} was not briefed:`, error));
  return { sessionId: session.id };
}
