import { spawnSync } from 'node:child_process';

const answers = new Map<string | undefined, boolean>();

/**
 * Before 2.38 git ignores `safe.bareRepository`. One that doesn't tell its version counts as such, and is asked again.
 */
function isOldGit(): boolean {
  const { PATH } = process.env;
  const known = answers.get(PATH);
  if (known !== undefined) return known;
  const { stdout } = spawnSync('git', ['--version'], { encoding: 'utf8', timeout: 5000, windowsHide: true });
  const [major = 0, minor = 0] = /\d+\.\d+/.exec(stdout)?.[0].split('.').map(Number) ?? [];
  const isOld = major < 2 || (major === 2 && minor < 38);
  if (major > 0) answers.set(PATH, isOld);
  return isOld;
}

/**
 * What can be switched off for any repository: its hooks and monitor, git's calls of itself in folders that may hold
 * others, and its own programs for signatures, which many people have set for one repository only. The last one would
 * be asked past the ban on connections, and would start the repository's programs for passwords.
 */
const SETTINGS = [
  `'core.fsmonitor=' 'core.hooksPath=/dev/null' 'diff.submodule=short' 'status.submoduleSummary=false'`,
  `'gpg.openpgp.program=gpg' 'gpg.x509.program=gpgsm' 'gpg.ssh.program=ssh-keygen' 'fetch.bundleURI='`,
].join(' ');

/** And every connection, for which a repository may name programs, a proxy and whom to trust. */
const SWITCHED_OFF = `GIT_CONFIG_PARAMETERS="${SETTINGS}" GIT_ALLOW_PROTOCOL=none GIT_LFS_SKIP_SMUDGE=1`;

/**
 * The others that name a program which a reading command starts, or a file with more settings: git may find other ones
 * in it than were found here.
 */
const PROGRAMS = [
  String.raw`(diff|filter|hook|lfs|merge)\.(.*\.)?(clean|command|driver|external|path|process|smudge|textconv)`,
  String.raw`core\.alternaterefscommand|alias\.whatchanged|include(if\..*)?\.path`,
].join('|');

/** Programs that change nothing, whatever else the repository says. */
const HARMLESS = [
  String.raw`(diff|filter)\.[^=]*="?git-(lfs|crypt)"? (clean|smudge|filter-process|diff)( --[a-z-]+)*( -- %f)?`,
  String.raw`merge\.[^=]*\.driver=true`,
].join('|');

const report = (name: string, value: string) => String.raw`printf '${name}=%s\0' "${value}"`;

/** The user's own `cd`, or a hook of it, may tell what lies in the folder. */
const enter = (folder: string) => `builtin cd -P -- ${folder} >/dev/null`;

/** A link may lead to "/dev/stderr" or "/proc/self/cwd", where git finds other settings at each start. */
const LIST_LINKS = [
  'place=$PWD/; near=; while [ -n "$place" ]; do place=${place%/*}; [ ! -e "$place/.git" ] || near=yes;',
  `[ ! -L "$place/.git" ] || ${report('link', '$place/.git')}; done;`,
  // In a linked work tree these two lie in different folders.
  'for name in index config; do file=$(command git rev-parse --git-path $name) ||',
  // One command may stumble over a setting that another never reads.
  `{ [ -z "$near" ] || ${report('unreadable', '$(command git rev-parse 2>&1)')}; return; };`,
  `for file in "\${file%$name}"*; do [ ! -L "$file" ] || [ -d "$file" ] || ${report('link', '$file')}; done; done;`,
].join(' ');

/** Of the repository in this folder, and of its submodules, in which git starts itself. */
const LIST_PROGRAMS = [
  `programs() { ${LIST_LINKS}`,
  `for scope in local worktree; do command git config --$scope -z --get-regexp '^(${PROGRAMS})$'; done;`,
  `{ command git -c core.quotePath=false ls-files -s --full-name :/ || printf '160000 \\t"unreadable"\\n'; } |`,
  // The files may lie elsewhere, in a folder whose name ends with a line break.
  `sed -n 's/^160000 [^\t]*\t//p' | (top=$(command git rev-parse --show-toplevel; echo .); ${enter('"${top%??}"')};`,
  `while IFS= read -r folder; do place="\${PWD%/}/$folder"; case $folder in \\"*) ${report('submodule', '$folder')};;`,
  `*) [ ! -e "./$folder/.git" ] || (${enter('"./$folder"')}; if [ "$PWD" = "$place" ] && [ \${#1} -lt 9 ]; then`,
  // Else it lies behind a link, is written otherwise than on the disk, or leads round in a circle.
  `programs "x$1" </dev/null; else ${report('submodule', '$folder')}; fi);; esac; done); };`,
].join(' ');

/** A value may hold line breaks, and must stay one line with its name. */
const FIND_PROGRAMS = String.raw`programs '' 2>/dev/null | tr '\n\0' '=\n' | grep -avxE '${HARMLESS}'`;

/** What `safe.bareRepository` does. No path in a clone has a part named ".git". */
const REFUSE_BARE = [
  'case $(command git rev-parse --git-dir 2>/dev/null) in ""|.git|*/.git|*/.git/*) ;;',
  '*) echo "A bare repository is read unasked only with git 2.38 or newer." >&2; exit 128;; esac;',
].join(' ');

const IS_CONFIG = 3;
const REFUSAL =
  'This would start programs that the repository itself names, and nothing on this machine could keep them from changing files. Only the user can allow it: in Ask mode, "env git" with the same arguments asks them. The reason:';

/**
 * The body of a shell function whose arguments are a git command, for machines on which nothing can confine it. A
 * project from elsewhere may bring a repository whose settings start programs: there git runs only when the user was
 * asked.
 */
export const guardGit = (): string =>
  [
    // In other languages a pattern passes over bytes that are no text.
    `( export ${SWITCHED_OFF}; ( export LC_ALL=C; CDPATH=; shift; ${enter('.')};`,
    // To zsh "+1" is a folder where it was before.
    `while :; do case $1 in -C) case $2 in /*) place=$2;; *) place=./$2;; esac; ${enter('"$place"')} || exit; shift 2;;`,
    `--no-*) shift;; *) break;; esac; done;`,
    // `git config` starts nothing, and is asked for the repository's settings, not for ours.
    `[ "$1" != config ] || exit ${IS_CONFIG};`,
    isOldGit() ? REFUSE_BARE : '',
    LIST_PROGRAMS,
    // In folders that earlier commits name, git would start itself whatever their settings.
    `case " $*" in *" --sub"*=d*) found=--submodule=diff;; *) found=$(${FIND_PROGRAMS});; esac;`,
    `[ -z "$found" ] || { printf '%s\\n' '${REFUSAL}' "\${found:0:500}" >&2; exit 128; } ) ||`,
    `{ [ $? = ${IS_CONFIG} ] || exit 128; unset GIT_CONFIG_PARAMETERS; }; command "$@" )`,
  ].join(' ');
