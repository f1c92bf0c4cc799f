import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { text } from 'node:stream/consumers';
import { findGitFolder } from '../utils/disk/git-folder.ts';

/** Empty where git is missing or refuses. It must not ask a server for what a partial clone has left there. */
async function git(cwd: string, args: string[], input = ''): Promise<string> {
  const env = { ...process.env, GIT_NO_LAZY_FETCH: '1', GIT_OPTIONAL_LOCKS: '0' };
  const program = spawn('git', args, { cwd, env, timeout: 5000, windowsHide: true, stdio: ['pipe', 'pipe', 'ignore'] });
  // Without git, or when it ends early, the answer is empty.
  for (const part of [program, program.stdin]) part.on('error', () => {});
  program.stdin.end(input);
  return text(program.stdout);
}

const look = (cwd: string, names: readonly string[]): Promise<string> =>
  git(cwd, ['cat-file', '--batch-check'], names.map((name) => `${name.replaceAll('\n', '?')}\n`).join(''));

/** Of thousands of branches and tags, people go back to the latest. */
const REFS_ASKED = 300;

/**
 * Which of the files lie on some branch or in a stash. Of a stash, the third parent holds the files that were new. What
 * is left out of a sparse checkout is at its HEAD.
 */
export async function findElsewhereInGit(root: string, paths: readonly string[]): Promise<Set<string>> {
  const [refs, stashes] = await Promise.all([
    git(root, ['for-each-ref', '--sort=-creatordate', `--count=${REFS_ASKED}`, '--format=%(objectname)']),
    git(root, ['log', '-g', '--format=%H%n%H^3', 'refs/stash', '--']),
  ]);
  const asked = `HEAD\n${refs}\n${stashes}`.split('\n').filter(Boolean);
  const answers = await look(
    root,
    paths.flatMap((path) => asked.map((ref) => `${ref}:./${path}`)),
  );
  const isThere = answers.split('\n').map((answer) => / blob /.test(answer));
  return new Set(
    paths.filter((_path, index) => isThere.slice(index * asked.length, (index + 1) * asked.length).includes(true)),
  );
}

/** What git follows below some folders, by the path inside `root`. */
export async function listInGit(root: string, folders: readonly string[]): Promise<Set<string>> {
  return new Set((await git(root, ['ls-files', '-z', '--', ...folders])).split('\0').filter(Boolean));
}

/** Enough that one of them is in every clone, unless that is a shallow one. */
const COMMITS_NOTED = 100;

const addressesOf = async (root: string): Promise<string[]> =>
  (await git(root, ['config', '--get-regexp', String.raw`^remote\..*\.url$`]))
    .split('\n')
    // Without the name and the token that may stand in it.
    .flatMap((line) => line.split(' ')[1]?.replace(/\/\/[^/@]*@/, '//') ?? []);

/** Systems give the number of a deleted folder to others. */
export function identifyFolder(path: string): string {
  const { dev, ino, birthtimeMs } = statSync(path);
  return `folder ${dev} ${ino} ${birthtimeMs}`;
}

/** By what the repository is known, and another clone of it. Before the first commit there is only its folder. */
export async function describeRepository(root: string): Promise<string[]> {
  const commits = await git(root, ['rev-list', '-n', `${COMMITS_NOTED}`, 'HEAD', '--']);
  return [
    identifyFolder(findGitFolder(root) ?? root),
    ...commits.split('\n').filter(Boolean),
    ...(await addressesOf(root)),
  ];
}

/** Undefined where git doesn't answer. */
export async function isDescribedBy(root: string, description: readonly string[]): Promise<boolean | undefined> {
  const answer = await look(root, description);
  if (/ commit /.test(answer)) return true;
  const addresses = await addressesOf(root);
  return description.some((line) => addresses.includes(line)) || (answer ? false : undefined);
}
