/*
 * Lists, creates, renames, deletes and opens the skills of a workspace, each of them a folder
 * named by its slug. Requests that only read answer with an empty list and a log entry when
 * something is missing, whereas those that change or open something throw. Opening works only
 * where the workspace's files lie on this machine. Files are listed by a recursive scan that
 * survives folders it cannot read.
 */
import { existsSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { z } from 'zod';
import { isPathSegment } from '@velto/core/path-segment';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { createSkill, deleteSkill, loadAllSkills, renameSkill, type SkillMetadata } from '@velto/shared/skills/storage';
import type { SkillFolderEntry } from '@velto/shared/skills/types';
import { readEntries } from '@velto/shared/utils/disk/entries';
import { getWorkspaceSkillsPath } from '@velto/shared/workspaces/paths';
import { requireWorkspace } from '../domain/workspaces.ts';
import type { Logger } from '../platform/types.ts';
import type { RpcServer } from '../transport/types.ts';
import type { HandlerDeps } from './deps.ts';
import { wouldRun } from './system/would-run.ts';

const C = RPC_CHANNELS.skills;

/**
 * CHANGED is set apart because no request arrives on it.
 */
export const HANDLED_CHANNELS = channelsOf(C, C.CHANGED);

/**
 * Loose, so that further fields of the metadata pass through to the stored skill instead of being
 * dropped. Name and description must not be empty.
 */
const Metadata = z.looseObject({ name: z.string().min(1), description: z.string().min(1) });

/** The windows hear of a change once the workspace's watcher has seen the file. */
export function registerSkillsHandlers(server: RpcServer, { platform }: Pick<HandlerDeps, 'platform'>): void {
  const { logger } = platform;

  server.handle(C.GET, (_context, workspaceId, workingDirectory) => {
    const directory = workingDirectory ? `, workingDirectory: ${workingDirectory}` : '';
    logger.info(`SKILLS_GET: Loading skills for workspace: ${workspaceId}${directory}`);
    const root = getWorkspaceByNameOrId(workspaceId)?.rootPath;
    if (!root) {
      logger.error(`SKILLS_GET: Workspace not found: ${workspaceId}`);
      return [];
    }
    // A working directory that no longer exists is ignored: the workspace's skills still load,
    // only without those of the project.
    const projectRoot = workingDirectory && existsSync(workingDirectory) ? workingDirectory : undefined;
    const skills = loadAllSkills(root, projectRoot);
    logger.info(`SKILLS_GET: Loaded ${skills.length} skills from ${root}`);
    return skills;
  });

  server.handle(C.GET_FILES, (_context, workspaceId, slug) => {
    const workspace = getWorkspaceByNameOrId(workspaceId);
    // The slug becomes part of a path, so it must be a single segment. One like '../other' would
    // lead out of the skills folder.
    if (workspace && isPathSegment(slug)) return scan(join(getWorkspaceSkillsPath(workspace.rootPath), slug), logger);
    logger.error(
      workspace ? `SKILLS_GET_FILES: Invalid skill slug` : `SKILLS_GET_FILES: Workspace not found: ${workspaceId}`,
    );
    return [];
  });

  server.handle(C.CREATE, async (_context, workspaceId, slug, metadata: unknown, content) => {
    const { rootPath } = requireWorkspace(workspaceId);
    // Parsing comes first and throws on bad metadata, so nothing is written for it.
    const skill = await createSkill(rootPath, slug, Metadata.parse(metadata) as SkillMetadata, content ?? '');
    if (!skill) throw new Error(`Skill could not be read after it was written: ${slug}`);
    logger.info(`Created skill: ${slug}`);
    return skill;
  });

  server.handle(C.RENAME, (_context, workspaceId, slug, name) => {
    renameSkill(requireWorkspace(workspaceId).rootPath, slug, name);
    logger.info(`Renamed skill: ${slug}`);
  });

  server.handle(C.DELETE, async (_context, workspaceId, slug) => {
    await deleteSkill(requireWorkspace(workspaceId).rootPath, checkSlug(slug));
    logger.info(`Deleted skill: ${slug}`);
  });

  server.handle(C.OPEN_EDITOR, async (_context, workspaceId, slug) => {
    const folder = findLocalFolder(workspaceId, slug, 'Open in editor');
    // A skill comes from anywhere, and its file may be a link to a program.
    const file = join(folder, 'SKILL.md');
    // Follows links to the real file. It rejects if there is no SKILL.md, and then nothing is
    // opened.
    const target = await realpath(file);
    // A plain SKILL.md passes on its name alone and opens. If the link leads to a file with
    // another name that would run when opened, the folder is shown instead, with the file selected
    // but not started.
    if (basename(target) !== 'SKILL.md' && (await wouldRun(target, file))) platform.showItemInFolder?.(file);
    else await platform.openPath?.(file);
  });

  server.handle(C.OPEN_FINDER, (_context, workspaceId, slug) => {
    const folder = findLocalFolder(workspaceId, slug, 'Show in Finder');
    platform.showItemInFolder?.(folder);
  });
}

/**
 * Both opening handlers come through here. The action is only for the message, as in "Show in
 * Finder is not available for remote workspaces".
 */
function findLocalFolder(workspaceId: string, slug: string, action: string): string {
  const { rootPath, remoteServer } = requireWorkspace(workspaceId);
  if (remoteServer) throw new Error(`${action} is not available for remote workspaces`);
  return join(getWorkspaceSkillsPath(rootPath), checkSlug(slug));
}

/**
 * Returns the slug so that the check can sit right where the path is built.
 */
function checkSlug(slug: string): string {
  if (!isPathSegment(slug)) throw new Error('Invalid skill slug');
  return slug;
}

/** Folders first, then by name; hidden files are left out. */
function scan(folder: string, logger: Logger): SkillFolderEntry[] {
  // Every level of the recursion has its own try, so an unreadable subfolder is logged and shown
  // without children while its siblings stay in the list.
  try {
    // A folder counts 1 and a file 0, and b minus a puts the folder in front. Only when both are
    // of one kind does the difference become 0 and the name decide.
    return readEntries(folder)
      .filter(({ name }) => !name.startsWith('.'))
      .toSorted((a, b) => Number(b.isDirectory()) - Number(a.isDirectory()) || a.name.localeCompare(b.name))
      .map((entry): SkillFolderEntry => {
        const { name } = entry;
        const path = join(folder, name);
        if (entry.isDirectory()) return { name, type: 'directory', children: scan(path, logger) };
        // A file that vanished since the folder was read gives undefined here instead of an error,
        // and is listed with size 0.
        return { name, type: 'file', size: statSync(path, { throwIfNoEntry: false })?.size ?? 0 };
      });
  } catch (error) {
    logger.error(`SKILLS_GET_FILES: Error scanning ${folder}:`, error);
    return [];
  }
}
