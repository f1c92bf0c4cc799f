import { markerList } from '@velto/session-tools-core/runtime/git-pause';
import { commandBaseName, judgeCommandLine, type SimpleCommand } from '../commands/index.ts';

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
 * What stands before a line that runs unasked because it only reads; empty for one without git.
 *
 * A ".git" file that another chat's script has just made can lead to any repository, so no setting can tell by the
 * repository that git must wait. A reading line may simply be tried again: it waits for the scripts of all chats,
 * unless it stays in a folder that is no session's.
 */
export function readingGitPreamble(line: string): string {
  const commands: SimpleCommand[] = [];
  const note = (command: SimpleCommand) => void commands.push(command);
  judgeCommandLine(line, note, () => true);
  if (!commands.some(isGit)) return '';
  const wait = addSetting(`include.path=${markerList()}`);
  const steps = [commands.some(changesFolder) ? wait : `case "$(pwd -P)" in */sessions/*) ${wait}; esac;`];
  if (commands.some(startsHook)) steps.push(addSetting('core.hooksPath=/dev/null'));
  return `${steps.join(' ')}\n`;
}
