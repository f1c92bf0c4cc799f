import { existsSync, renameSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { createLogger } from '../utils/debug.ts';
import { filesIn } from '../utils/disk/file-queue.ts';
import { findGitFolder } from '../utils/disk/git-folder.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { unwritten } from '../utils/disk/unwritten.ts';
import { acceptFile } from '../utils/disk/watched-files.ts';
import { normalizePath } from '../utils/paths.ts';
import { findElsewhereInGit } from './git-answers.ts';
import { hideFolder } from './git-ignore.ts';
import { DEFAULT_WORKSPACES_DIR } from './paths.ts';
import { LOCAL_FOLDER, type WorkspaceFile } from './places.ts';

const log = createLogger('branches');

/** Whether the user's repository shows what is written here. Somebody may keep all of their home in git. */
export const isInRepository = (root: string): boolean =>
  dirname(root) !== DEFAULT_WORKSPACES_DIR && existsSync(root) && findGitFolder(root) !== undefined;

/**
 * Git refuses to change to a branch, and to bring back a stash, whose files would replace some that it doesn't know. So
 * a new file that has a namesake there moves to where git never has any.
 */
export async function makeWay(root: string, name: WorkspaceFile, path: string): Promise<void> {
  try {
    const elsewhere = await findElsewhereInGit(root, [normalizePath(relative(root, path))]);
    if (elsewhere.size === 0) return;
    while (unwritten.has(path)) await filesIn(path).written();
    const place = join(root, LOCAL_FOLDER, name);
    hideFolder(join(root, LOCAL_FOLDER));
    makeFolder(dirname(place));
    renameSync(path, place);
    // To who follows what agents change, this is no change.
    for (const moved of [path, place]) acceptFile(moved);
  } catch (error) {
    log.warn(`${path} may lie in the way of git:`, error);
  }
}
