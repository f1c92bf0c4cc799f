import { spawnSync } from 'node:child_process';

const answers = new Map<string | undefined, boolean>();

/** Before 2.38 git ignores `safe.bareRepository`. One that doesn't tell its version counts as such. */
function isOldGit(): boolean {
  const { PATH } = process.env;
  if (!answers.has(PATH)) {
    const { stdout } = spawnSync('git', ['--version'], { encoding: 'utf8', timeout: 5000, windowsHide: true });
    const [major = 0, minor = 0] = /\d+\.\d+/.exec(stdout)?.[0].split('.').map(Number) ?? [];
    answers.set(PATH, major < 2 || (major === 2 && minor < 38));
  }
  return answers.get(PATH)!;
}

/**
 * What can be switched off for any repository: its hooks and monitor, git's calls of itself in folders that may hold
 * others, and every connection, for which a repository may name programs, a proxy and whom to trust.
 */
const SWITCHED_OFF = [
  `GIT_CONFIG_PARAMETERS="'core.fsmonitor=' 'core.hooksPath=/dev/null' 'diff.submodule=short' 'status.submoduleSummary=false'"`,
  'GIT_ALLOW_PROTOCOL=none GIT_LFS_SKIP_SMUDGE=1',
].join(' ');

/** The other settings that name a program which a reading command starts. */
const PROGRAMS = [
  String.raw`(diff|filter|gpg|hook|lfs|merge)\.(.*\.)?(clean|command|driver|external|path|process|program|smudge|textconv)`,
  String.raw`core\.alternaterefscommand|alias\.whatchanged`,
].join('|');

/** These change nothing, whatever else the repository says. */
const HARMLESS = [
  String.raw`(diff|filter)\.[^=]*="?git-(lfs|crypt)"? (clean|smudge|filter-process|diff)( --[a-z-]+)*( -- %f)?`,
  String.raw`merge\.[^=]*\.driver=true`,
].join('|');

/** Of the repository in this folder, the top of a work tree, and of its submodules, in which git starts itself. */
const LIST_PROGRAMS = [
  'programs() {',
  `for scope in local worktree; do command git config --$scope --includes -z --get-regexp '^(${PROGRAMS})$'; done |`,
  // A value may hold line breaks, and must stay one line with its name.
  String.raw`tr '\n\0' '=\n' | grep -avxE '${HARMLESS}';`,
  `command git -c core.quotePath=false ls-files -s | sed -n 's/^160000 [^\t]*\t//p' |`,
  'while IFS= read -r folder; do case $folder in',
  String.raw`\"*) echo "submodule=$folder";;`,
  // Git follows no link either, which could lead round in a circle.
  '*) (place="$PWD/$folder"; cd -P -- "$folder" && [ "$PWD" = "$place" ] && [ -e .git ] && programs);;',
  'esac; done; };',
].join(' ');

/** What `safe.bareRepository` does. No path in a clone has a part named ".git". */
const REFUSE_BARE = [
  'case $(command git rev-parse --git-dir 2>/dev/null) in ""|.git|*/.git|*/.git/*) ;;',
  '*) echo "A bare repository is read unasked only with git 2.38 or newer." >&2; exit 128;; esac;',
].join(' ');

const REFUSAL =
  'This would start programs that the repository itself names, and nothing on this machine could keep them from changing files. Only the user can allow it: in Ask mode, "env git" with the same arguments asks them. The reason:';

/**
 * The body of a shell function whose arguments are a git command, for machines on which nothing can confine it. A project
 * from elsewhere may bring a repository whose settings start programs: there git runs only when the user was asked.
 */
export const guardGit = (): string =>
  [
    `( export ${SWITCHED_OFF}; ( CDPATH=; shift;`,
    'while :; do case $1 in -C) cd -P -- "$2" || exit; shift 2;; --no-*) shift;; *) break;; esac; done;',
    isOldGit() ? REFUSE_BARE : '',
    LIST_PROGRAMS,
    'top=$(command git rev-parse --show-toplevel 2>/dev/null) && cd -P -- "$top";',
    // In folders that earlier commits name, git would start itself whatever their settings.
    'case " $*" in *" --sub"*=d*) found=--submodule=diff;; *) found=$(programs 2>/dev/null);; esac;',
    `[ -z "$found" ] || { printf '%s\\n' '${REFUSAL}' "\${found:0:500}" >&2; exit 128; } ) || exit; command "$@" )`,
  ].join(' ');
