import type { Workspace } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import * as store from '@velto/shared/folders/storage';
import type { CreateFolderInput, EntityFolderKind } from '@velto/shared/folders/types';
import { loadWorkspaceProjects, updateProject } from '@velto/shared/projects/storage';
import { channelsOf, RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { unbindFolderFromSessions } from '@velto/shared/sessions/storage';
import type { Logger } from '../platform/types.ts';
import { pushTyped } from '../transport/push-typed.ts';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';
import { getWorkspaceOrThrow } from '../domain/index.ts';

const { folders, projectFolders, entityFolders } = C;

export const HANDLED_CHANNELS = [folders, projectFolders, entityFolders].flatMap((group) =>
  channelsOf(group, group.CHANGED),
);

type Deps = Pick<HandlerDeps, 'platform'>;

const toWorkspace = ({ id }: Workspace) => ({ to: 'workspace', workspaceId: id }) as const;

/** A missing or blank name becomes "New Folder"; a client sends what the user typed. */
const named = (input: Partial<CreateFolderInput> | null | undefined) => ({
  ...input,
  name: input?.name?.trim() || 'New Folder',
});

/** Lists never fail: a window that still shows a removed workspace gets an empty one. */
function listOf<T>(logger: Logger, group: string, workspaceId: string, load: (root: string) => T[]): T[] {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (workspace) return load(workspace.rootPath);
  logger.error(`${group}_GET: Workspace not found: ${workspaceId}`);
  return [];
}

/** Folders of the session list. */
export function registerFoldersHandlers(server: RpcServer, { platform: { logger } }: Deps): void {
  const push = (workspace: Workspace) => {
    const list = store.loadWorkspaceFolders(workspace.rootPath);
    pushTyped(server, folders.CHANGED, toWorkspace(workspace), workspace.id, list);
  };

  server.handle(folders.GET, (_context, workspaceId) =>
    listOf(logger, 'FOLDERS', workspaceId, store.loadWorkspaceFolders),
  );
  server.handle(folders.CREATE, (_context, workspaceId, input) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const folder = store.createFolder(workspace.rootPath, named(input));
    logger.info(`Created folder: ${folder.id}`);
    push(workspace);
    return folder;
  });
  server.handle(folders.UPDATE, (_context, workspaceId, id, patch) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const folder = store.updateFolder(workspace.rootPath, id, patch);
    push(workspace);
    return folder;
  });
  server.handle(folders.DELETE, async (_context, workspaceId, id) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const unbound = await unbindFolderFromSessions(workspace.rootPath, id);
    store.deleteFolder(workspace.rootPath, id);
    push(workspace);
    logger.info(`Deleted folder ${id} (unbound ${unbound} sessions)`);
  });
}

export function registerProjectFoldersHandlers(server: RpcServer, { platform: { logger } }: Deps): void {
  const push = (workspace: Workspace) => {
    const list = store.loadWorkspaceProjectFolders(workspace.rootPath);
    pushTyped(server, projectFolders.CHANGED, toWorkspace(workspace), workspace.id, list);
  };

  server.handle(projectFolders.GET, (_context, workspaceId) =>
    listOf(logger, 'PROJECT_FOLDERS', workspaceId, store.loadWorkspaceProjectFolders),
  );
  server.handle(projectFolders.CREATE, (_context, workspaceId, input) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const folder = store.createProjectFolder(workspace.rootPath, named(input));
    logger.info(`Created project folder: ${folder.id}`);
    push(workspace);
    return folder;
  });
  server.handle(projectFolders.UPDATE, (_context, workspaceId, id, patch) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const folder = store.updateProjectFolder(workspace.rootPath, id, patch);
    push(workspace);
    return folder;
  });
  server.handle(projectFolders.DELETE, (_context, workspaceId, id) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const unbound = unbindProjects(workspace.rootPath, id, logger);
    store.deleteProjectFolder(workspace.rootPath, id);
    push(workspace);
    logger.info(`Deleted project folder ${id} (unbound ${unbound} projects)`);
  });
}

/** Folders of sources, skills, automations or flows, which hold the ids of their members themselves. */
export function registerEntityFoldersHandlers(server: RpcServer, { platform: { logger } }: Deps): void {
  const push = (workspace: Workspace, kind: EntityFolderKind) => {
    const list = store.loadEntityFolders(workspace.rootPath, kind);
    pushTyped(server, entityFolders.CHANGED, toWorkspace(workspace), workspace.id, kind, list);
  };
  /** Runs a change and pushes the new list before its answer. */
  const change = <T>(workspaceId: string, kind: EntityFolderKind, step: (root: string) => T): T => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const result = step(workspace.rootPath);
    push(workspace, kind);
    return result;
  };

  server.handle(entityFolders.GET, (_context, workspaceId, kind) =>
    listOf(logger, 'ENTITY_FOLDERS', workspaceId, (root) => store.loadEntityFolders(root, kind)),
  );
  server.handle(entityFolders.CREATE, (_context, workspaceId, kind, input) =>
    change(workspaceId, kind, (root) => store.createEntityFolder(root, kind, named(input))),
  );
  server.handle(entityFolders.UPDATE, (_context, workspaceId, kind, id, patch) =>
    change(workspaceId, kind, (root) => store.updateEntityFolder(root, kind, id, patch)),
  );
  server.handle(entityFolders.DELETE, (_context, workspaceId, kind, id) =>
    change(workspaceId, kind, (root) => store.deleteEntityFolder(root, kind, id)),
  );
  server.handle(entityFolders.SET_MEMBER, (_context, workspaceId, kind, entityId, folderId) =>
    change(workspaceId, kind, (root) => store.setEntityFolder(root, kind, entityId, folderId)),
  );
}

/** A project that can't be saved keeps its link to a folder that is gone, and shows outside of all folders. */
function unbindProjects(root: string, folderId: string, logger: Logger): number {
  let unbound = 0;
  for (const { config } of loadWorkspaceProjects(root)) {
    if (config.folderId !== folderId) continue;
    try {
      updateProject(root, config.slug, { folderId: null });
      unbound += 1;
    } catch (error) {
      logger.warn(`Failed to take project ${config.slug} out of its folder:`, error);
    }
  }
  return unbound;
}
