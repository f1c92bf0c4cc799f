import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { moveDraftFiles } from '@velto/shared/config/drafts';
import type { RemoteServerConfig, Workspace } from '@velto/shared/config/types';
import {
  addWorkspace,
  findMovedWorkspace,
  getWorkspaceByNameOrId,
  isKnownFolder,
  setActiveWorkspace,
  updateWorkspaceRemoteServer,
} from '@velto/shared/config/workspaces';
import { getToolIconsDir, listToolIconMappings } from '@velto/shared/icons/tool-icons';
import type { WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import { channelsOf, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { getLogoUrl } from '@velto/shared/sources/logo-url';
import { getProviderDomain } from '@velto/shared/sources/provider-domains';
import { isWorkspaceAway } from '@velto/shared/utils/disk/workspace-presence';
import { perf } from '@velto/shared/utils/perf';
import { findActingParts } from '@velto/shared/workspaces/acting-parts';
import { listMovedPlaces } from '@velto/shared/workspaces/places';
import { EngineError } from '@velto/shared/i18n/say';
import { isValidWorkspaceRootPath } from '../../domain/path-validation.ts';
import { pushTyped } from '../../transport/push-typed.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import { callerWorkspace, isOwnWindow } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { readWorkspaceImage, writeWorkspaceImage } from './images.ts';
import { registerThemeHandlers, THEME_CHANNELS } from './themes.ts';

export const CORE_HANDLED_CHANNELS = [
  ...channelsOf(C.workspaces, C.workspaces.CHANGED),
  C.window.GET_WORKSPACE,
  C.window.GET_MODE,
  C.window.SWITCH_WORKSPACE,
  C.workspace.IS_AWAY,
  C.workspace.READ_IMAGE,
  C.workspace.WRITE_IMAGE,
  ...THEME_CHANNELS,
  C.toolIcons.GET_MAPPINGS,
  C.logo.GET_URL,
] as const;

/** The workspace list, and the workspace that a window is in. */
export function registerWorkspaceCoreHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { sessionManager, platform } = deps;
  const announce = () => pushTyped(server, C.workspaces.CHANGED, { to: 'all' });

  server.handle(C.workspaces.GET, (context) => {
    // The windows of other machines can't follow to a third one, whose token they don't get.
    const shown = sessionManager.getWorkspaces().filter(({ remoteServer }) => isOwnWindow(context) || !remoteServer);
    return shown.map(withMovedPlaces);
  });
  server.handle(C.workspaces.CREATE, async (context, folderPath, name, remoteServer) => {
    const created = await createWorkspace(deps, folderPath, name, remoteServer ?? undefined);
    announce();
    return withoutForeignToken(context, created);
  });
  server.handle(C.workspaces.CHECK_SLUG, (_context, slug, otherFolder) => {
    const path = join(homedir(), '.velto', 'workspaces', slug);
    const places = otherFolder ? [path, join(otherFolder, slug)] : [path];
    return { exists: places.some((place) => existsSync(place)), path };
  });
  server.handle(C.workspaces.FIND_ACTING_PARTS, (_context, folderPath) =>
    isKnownFolder(folderPath.trim()) ? [] : findActingParts(folderPath.trim()),
  );
  server.handle(C.workspaces.UPDATE_REMOTE, (_context, workspaceId, remoteServer) => {
    updateWorkspaceRemoteServer(workspaceId, remoteServer);
    announce();
    platform.logger.info(`Updated remote server for workspace ${workspaceId}: ${remoteServer?.url}`);
    return { success: true };
  });

  server.handle(C.window.GET_MODE, () => 'main');
  server.handle(C.window.GET_WORKSPACE, (context) => {
    const workspaceId = callerWorkspace(deps, context);
    watchWorkspace(deps, workspaceId);
    return workspaceId;
  });
  server.handle(C.window.SWITCH_WORKSPACE, (context, workspaceId) =>
    perf.measureSync('ipc.switchWorkspace', () => switchWorkspace(server, deps, context, workspaceId), { workspaceId }),
  );

  server.handle(C.workspace.IS_AWAY, (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    return workspace !== null && isWorkspaceAway(workspace.rootPath);
  });
  server.handle(C.workspace.READ_IMAGE, (_context, workspaceId, path) =>
    readWorkspaceImage(platform.imageProcessor, workspaceId, path),
  );
  server.handle(C.workspace.WRITE_IMAGE, async (_context, workspaceId, path, base64, mimeType) => {
    await writeWorkspaceImage(platform.imageProcessor, workspaceId, path, base64, mimeType);
    announce();
  });
  registerThemeHandlers(server);
  server.handle(C.toolIcons.GET_MAPPINGS, () => listToolIconMappings(getToolIconsDir()));
  server.handle(C.logo.GET_URL, (_context, serviceUrl, provider) =>
    getLogoUrl(serviceUrl, provider, getProviderDomain),
  );
}

/** The tokens of the owner's other servers are for the windows of this machine, which connect there. */
function withoutForeignToken<T extends { remoteServer?: RemoteServerConfig | null }>(
  context: RequestContext,
  answer: T,
): T {
  const { remoteServer } = answer;
  return isOwnWindow(context) || !remoteServer ? answer : { ...answer, remoteServer: { ...remoteServer, token: '' } };
}

function withMovedPlaces(workspace: Workspace): Workspace {
  const movedPlaces = listMovedPlaces(workspace.rootPath);
  return movedPlaces.length > 0 ? { ...workspace, movedPlaces } : workspace;
}

async function createWorkspace(
  { sessionManager, platform }: HandlerDeps,
  folderPath: string,
  name: string,
  remoteServer?: RemoteServerConfig,
): Promise<Workspace> {
  const rootPath = folderPath.trim();
  const check = isValidWorkspaceRootPath(rootPath);
  if (!check.valid) throw new EngineError(check.reason);
  const moved = remoteServer ? undefined : findMovedWorkspace(rootPath);
  if (moved) await sessionManager.leavePlace(moved, rootPath);
  const workspace = addWorkspace({ name, rootPath, ...(remoteServer ? { remoteServer } : {}) });
  setActiveWorkspace(workspace.id);
  // The folder may hold the sessions of an earlier time.
  sessionManager.openWorkspace(workspace);
  if (moved) {
    const chats = sessionManager.getSessions(workspace.id).map(({ id }) => id);
    await moveDraftFiles(chats, moved.rootPath, workspace.rootPath);
  }
  const atOldPlace = moved && sessionManager.getWorkspaces().find((other) => other.rootPath === moved.rootPath);
  if (atOldPlace) sessionManager.openWorkspace(atOldPlace);
  const where = remoteServer ? ` (remote: ${remoteServer.url})` : '';
  platform.logger.info(`Created workspace "${name}" at ${rootPath}${where}`);
  return workspace;
}

function watchWorkspace({ sessionManager }: HandlerDeps, workspaceId: string | undefined): Workspace | null {
  const workspace = workspaceId ? getWorkspaceByNameOrId(workspaceId) : null;
  if (workspace) sessionManager.setupConfigWatcher(workspace.rootPath, workspace.id);
  return workspace;
}

function switchWorkspace(
  server: RpcServer,
  deps: HandlerDeps,
  context: RequestContext,
  workspaceId: string,
): WorkspaceSwitchResult {
  const { clientId, webContentsId } = context;
  const { sessionManager, windowManager } = deps;
  server.updateClientWorkspace(clientId, workspaceId);
  if (windowManager && webContentsId !== undefined) {
    const old = windowManager.getWorkspaceForWindow(webContentsId);
    if (!windowManager.updateWindowWorkspace(webContentsId, workspaceId)) {
      windowManager.adoptWindow?.(webContentsId, workspaceId);
    }
    // The window no longer looks at the old workspace, so new answers there count as unread.
    if (old !== workspaceId) sessionManager.clearActiveViewingSession(clientId);
  }
  const workspace = watchWorkspace(deps, workspaceId);
  return withoutForeignToken(context, { workspaceId, remoteServer: workspace?.remoteServer ?? null });
}
