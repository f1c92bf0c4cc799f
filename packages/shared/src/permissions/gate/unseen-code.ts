import { relative } from 'node:path';
import { SESSION_SUBFOLDERS } from '../../sessions/paths.ts';
import { normalizePath } from '../../utils/paths.ts';
import { getWorkspaceSessionsPath } from '../../workspaces/paths.ts';
import { countOwnWords } from '../approvals/inline-code.ts';
import { NamedFiles, type Folders } from '../approvals/named-files.ts';
import {
  behindTimeout,
  commandBaseName,
  followCommandLine,
  toCommand,
  unsafeCommand,
  type SimpleCommand,
} from '../commands/index.ts';
import { findFarDrives } from './far-drives.ts';
import { realPath, realPlaces } from './mode-paths.ts';
import { askOnce } from './secret-places.ts';

/** Scripts in the sandbox, downloads and, in Explore, the agent itself write there without a question. */
const UNSEEN = new RegExp(`^[^/]+/(?:${SESSION_SUBFOLDERS.join('|')})(?:/|$)`);

/** They run what the folder that they are in, or are told of, says. */
const RUNS_PROJECTS = new RegExp(
  `^(?:${[
    'g?make|ninja|just|task|rake|cmake|ctest|bazel|mvnw?|gradlew?|sbt|ant|cargo|go|dotnet|swift|zig|mix',
    'npm|npx|pnpm|pnpx|yarn|jest|vitest|mocha|playwright|eslint|vite|webpack|rollup|next|nx|turbo|nodemon',
    'java|dart|flutter|composer|bundle|terraform',
    String.raw`pytest|py\.test|unittest|tox|nox|pip[\d.]*|pipenv|poetry|uvx?|ansible-playbook`,
  ].join('|')})$`,
);

/** The words that say which code a program runs; undefined for one that runs none but its own. */
function codeOf({ name, words }: SimpleCommand): SimpleCommand | undefined {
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
  "This may run files from the session's own folders, which nobody has looked at, outside the sandbox. If the shell is only still in one of them, leave it first with a `cd` of its own. Else use script_sandbox, or Ask mode, where the user can allow it.";

/**
 * Whether a line runs files that an agent may have written unseen. A rule or an approval that lets it run the project's
 * tests, or a program such as node, would else let it run anything.
 */
export function runsUnseenCode(
  toolName: string,
  { command: line }: Record<string, unknown>,
  workspaceRootPath: string,
  folders: Folders,
): boolean {
  if (toolName !== 'Bash') return false;
  const sessions = realPath(getWorkspaceSessionsPath(workspaceRootPath));
  const isFar = findFarDrives([folders.workingDirectory, sessions]);
  const isUnseen = askOnce((path) =>
    realPlaces(path, isFar).some((place) => UNSEEN.test(normalizePath(relative(sessions, place)))),
  );
  const files = new NamedFiles(folders);
  const look = (command: SimpleCommand) => {
    files.follow(command);
    const code = codeOf(behindTimeout(command));
    return code && (files.mayBeIn(isUnseen) || files.some(code, isUnseen)) ? unsafeCommand(command) : undefined;
  };
  const judge = () => undefined;
  return !followCommandLine(String(line), judge, look, () => true).allowed;
}
