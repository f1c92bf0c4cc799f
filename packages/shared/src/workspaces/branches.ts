import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { findGitFolder } from '../utils/disk/git-folder.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { hideOwnSettings } from './git-ignore.ts';
import { DEFAULT_WORKSPACES_DIR } from './paths.ts';
import { OWN_FOLDER, placeOf, type WorkspaceFile } from './places.ts';

/** Whether the user's repository shows what is written here. Somebody may keep all of their home in git. */
export const isInRepository = (root: string): boolean =>
  dirname(root) !== DEFAULT_WORKSPACES_DIR && existsSync(root) && findGitFolder(root) !== undefined;

/** For who is about to write the file. Its folder is there. */
export function placeToWrite(root: string, name: WorkspaceFile): string {
  const place = placeOf(root, name);
  const isOurs = !existsSync(place) && isInRepository(root) && isKeptFromGit(root, name);
  if (isOurs) hideOwnSettings(root);
  const path = isOurs ? join(root, OWN_FOLDER, name) : place;
  makeFolder(dirname(path));
  return path;
}

/**
 * Git refuses to change to a branch, and to bring back a stash, whose files would replace some that it doesn't know. The
 * settings, which each workspace has from the start, are no change to the repository, nor anything for it to clean up.
 */
const isKeptFromGit = (root: string, name: WorkspaceFile) => name === 'config.json' || isOnAnotherBranch(root, name);

/** Of thousands of branches and tags, people go back to the latest. */
const REFS_ASKED = 300;

/** Of a stash, the third parent holds the files that were new. */
function isOnAnotherBranch(root: string, name: string): boolean {
  const refs = git(root, ['for-each-ref', '--sort=-creatordate', `--count=${REFS_ASKED}`, '--format=%(objectname)']);
  const stashes = git(root, ['log', '-g', '--format=%H%n%H^3', 'refs/stash', '--']);
  const asked = `${refs}\n${stashes}`.split('\n').filter(Boolean);
  return / blob /.test(git(root, ['cat-file', '--batch-check'], asked.map((ref) => `${ref}:./${name}\n`).join('')));
}

/** Empty where git is missing or refuses. It must not ask a server for what a partial clone has left there. */
function git(cwd: string, args: string[], input = ''): string {
  const env = { ...process.env, GIT_NO_LAZY_FETCH: '1', GIT_OPTIONAL_LOCKS: '0' };
  return spawnSync('git', args, { cwd, input, env, encoding: 'utf8', timeout: 5000, windowsHide: true }).stdout ?? '';
}
