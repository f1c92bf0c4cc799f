import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { getWorkspaceSessionsPath } from './paths.ts';

/**
 * For a workspace that is a repository. A project may have a folder of this name for its own files. With the slash, a
 * search that starts in a chat's folder still finds something.
 */
const GIT_IGNORE = `# Chats can hold keys and private words, and must outlive a stash, a clean-up and a change of branch.
# To keep them in git all the same, delete this file.
/.gitignore
/[0-9][0-9][0-9][0-9][0-9][0-9]-*/
`;

/** Whoever has chats in git already goes on finding new ones there; a clone without any begins with none. */
export function makeSessionsFolder(rootPath: string): string {
  const folder = getWorkspaceSessionsPath(rootPath);
  if (!existsSync(folder)) {
    makeFolder(folder);
    try {
      writeFileSync(join(folder, '.gitignore'), GIT_IGNORE);
    } catch (error) {
      // Left behind by a full drive, it would count as made, and its chats would get into git.
      rmSync(folder, { recursive: true });
      throw error;
    }
  }
  return folder;
}
