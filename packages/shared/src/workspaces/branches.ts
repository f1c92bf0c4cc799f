import { spawn } from 'node:child_process';
import { existsSync, renameSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { dirname, join, relative } from 'node:path';
import { createLogger } from '../utils/debug.ts';
import { filesIn } from '../utils/disk/file-queue.ts';
import { findGitFolder } from '../utils/disk/git-folder.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { unwritten } from '../utils/disk/unwritten.ts';
import { acceptFile } from '../utils/disk/watched-files.ts';
import { normalizePath } from '../utils/paths.ts';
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
    if (!(await isElsewhereInGit(root, normalizePath(relative(root, path))))) return;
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

/** Of thousands of branches and tags, people go back to the latest. */
const REFS_ASKED = 300;

/** Of a stash, the third parent holds the files that were new. What is left out of a sparse checkout is at its HEAD. */
export async function isElsewhereInGit(root: string, path: string): Promise<boolean> {
  const [refs, stashes] = await Promise.all([
    git(root, ['for-each-ref', '--sort=-creatordate', `--count=${REFS_ASKED}`, '--format=%(objectname)']),
    git(root, ['log', '-g', '--format=%H%n%H^3', 'refs/stash', '--']),
  ]);
  const asked = `HEAD\n${refs}\n${stashes}`.split('\n').filter(Boolean);
  return / blob /.test(
    await git(root, ['cat-file', '--batch-check'], asked.map((ref) => `${ref}:./${path}\n`).join('')),
  );
}

/** Empty where git is missing or refuses. It must not ask a server for what a partial clone has left there. */
async function git(cwd: string, args: string[], input = ''): Promise<string> {
  const env = { ...process.env, GIT_NO_LAZY_FETCH: '1', GIT_OPTIONAL_LOCKS: '0' };
  const program = spawn('git', args, { cwd, env, timeout: 5000, windowsHide: true, stdio: ['pipe', 'pipe', 'ignore'] });
  // Without git, or when it ends early, the answer is empty.
  for (const part of [program, program.stdin]) part.on('error', () => {});
  program.stdin.end(input);
  return text(program.stdout);
}
