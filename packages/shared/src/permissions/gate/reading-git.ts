import { markerList } from '@velto/session-tools-core/runtime/git-pause';
import { SCRIPT_FOLDERS } from '@velto/session-tools-core/runtime/path-security';
import { commandBaseName, judgeCommandLine, type SimpleCommand } from '../commands/index.ts';
import { isOldGit } from './git-version.ts';

const quote = (text: string) => `'${text.replaceAll("'", String.raw`'\''`)}'`;

/** Git wants each setting quoted as for a shell, inside the variable. */
const addSetting = (setting: string) =>
  `export GIT_CONFIG_PARAMETERS="\${GIT_CONFIG_PARAMETERS:+$GIT_CONFIG_PARAMETERS }"${quote(quote(setting))};`;

const isGit = ({ name }: SimpleCommand) => commandBaseName(name) === 'git';
const hasWord = ({ words }: SimpleCommand, ...wanted: string[]) => words.some(({ value }) => wanted.includes(value));

const changesFolder = (command: SimpleCommand) =>
  ['cd', 'pushd', 'popd'].includes(command.name) || (isGit(command) && hasWord(command, '-C'));

/** Both note what they have seen, whatever they are told, and that starts a hook, which may lie in the work tree. */
const startsHook = (command: SimpleCommand) => isGit(command) && hasWord(command, 'diff', 'describe');

/**
 * Git finds its repository first and reads the markers last, and a script's settings can hold it up in between until
 * the script has ended. So it looks for the markers once before, in a place where nothing holds it up.
 */
const NO_SCRIPT_RUNS = 'command git -C / config --list >/dev/null';

/** What `safe.bareRepository` does in a newer git. No path in a clone has a part named ".git". */
const NO_BARE_REPOSITORY = [
  '(CDPATH=; while :; do case $1 in -C) cd -P -- "$2" || exit; shift 2;; --no-*) shift;; *) break;; esac; done;',
  'case $(command git rev-parse --git-dir 2>/dev/null) in ""|.git|*/.git|*/.git/*) ;;',
  '*) echo "A bare repository is read unasked only with git 2.38 or newer." >&2; exit 128;; esac)',
].join(' ');

/** In `eval`, since an alias of the user's would otherwise change the function's name. */
const checkBeforeGit = (checks: string[]) =>
  `unalias git 2>/dev/null; eval ${quote(`git() { ${[...checks, 'command git "$@"'].join(' && ')}; }`)};`;

/** A line that could not be read to its end in time may do all of it. */
function gitUseOf(line: string): { hasGit: boolean; leavesFolder: boolean; hasHook: boolean } {
  const commands: SimpleCommand[] = [];
  const note = (command: SimpleCommand) => void commands.push(command);
  const result = judgeCommandLine(line, note, () => true);
  const isUndecided = !result.allowed && result.reason.isUndecided === true;
  const some = (test: (command: SimpleCommand) => boolean) => isUndecided || commands.some(test);
  return { hasGit: some(isGit), leavesFolder: some(changesFolder), hasHook: some(startsHook) };
}

/** Whether a line's git may get to a repository that a script or a clone has prepared, without its preamble. */
export function mayMeetPreparedRepository(line: string, folder = ''): boolean {
  const { hasGit, leavesFolder } = gitUseOf(line);
  if (!hasGit) return false;
  const parts = folder.split(/[\\/]/);
  const isScriptFolder = parts.some((part, index) => part === 'sessions' && SCRIPT_FOLDERS.has(parts[index + 2] ?? ''));
  return isScriptFolder || leavesFolder || isOldGit();
}

/**
 * What stands before a line that runs unasked because it only reads; empty for one without git.
 *
 * A ".git" file that another chat's script has just made can lead to any repository, so no setting can tell by the
 * repository that git must wait. A reading line may simply be tried again: it waits for the scripts of all chats,
 * unless it stays in a folder that is no session's.
 */
export function readingGitPreamble(line: string): string {
  const { hasGit, leavesFolder, hasHook } = gitUseOf(line);
  if (!hasGit) return '';
  const always = isOldGit() ? [NO_BARE_REPOSITORY] : [];
  const wait = `${addSetting(`include.path=${markerList()}`)} ${checkBeforeGit([NO_SCRIPT_RUNS, ...always])}`;
  const steps = always.length > 0 ? [checkBeforeGit(always)] : [];
  steps.push(leavesFolder ? wait : `case "$(pwd -P)" in */sessions/*) ${wait} esac;`);
  if (hasHook) steps.push(addSetting('core.hooksPath=/dev/null'));
  return `${steps.join(' ')}\n`;
}
