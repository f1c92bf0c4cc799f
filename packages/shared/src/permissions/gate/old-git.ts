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

/** What that setting does, for a shell function whose arguments are a command. No path in a clone has a part named ".git". */
export const NO_BARE_REPOSITORY = [
  '[ "$1" != git ] || (CDPATH=; shift;',
  'while :; do case $1 in -C) cd -P -- "$2" || exit; shift 2;; --no-*) shift;; *) break;; esac; done;',
  'case $(command git rev-parse --git-dir 2>/dev/null) in ""|.git|*/.git|*/.git/*) ;;',
  '*) echo "A bare repository is read unasked only with git 2.38 or newer." >&2; exit 128;; esac) || return;',
].join(' ');
