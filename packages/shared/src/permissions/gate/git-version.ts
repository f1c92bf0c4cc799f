import { spawnSync } from 'node:child_process';

const answers = new Map<string | undefined, boolean>();

/** Before 2.38 git ignores `safe.bareRepository`. One that doesn't tell its version counts as such. */
export function isOldGit(): boolean {
  const { PATH } = process.env;
  if (!answers.has(PATH)) {
    const { stdout } = spawnSync('git', ['--version'], { encoding: 'utf8', timeout: 5000, windowsHide: true });
    const [major = 0, minor = 0] = /\d+\.\d+/.exec(stdout)?.[0].split('.').map(Number) ?? [];
    answers.set(PATH, major < 2 || (major === 2 && minor < 38));
  }
  return answers.get(PATH)!;
}
