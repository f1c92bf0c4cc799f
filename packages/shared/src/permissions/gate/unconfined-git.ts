/** For any repository: no hooks, no monitor, no programs of its own for signatures, and no connection. */
const SETTINGS = [
  `'core.fsmonitor=' 'core.hooksPath=/dev/null' 'diff.submodule=short' 'status.submoduleSummary=false'`,
  `'gpg.openpgp.program=gpg' 'gpg.x509.program=gpgsm' 'gpg.ssh.program=ssh-keygen' 'fetch.bundleURI='`,
].join(' ');
const SWITCHED_OFF = `GIT_CONFIG_PARAMETERS="${SETTINGS}" GIT_ALLOW_PROTOCOL=none GIT_LFS_SKIP_SMUDGE=1`;

/** What else a repository says daily. Any other setting may name a program, or a file with more settings. */
const PLAIN_SETTINGS = [
  String.raw`((diff|filter)\.[^=]*="?git-(lfs|crypt)"? (clean|smudge|filter-process|diff)( --[a-z-]+)*( -- %f)?`,
  String.raw`filter\.[^=]*\.required=true|merge\.[^=]*\.driver=true)$|^(`,
  String.raw`core\.(autocrlf|bare|editor|eol|excludesfile|filemode|fsmonitor|hidedotfiles|hookspath|ignorecase`,
  String.raw`logallrefupdates|longpaths|pager|precomposeunicode|repositoryformatversion|sshcommand|symlinks|worktree)`,
  String.raw`(branch|color|credential|fetch|gc|gpg|http|init|pack|pull|push|rebase|remote|rerere|submodule|url|user)\..*`,
  String.raw`(commit|tag)\.gpgsign|log\.showsignature|lfs\.repositoryformatversion|lfs\.http.*\.(access|locksverify))=.*`,
].join('|');

/**
 * Behind a link may lie "/dev/stderr" or "/proc/self/cwd", where git finds other settings at each start, or a file with
 * keys, which it quotes as one that it can't read.
 */
const FIND_LINKS = [
  'place=$PWD/; while [ -n "$place" ]; do place=${place%/*}; [ ! -L "$place/.git" ] || echo "$place/.git"; done;',
  `command find "$(command git rev-parse --git-common-dir)" '(' -name hooks -o -path '*/objects/??' ')' -prune -o -type l -print`,
].join(' ');

/** A repository may name any folder as its own, so that git shows the files there. */
const FIND_FOREIGN_FOLDER = [
  'tree=$(command git config core.worktree) &&',
  '! (builtin cd -- "$(command git rev-parse --git-dir)" && [ -e "$tree/.git" ]) && echo "files in $tree"',
].join(' ');

const REFUSAL =
  'This could start programs that the repository itself names, and nothing on this machine could keep them from changing files. Only the user can allow it: in Ask mode, "env git" with the same arguments asks them. The reason:';

/**
 * The body of a shell function whose arguments are a git command, for machines on which nothing can confine it. A
 * project from elsewhere may bring a repository whose settings start programs: there git runs only when the user was
 * asked. Submodules are left out, since git starts itself in each, by settings of its own.
 */
export const guardGit = (): string =>
  [
    `( export ${SWITCHED_OFF}; CDPATH=; shift;`,
    // To zsh "+1" is a folder where it was before, and the user's own \`cd\` may tell what lies in the folder.
    `while :; do case $1 in -C) case $2 in /*) place=$2;; *) place=./$2;; esac;`,
    `builtin cd -- "$place" >/dev/null || exit; shift 2;; --no-*) shift;; *) break;; esac; done;`,
    // It starts nothing, and is asked for the repository's settings, not for ours.
    `if [ "$1" = config ]; then unset GIT_CONFIG_PARAMETERS; else`,
    // In other languages a pattern passes over bytes that are no text.
    `found=$(export LC_ALL=C; exec 2>/dev/null; { ${FIND_LINKS}; ${FIND_FOREIGN_FOLDER}; command git config --local --list -z | tr '\\n\\0' '=\\n';`,
    // It may stumble over a setting that another command never reads.
    `command git config --local --list >/dev/null || ! command git rev-parse --git-dir; } |`,
    `grep -aviE '^${PLAIN_SETTINGS}$');`,
    `case " $*" in " submodule"*|*" --sub"*=*|*" --dirty"*|*" --broken"*) found=submodule;; esac;`,
    `case $1 in diff*|status) action=$1; shift; set -- $action --ignore-submodules=all "$@";; esac;`,
    `[ -z "$found" ] || { printf '%s\\n' '${REFUSAL}' "\${found:0:500}" >&2; exit 128; }; fi; command git "$@" )`,
  ].join(' ');
