import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, relative, resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { readStoredConfig } from '../../config/storage.ts';
import { CONFIG_DIR, expandPath, normalizePath } from '../../utils/paths.ts';
import { ACTING_FILES } from '../../workspaces/acting-parts.ts';
import { OWN_FOLDER } from '../../workspaces/places.ts';
import { expandHome, isGitPath, realPath, realPlaces } from '../gate/mode-paths.ts';
import { SHELL_SETUP_FILE } from '../gate/program-names.ts';

/** By their names in a folder. */
type Files = Pick<RegExp, 'test'>;

/** Many projects have a folder "tasks" of their own, whose files ask no more than others. */
const IN_WORKSPACE = new RegExp(
  `^(?:${OWN_FOLDER.replace('.', '[.]')}/)?(?:${[
    ...ACTING_FILES,
    'config.json',
    'sources/[^/]+/(?:config|permissions).json',
    'skills/[^/]+/SKILL.md',
    'colleagues/[^/]+/colleague.json',
    'sessions/[^/]+/session.jsonl',
    '(?:flows|tasks)/[^/]+/(?:(?:flow|task).yaml|runs/.*)',
    'canvases/.*',
  ].join('|')})$`,
  'i',
);
const IN_SETTINGS =
  /^(?:(?:config(?:-defaults)?|preferences|theme)\.json|(?:permissions|addons|themes)\/.*|workspaces\/[^/]+\/messaging\/(?:config|bindings)\.json)$/i;
/**
 * The head of a skill, a command or a sub-agent may name hooks. What a snapshot holds runs before each command. The
 * instructions and rules reach every agent, also one that may act without asking.
 */
const IN_AGENT_SETTINGS =
  /^(?:settings\.json|CLAUDE\.md|(?:rules|skills|commands|agents|plugins|shell-snapshots)\/.*)$/i;
/** By these, shells, `git status`, the next log-in and others on the network start programs without a question. */
const IN_HOME = new RegExp(
  `^(?:${[
    String.raw`\.(?:bash\w*|profile|x(?:profile|initrc|session\w*)|z(?:shrc|shenv|profile|login|logout)|gitconfig)`,
    String.raw`\.(?:ssh|local/share/(?:systemd|dbus-1))/.*`,
    // Cursor's agent has its hooks, servers and permissions here.
    String.raw`\.cursor/[^/]+\.json`,
    String.raw`\.velto/skills/[^/]+/SKILL.md`,
    String.raw`Library/LaunchAgents/.*`,
    String.raw`.*/Start Menu/Programs/Startup/.*`,
    String.raw`(?:.*/)?(?:Windows)?PowerShell/.*profile\.ps1`,
  ].join('|')})$`,
  'i',
);

const IN_HOME_CONFIG = /^(?:git|fish|autostart|systemd|environment\.d)\/.*$/i;

/**
 * The file that a call would write, for the user who is asked about it: a link in a cloned repository can lead
 * anywhere. One that leads to the working folder itself is the user's own.
 */
export function writtenFile(filePath: string, workingDirectory: string): string {
  const path = resolve(workingDirectory, expandHome(filePath));
  const place = realPath(path);
  return relative(realPath(workingDirectory), place) === relative(workingDirectory, path) ? filePath : place;
}

/**
 * Tells of a file whether it says what agents may do, or names programs that are started without a question. Whoever
 * may write it unasked may do everything unasked. Others name an icon or a background that is loaded at once, from an
 * address that can carry data away.
 */
export function findRightsFiles(workspaceRootPath: string): (filePath: string) => boolean {
  // Automations run in every workspace, not only in that of the agent.
  const others = readStoredConfig()?.workspaces.map(({ rootPath }) => expandPath(rootPath)) ?? [];
  const places = [
    ...[workspaceRootPath, ...others].map((folder) => isAmong(IN_WORKSPACE, folder)),
    isAmong(IN_SETTINGS, CONFIG_DIR),
    isAmong(IN_AGENT_SETTINGS, process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude')),
    isAmong(IN_HOME, homedir()),
    isAmong(IN_HOME_CONFIG, join(homedir(), '.config')),
    isAmong(namedByShells(), homedir()),
  ];
  return (filePath) => {
    const paths = realPlaces(expandHome(filePath));
    const isSetup = (path: string) => basename(path) === SHELL_SETUP_FILE;
    return (
      [filePath, ...paths].some(isGitPath) || paths.some((path) => isSetup(path) || places.some((holds) => holds(path)))
    );
  };
}

const SHELL_FILES = '.profile .bashrc .bash_profile .bash_login .zshenv .zprofile .zshrc .zlogin'.split(' ');
const NAMED_IN_SHELL_FILE = /(?:~|\$\{?HOME\}?)["']?\/([^\s"'`;:,&|<>(){}$*?\\]+)/g;
/** These only tell where programs keep their files. */
const SHARED_FOLDERS = /^\.(?:config|cache|local(?:\/(?:share|state))?)$/;

/** Shells start with more than their own files: those of ".bashrc.d", plugins, and programs in ".local/bin". */
function namedByShells(): Files {
  const home = homedir();
  const texts = SHELL_FILES.map((name) => textOf(join(home, name)).replaceAll(home, '~'));
  const names = texts
    .flatMap((text) => Array.from(text.matchAll(NAMED_IN_SHELL_FILE), ([, name = '']) => name.replace(/\/+$/, '')))
    .filter((name) => !SHARED_FOLDERS.test(name));
  const hidden = names.filter((name) => /^\.[^./]/.test(name));
  // For other folders a shell may just have a short name, as for a place with projects.
  const files = names.filter((name) => /^[^.].*\.\w+$/.test(name));
  return {
    test: (name) => [...hidden, ...files].includes(name) || hidden.some((folder) => name.startsWith(`${folder}/`)),
  };
}

function textOf(path: string): string {
  return attempt(() => readFileSync(path, 'utf8'), '');
}

/** Many people keep their settings in a repository, and link them to where they are read. */
function isAmong(files: Files, folder: string): (path: string) => boolean {
  // A program may be told of the folder alone, as "tar -C ~/.ssh".
  const isNamed = (name: string) => [name, join(name, 'file')].some((each) => files.test(normalizePath(each)));
  const place = realPath(folder);
  // Of the other links one may lead to a drive that is away, where a look takes long.
  const links = linksIn(folder)
    .filter(isNamed)
    .map((link) => ({ link, target: realPath(join(folder, link)) }));
  return (path) =>
    isNamed(relative(place, path)) ||
    links.some(({ link, target }) => isWithin(target, path) && isNamed(join(link, relative(target, path))));
}

function linksIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => name);
  } catch {
    return [];
  }
}
