/*
 * Serves the project requests of a workspace and its windows. Reads accept an unknown workspace
 * and answer with an empty list or null, while changes throw for it. A change goes through storage
 * first and then sends the list, loaded anew, to the workspace's windows. Nothing is cached here,
 * so the folder on disk decides what everybody sees.
 */
import { z } from 'zod';
import type { Workspace } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import {
  createProject,
  deleteProject,
  deleteProjectAsset,
  listProjectAssets,
  loadProject,
  loadProjectById,
  loadWorkspaceProjects,
  updateProject,
  uploadProjectAsset,
  type ProjectPatch,
} from '@velto/shared/projects/storage';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { unbindProjectFromSessions } from '@velto/shared/sessions/storage';
import { expandPath } from '@velto/shared/utils/paths';
import { EngineError } from '@velto/shared/i18n/say';
import { pushTyped } from '../transport/push-typed.ts';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';
import { getWorkspaceAllowedDirs, getWorkspaceOrThrow, validateFilePath } from '../domain/index.ts';
import { isValidWorkingDirectory } from '../domain/path-validation.ts';

const C = RPC_CHANNELS.projects;

/**
 * CHANGED is named apart because the server sends it, and no handler here answers it.
 */
export const HANDLED_CHANNELS = channelsOf(C, C.CHANGED);

/**
 * Only these two fields have their types checked, and other keys pass through to updateProject. A
 * null workingDirectory is allowed, since that is how a project gives up its folder.
 */
const Patch = z.looseObject({ name: z.string().optional(), workingDirectory: z.string().nullish() });

/** New chats pass over a folder that is missing, so a mistyped one has to be refused here. */
function checkWorkingDirectory(path: string): void {
  // The path is expanded for the check alone. The patch that gets stored keeps it as the client
  // wrote it.
  const check = isValidWorkingDirectory(expandPath(path));
  if (!check.valid) throw new EngineError(check.reason);
}

/** Every change is followed by the whole new list, so that windows never patch theirs. */
export function registerProjectsHandlers(server: RpcServer, { platform }: Pick<HandlerDeps, 'platform'>): void {
  const { logger } = platform;
  // Loads the list when called, so it has to come after the write. Called earlier, it would send
  // windows the old state.
  const pushProjects = ({ id, rootPath }: Workspace) =>
    pushTyped(server, C.CHANGED, { to: 'workspace', workspaceId: id }, id, loadWorkspaceProjects(rootPath));

  server.handle(C.GET, (_context, workspaceId) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    if (workspace) return loadWorkspaceProjects(workspace.rootPath);
    logger.error(`PROJECTS_GET: Workspace not found: ${workspaceId}`);
    return [];
  });

  server.handle(C.GET_ONE, (_context, workspaceId, idOrSlug) => {
    const root = getWorkspaceByNameOrId(workspaceId)?.rootPath;
    // The slug is tried first, so where one project's slug equals another's id, the slug wins.
    return root ? (loadProject(root, idOrSlug) ?? loadProjectById(root, idOrSlug)) : null;
  });

  server.handle(C.CREATE, (_context, workspaceId, input) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    // Fields are picked by name, so anything else in the input, such as a folderId, is dropped. A
    // name of ' ' is trimmed to nothing and becomes 'New Project'.
    const { name, description, workingDirectory, details, colorTheme } = input ?? {};
    const fields = { description, workingDirectory, details, colorTheme };
    const config = createProject(workspace.rootPath, { name: name?.trim() || 'New Project', ...fields });
    logger.info(`Created project: ${config.slug}`);
    pushProjects(workspace);
    return config;
  });

  server.handle(C.UPDATE, (_context, workspaceId, slug, given: unknown, basedOn) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    const patch = Patch.parse(given);
    // An absent or null folder skips the check. A refusal throws before anything is stored or
    // pushed.
    if (patch.workingDirectory) checkWorkingDirectory(patch.workingDirectory);
    const config = updateProject(workspace.rootPath, slug, patch as ProjectPatch, basedOn ?? undefined);
    pushProjects(workspace);
    return config;
  });

  server.handle(C.DELETE, async (_context, workspaceId, slug) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    // The request names a slug but sessions are bound by id, so the project has to be loaded while
    // it still exists. An unknown slug ends here with a warning and no push.
    const project = loadProject(workspace.rootPath, slug);
    if (!project) return logger.warn(`PROJECTS_DELETE: project ${slug} not found`);
    const { id } = project.config;
    // Of a folder that somebody copied: the chats belong to the other project as well.
    const isCopy = loadWorkspaceProjects(workspace.rootPath).some(
      ({ config }) => config.id === id && config.slug !== slug,
    );
    // First, since it may be refused: a project that stays keeps its chats.
    deleteProject(workspace.rootPath, slug);
    // If the slugs shed and shed-2 share one id, deleting shed leaves the sessions bound and logs
    // 0, because shed-2 still answers to that id.
    const unbound = isCopy ? 0 : await unbindProjectFromSessions(workspace.rootPath, id);
    pushProjects(workspace);
    logger.info(`Deleted project ${slug} (unbound ${unbound} sessions)`);
  });

  server.handle(C.LIST_ASSETS, (_context, workspaceId, slug) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    // An unknown workspace simply has no assets.
    return workspace ? listProjectAssets(workspace.rootPath, slug) : [];
  });

  server.handle(C.UPLOAD_ASSET, async (_context, workspaceId, slug, input) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    // What lies among the assets can be read, so a client must not get a private key copied there.
    const sourcePath = input.sourcePath
      ? await validateFilePath(input.sourcePath, getWorkspaceAllowedDirs(workspaceId))
      : undefined;
    // The checked path comes after the spread and so replaces the one the client sent. Put the
    // other way round, the unchecked path would reach the copy.
    const asset = await uploadProjectAsset(workspace.rootPath, slug, { ...input, sourcePath });
    logger.info(`Uploaded asset ${asset.filename} to project ${slug}`);
    pushProjects(workspace);
    return asset;
  });

  server.handle(C.DELETE_ASSET, (_context, workspaceId, slug, filename) => {
    const workspace = getWorkspaceOrThrow(workspaceId);
    deleteProjectAsset(workspace.rootPath, slug, filename);
    pushProjects(workspace);
  });
}
