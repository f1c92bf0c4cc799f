import { relative } from 'node:path';
import { SESSION_SUBFOLDERS } from '../../sessions/paths.ts';
import { normalizePath } from '../../utils/paths.ts';
import { getWorkspaceSessionsPath } from '../../workspaces/paths.ts';
import { countOwnWords } from '../approvals/interpreters.ts';
import { PROJECT_PROGRAMS } from '../approvals/told-acts.ts';
import { ToldThings, type Folders } from '../approvals/told-things.ts';
import {
  behindTimeout,
  commandBaseName,
  followCommandLine,
  isReadOnly,
  toCommand,
  unsafeCommand,
  type SimpleCommand,
} from '../commands/index.ts';
import { findFarDrives } from './far-drives.ts';
import { realPath, realPlaces } from './mode-paths.ts';
import { askOnce } from './secret-places.ts';
import type { MergedPermissionsConfig } from '../rules/permissions-config.ts';

/** Scripts in the sandbox, downloads and, in Explore, the agent itself write there without a question. */
const UNSEEN = new RegExp(`^[^/]+/(?:${SESSION_SUBFOLDERS.join('|')})(?:/|$)`);

const RUNS_PROJECTS = new RegExp(
  String.raw`^(?:${PROJECT_PROGRAMS}|cargo|go|dotnet|p?np[mx]|yarn|pip[\d.]*|pipenv|poetry|uvx?|composer|bundle|terraform|ansible-playbook)$`,
);

/** Whatever the folder holds. Given to other programs, "-v" lets them run and tell more. */
const TELLS_VERSION =
  /^[\w.-]+ --?version(?: |$)|^(?:node|npm|make|perl|php|ruby) -v$|^python3? -V$|^dotnet --list-(?:sdks|runtimes)$/;

/** The words that say which code a program runs; undefined for one that runs none but its own. */
function codeOf({ name, text, words }: SimpleCommand): SimpleCommand | undefined {
  if (TELLS_VERSION.test(text)) return undefined;
  const count = countOwnWords(words.map(({ value }) => value));
  if (count !== undefined) {
    // Behind "python3 -m" stands another program.
    const isModule = /^-\w*m$/.test(words[count - 2]?.value ?? '');
    return (isModule && codeOf(toCommand(words.slice(count - 1)))) || toCommand(words.slice(0, count));
  }
  if (RUNS_PROJECTS.test(commandBaseName(name))) return toCommand(words);
  // The program itself may be such a file.
  return name.includes('/') ? toCommand([...words.slice(0, 1), ...words.slice(0, 1)]) : undefined;
}

export const UNSEEN_REFUSAL =
  "This may run files from the session's own folders, which nobody has looked at, outside the sandbox. If the shell is only still in one of them, begin the line with `cd` and the project's path. Else use script_sandbox, or Ask mode, where the user can allow it.";

/** Whether the rules let it run code that stands in the line, to which a file adds nothing. */
function mayRunInlineCode({ words }: SimpleCommand, config: MergedPermissionsConfig): boolean {
  const toWord = (value: string) => ({ value, text: value, isPattern: false });
  const isAllowed = (option: string) => {
    const inline = toCommand([...words.slice(0, 1), toWord(option), toWord('x')]);
    return isReadOnly(inline, config.readOnlyBashPatterns, config.deniedBashPatterns);
  };
  // To some the one means code, and to some the other.
  return countOwnWords(words.map(({ value }) => value)) !== undefined && isAllowed('-c') && isAllowed('-e');
}

/**
 * The first command of a line that runs files which an agent may have written unseen. A rule or an approval that lets it
 * run the project's tests, or a program such as node, would else let it run anything.
 */
export function findUnseenCode(
  toolName: string,
  input: Record<string, unknown>,
  workspaceRootPath: string,
  folders: Folders,
  config: MergedPermissionsConfig,
): string | undefined {
  if (toolName !== 'Bash') return undefined;
  const line = String(input.command);
  const { workingDirectory, shellFolder = workingDirectory } = folders;
  const sessions = realPath(getWorkspaceSessionsPath(workspaceRootPath));
  const isFar = findFarDrives([workingDirectory, sessions]);
  const isUnseen = askOnce((path) =>
    realPlaces(path, isFar).some((place) => UNSEEN.test(normalizePath(relative(sessions, place)))),
  );
  const told = new ToldThings(shellFolder, isFar);
  const look = (command: SimpleCommand) => {
    told.follow(command);
    const program = behindTimeout(command);
    const code = codeOf(program);
    const { places, textPlaces = [] } = (code && told.of(code)) ?? {};
    const runsUnseen = code && (!places || [...places, ...textPlaces].some(isUnseen));
    return runsUnseen && !mayRunInlineCode(program, config) ? unsafeCommand(program) : undefined;
  };
  const judge = () => undefined;
  const result = followCommandLine(line, judge, look, () => true);
  return result.allowed ? undefined : (result.reason.command ?? line);
}
