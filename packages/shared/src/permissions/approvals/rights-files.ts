import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, relative, resolve } from 'node:path';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { readStoredConfig } from '../../config/storage.ts';
import { CONFIG_DIR, expandPath, normalizePath } from '../../utils/paths.ts';
import { ACTING_FILES } from '../../workspaces/acting-parts.ts';
import { expandHome, isGitPath, realPath } from '../gate/mode-paths.ts';
import { SHELL_SETUP_FILE } from '../gate/program-names.ts';

/** Many projects have a folder "tasks" of their own, whose files ask no more than others. */
const IN_WORKSPACE = new RegExp(
  `^(?:${[
    ...ACTING_FILES,
    'config.json',
    'sources/[^/]+/(?:config|permissions).json',
    'skills/[^/]+/SKILL.md',
    'statuses/config.json',
    'colleagues/[^/]+/colleague.json',
    'sessions/[^/]+/session.jsonl',
    '(?:flows|tasks)/[^/]+/(?:(?:flow|task).yaml|runs/.*)',
    'canvases/.*',
  ].join('|')})$`,
  'i',
);
const IN_SETTINGS =
  /^(?:(?:config(?:-defaults)?|theme)\.json|(?:permissions|addons|themes)\/.*|workspaces\/[^/]+\/messaging\/(?:config|bindings)\.json)$/i;
/** The head of a skill, a command or a sub-agent may name hooks. What a snapshot holds runs before each command. */
const IN_AGENT_SETTINGS = /^(?:settings\.json|(?:skills|commands|agents|plugins|shell-snapshots)\/.*)$/i;
/** By these, shells, `git status`, the next log-in and others on the network start programs without a question. */
const IN_HOME = new RegExp(
  `^(?:${[
    String.raw`\.(?:bash\w*|profile|xprofile|z(?:shrc|shenv|profile|login|logout)|gitconfig)`,
    String.raw`\.ssh/.*`,
    String.raw`\.velto/skills/[^/]+/SKILL.md`,
    String.raw`Library/LaunchAgents/.*`,
    String.raw`.*/Start Menu/Programs/Startup/.*`,
    String.raw`(?:.*/)?(?:Windows)?PowerShell/.*profile\.ps1`,
  ].join('|')})$`,
  'i',
);

const IN_HOME_CONFIG = /^(?:git|fish|autostart|systemd|environment\.d)\/.*$/i;

/**
 * The file that a call would write, for the user who is asked about it: a link in a cloned repository can lead anywhere.
 * One that leads to the working folder itself is the user's own.
 */
export function writtenFile(filePath: string, workingDirectory: string): string {
  const path = resolve(workingDirectory, expandHome(filePath));
  const place = realPath(path);
  return relative(realPath(workingDirectory), place) === relative(workingDirectory, path) ? filePath : place;
}

/**
 * Whether a file says what agents may do, or names programs that are started without a question. Whoever may write it
 * unasked may do everything unasked. Others name an icon or a background that is loaded at once, from an address that
 * can carry data away.
 */
export function grantsRights(filePath: string, workspaceRootPath: string): boolean {
  const path = realPath(resolve(expandHome(filePath)));
  // Automations run in every workspace, not only in that of the agent.
  const others = readStoredConfig()?.workspaces.map(({ rootPath }) => expandPath(rootPath)) ?? [];
  const places: [folder: string, files: RegExp][] = [
    ...[workspaceRootPath, ...others].map((folder): [string, RegExp] => [folder, IN_WORKSPACE]),
    [CONFIG_DIR, IN_SETTINGS],
    [process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude'), IN_AGENT_SETTINGS],
    [homedir(), IN_HOME],
    [join(homedir(), '.config'), IN_HOME_CONFIG],
  ];
  return (
    isGitPath(filePath) ||
    basename(path) === SHELL_SETUP_FILE ||
    places.some(([folder, files]) => isAmong(files, folder, path))
  );
}

/** Many people keep their settings in a repository, and link them to where they are read. */
function isAmong(files: RegExp, folder: string, path: string): boolean {
  const isNamed = (name: string) => files.test(normalizePath(name));
  if (isNamed(relative(realPath(folder), path))) return true;
  // Of the other links one may lead to a drive that is away, where a look takes long.
  const links = linksIn(folder).filter((link) => isNamed(link) || isNamed(join(link, 'file')));
  return links.some((link) => {
    const target = realPath(join(folder, link));
    return isWithin(target, path) && isNamed(join(link, relative(target, path)));
  });
}

function linksIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name);
  } catch {
    return [];
  }
}
