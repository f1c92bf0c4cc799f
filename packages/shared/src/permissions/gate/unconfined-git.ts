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
 * others, and its own programs for signatures, which many people have set for one repository only. The last one would be
 * asked past the ban on connections, and would start the repository's programs for passwords.
 */
const SETTINGS = [
  `'core.fsmonitor=' 'core.hooksPath=/dev/null' 'diff.submodule=short' 'status.submoduleSummary=false'`,
  `'gpg.openpgp.program=gpg' 'gpg.x509.program=gpgsm' 'gpg.ssh.program=ssh-keygen' 'fetch.bundleURI='`,
].join(' ');

/** And every connection, for which a repository may name programs, a proxy and whom to trust. */
const SWITCHED_OFF = `GIT_CONFIG_PARAMETERS="${SETTINGS}" GIT_ALLOW_PROTOCOL=none GIT_LFS_SKIP_SMUDGE=1`;

/** The others that name a program which a reading command starts, or a file that can't be read without all settings. */
const PROGRAMS = [
  String.raw`(diff|filter|hook|lfs|merge)\.(.*\.)?(clean|command|driver|external|path|process|smudge|textconv)`,
  String.raw`core\.alternaterefscommand|alias\.whatchanged|includeif\.hasconfig:.*`,
].join('|');

/** These change nothing, whatever else the repository says. */
const HARMLESS = [
  String.raw`(diff|filter)\.[^=]*="?git-(lfs|crypt)"? (clean|smudge|filter-process|diff)( --[a-z-]+)*( -- %f)?`,
  String.raw`merge\.[^=]*\.driver=true`,
].join('|');

/** The user's own `cd`, or a hook of it, may tell what lies in the folder. */
const enter = (folder: string) => `builtin cd -P -- ${folder} >/dev/null`;

/**
 * Of the repository in this folder, and of its submodules, in which git starts itself. Its files may lie elsewhere, in a
 * place from which git would find another repository.
 */
const LIST_PROGRAMS = [
  'programs() {',
  `for scope in local worktree; do command git config --$scope --includes -z --get-regexp '^(${PROGRAMS})$'; done;`,
  `command git -c core.quotePath=false ls-files -s --full-name :/ | sed -n 's/^160000 [^\t]*\t//p' | (`,
  enter('"$(command git rev-parse --show-toplevel)"'),
  '&& while IFS= read -r folder; do case $folder in',
  String.raw`\"*) printf 'submodule=%s\0' "$folder";;`,
  // Git follows no link either, which could lead round in a circle.
  `*) (place="\${PWD%/}/$folder"; ${enter('"$folder"')} && [ "$PWD" = "$place" ] && [ -e .git ] && programs);;`,
  'esac; done); };',
].join(' ');

/** A value may hold line breaks, and must stay one line with its name. */
const FIND_PROGRAMS = String.raw`programs 2>/dev/null | tr '\n\0' '=\n' | grep -avxE '${HARMLESS}'`;

/** What `safe.bareRepository` does. No path in a clone has a part named ".git". */
const REFUSE_BARE = [
  'case $(command git rev-parse --git-dir 2>/dev/null) in ""|.git|*/.git|*/.git/*) ;;',
  '*) echo "A bare repository is read unasked only with git 2.38 or newer." >&2; exit 128;; esac;',
].join(' ');

const IS_CONFIG = 3;
const REFUSAL =
  'This would start programs that the repository itself names, and nothing on this machine could keep them from changing files. Only the user can allow it: in Ask mode, "env git" with the same arguments asks them. The reason:';

/**
 * The body of a shell function whose arguments are a git command, for machines on which nothing can confine it. A project
 * from elsewhere may bring a repository whose settings start programs: there git runs only when the user was asked.
 */
export const guardGit = (): string =>
  [
    `( export ${SWITCHED_OFF}; ( CDPATH=; shift;`,
    `while :; do case $1 in -C) ${enter('"$2"')} || exit; shift 2;; --no-*) shift;; *) break;; esac; done;`,
    // It starts nothing, and is asked for the repository's settings, not for ours.
    `[ "$1" != config ] || exit ${IS_CONFIG};`,
    isOldGit() ? REFUSE_BARE : '',
    LIST_PROGRAMS,
    // In folders that earlier commits name, git would start itself whatever their settings.
    `case " $*" in *" --sub"*=d*) found=--submodule=diff;; *) found=$(${FIND_PROGRAMS});; esac;`,
    `[ -z "$found" ] || { printf '%s\\n' '${REFUSAL}' "\${found:0:500}" >&2; exit 128; } ) ||`,
    `{ [ $? = ${IS_CONFIG} ] || exit 128; unset GIT_CONFIG_PARAMETERS; }; command "$@" )`,
  ].join(' ');
