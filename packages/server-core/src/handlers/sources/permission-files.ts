/*
 * Reads the permission files of a source, a workspace and the app, and switches denials on or off
 * in the latter two. Each read goes through one function that validates the file but returns it as
 * written. A toggle reads the current file, applies the change in memory and saves the result to
 * the same scope. Because a damaged file throws at the read, the save is then not reached.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { isPathSegment } from '@velto/core/path-segment';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import * as edit from '@velto/shared/permissions/rules/permissions-edit';
import {
  getAppPermissionsDir,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
} from '@velto/shared/permissions/rules/permissions-paths';
import {
  PermissionsConfigSchema,
  type PermissionsConfigFile,
} from '@velto/shared/permissions/rules/permissions-schema';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { DeniedToggle } from '@velto/shared/protocol/contract/tools';
import { readJsonFileSync } from '@velto/shared/utils/disk/files';
import { messageOf } from '@velto/shared/utils/message-of';
import { tellFailure } from '@velto/shared/i18n/say';
import { withOthers } from '@velto/shared/workspaces/settings-file';
import type { Logger } from '../../platform/types.ts';
import type { RpcServer } from '../../transport/types.ts';

/**
 * Spans three channel groups. The one for sources is registered here, although the rest of its
 * group belongs to index.ts.
 */
export const HANDLED_CHANNELS = [
  C.sources.GET_PERMISSIONS,
  C.workspace.GET_PERMISSIONS,
  C.permissions.GET_DEFAULTS,
  C.permissions.SET_DENIED,
] as const;

const defaultsPath = () => join(getAppPermissionsDir(), 'default.json');
/**
 * Undefined stands both for a missing id and for an unknown workspace.
 */
const rootOf = (workspaceId?: string) => (workspaceId ? getWorkspaceByNameOrId(workspaceId)?.rootPath : undefined);

export function registerPermissionFileHandlers(server: RpcServer, logger: Logger): void {
  server.handle(C.sources.GET_PERMISSIONS, (_context, workspaceId, slug) => {
    const root = rootOf(workspaceId);
    // The slug becomes part of a path, so anything but a single path segment is answered with
    // null, like a missing workspace.
    return root && isPathSegment(slug) ? readFile(getSourcePermissionsPath(root, slug)) : null;
  });
  server.handle(C.workspace.GET_PERMISSIONS, (_context, workspaceId) => {
    const root = rootOf(workspaceId);
    return root ? readOfWorkspace(root) : null;
  });
  server.handle(C.permissions.GET_DEFAULTS, () => {
    const path = defaultsPath();
    try {
      return { config: readFile(path), path };
    } catch (error) {
      // Only this answer tells where the file is that must be mended.
      return { config: null, path, problem: messageOf(error) };
    }
  });
  server.handle(C.permissions.SET_DENIED, (_context, toggle) => {
    // Null means the app's defaults and undefined a workspace that was not found. Keeping them
    // apart matters: otherwise a toggle for an unknown workspace would change the defaults.
    const root = toggle.scope === 'workspace' ? rootOf(toggle.workspaceId) : null;
    if (root === undefined) return { success: false, error: 'Workspace not found' };
    try {
      const config = toggled(root ? readOfWorkspace(root) : readFile(defaultsPath()), toggle);
      if (root) edit.saveWorkspacePermissions(root, config);
      else edit.saveDefaultPermissions(config);
      return { success: true, config };
    } catch (error) {
      logger.error('Error toggling permission deny state:', error);
      return tellFailure(error);
    }
  });
}

/**
 * Shared by the read handler and the toggle, so that a change starts from the same rules that the
 * window shows.
 */
const readOfWorkspace = (root: string) =>
  withOthers(root, 'permissions.json', readFile(getWorkspacePermissionsPath(root)));

/**
 * With every key that the user wrote. Throws for a damaged file, so that it is neither written over nor shown: one
 * wrong entry voids all its rules, and its denials would seem to hold.
 */
function readFile(path: string): PermissionsConfigFile | null {
  // A missing file is a normal state and gives null; only a file that exists can count as damaged.
  if (!existsSync(path)) return null;
  try {
    const config = readJsonFileSync(path);
    throwIfUnusable(config);
    // Returns the raw JSON and not the schema's output, so a later save does not depend on which
    // keys the schema passes through.
    return config as PermissionsConfigFile;
  } catch (cause) {
    throw new Error(`Not a permissions file: ${path} (${messageOf(cause)})`, { cause });
  }
}

function throwIfUnusable(config: unknown): void {
  const { error } = PermissionsConfigSchema.safeParse(config);
  if (error) throw new Error(z.prettifyError(error));
}

/**
 * With applyToAll the pattern and type are not looked at. Otherwise a pattern is required, and a
 * toggle without a type concerns 'mcp'.
 */
function toggled(config: PermissionsConfigFile | null, { type = 'mcp', pattern, denied, applyToAll }: DeniedToggle) {
  if (applyToAll) return edit.applyDeniedAllToggle(config, denied);
  if (typeof pattern !== 'string') throw new Error('A pattern is required');
  return edit.applyDeniedPatternToggle(config, type, pattern, denied);
}
