import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { findGitFolder } from '../../utils/disk/git-folder.ts';
import { OWN_FOLDER, RECORD_FOLDERS } from '../../workspaces/places.ts';

/** With "x", git also takes what it is told to ignore. */
const TAKES_IGNORED =
  /\bgit(?:\s+-[cC]\s+(?:"[^"]*"|'[^']*'|\S+)|\s+-\S+)*\s+clean\b(?=[^\n;|&]*\s-\w*x)(?![^\n;|&]*\s(?:-\w*n|--dry-run))[^\n;|&]*/i;
const SPARES_CHATS = /\s(?:-e|--exclude)[\s=]*['"]?\/?sessions\b/;

const gitFolderOf = (folder: string) => attempt(() => findGitFolder(folder), undefined);

/**
 * In a workspace that is a repository, git ignores the chats. To clean up after a build would take them all, that of the
 * agent too, and nobody who asks for it has that in mind.
 */
export function refuseToCleanAwayChats(command: unknown, root: string, workingDirectory = root): string | undefined {
  const [cleaning] = (typeof command === 'string' && TAKES_IGNORED.exec(command)) || [];
  if (!cleaning || SPARES_CHATS.test(cleaning)) return undefined;
  const repository = gitFolderOf(root);
  if (!repository || repository !== gitFolderOf(workingDirectory)) return undefined;
  const names = [OWN_FOLDER, ...RECORD_FOLDERS].filter((name) => existsSync(join(root, name)));
  const spared = names.map((name) => ` -e ${name}`).join('');
  return `This would delete all chats of the user, this one too: they lie in this repository, which ignores them. Leave out what belongs to the workspace: ${cleaning.trim()}${spared}`;
}
