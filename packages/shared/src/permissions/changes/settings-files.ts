import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { getAppPermissionsDir, getWorkspacePermissionsPath } from '../rules/permissions-paths.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { ACTING_FILES } from '../../workspaces/acting-parts.ts';
import { isWorkspaceFile, placeOf } from '../../workspaces/places.ts';
import { agentSettingsFolder } from '../approvals/seen-places.ts';
import { findStartedFiles, SHELL_FILES } from './started-files.ts';

/** With these, shells, git, npm, a log-in and others on the network start programs. */
const IN_HOME = [
  ...SHELL_FILES,
  ...'.xsessionrc .xprofile .xinitrc .pam_environment .gitconfig .config/git/config .npmrc .yarnrc.yml'.split(' '),
  ...'.config/pip/pip.conf .cargo/config.toml .ssh/config .ssh/rc .ssh/authorized_keys'.split(' '),
];
const FOLDERS_IN_HOME = [
  '.bashrc.d .config/fish/conf.d .config/environment.d .config/autostart .config/systemd/user',
  '.local/share/systemd/user Library/LaunchAgents .cursor',
].flatMap((names) => names.split(' '));
/** Rules and settings of agents, in a project as in the home folder. */
const OF_AGENTS = 'AGENTS.md CLAUDE.md CLAUDE.local.md GEMINI.md .mcp.json .cursorrules .vscode/tasks.json'.split(' ');
const FOLDERS_OF_AGENTS = ['.claude', '.cursor', '.agents', '.github/instructions'];

const MOST_FILES = 300;

/** Of each folder and what lies in it. Links are not followed: one may lead to a drive that is away. */
function filesBelow(folder: string, depth = 3): string[] {
  const entries = attempt(() => readdirSync(folder, { withFileTypes: true }), []).slice(0, MOST_FILES);
  return entries.flatMap((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() && depth > 0 ? filesBelow(path, depth - 1) : entry.isFile() ? path : [];
  });
}

/** Of a second work tree, and of a submodule, it lies elsewhere. */
function gitFolders(workingDirectory: string): string[] {
  for (let folder = resolve(workingDirectory); ; folder = dirname(folder)) {
    const git = join(folder, '.git');
    const names = attempt(() => readdirSync(git));
    const link = names ? undefined : attempt(() => /^gitdir: (.+)/.exec(readFileSync(git, 'utf8'))?.[1]);
    if (names || link) {
      const own = link ? resolve(folder, link) : git;
      const shared = attempt(() => readFileSync(join(own, 'commondir'), 'utf8').trim());
      return [own, ...(shared ? [resolve(own, shared)] : [])];
    }
    if (dirname(folder) === folder) return [join(resolve(workingDirectory), '.git')];
  }
}

export interface WorkPlace {
  workspaceRootPath: string;
  workingDirectory: string;
}

const sourceFolders = ({ workspaceRootPath }: WorkPlace) => {
  const folder = getWorkspaceSourcesPath(workspaceRootPath);
  return attempt(() => readdirSync(folder), []).map((name) => join(folder, name));
};

/** What starts by itself or says what agents may do, as far as an approved line could reach it. */
export function listSettingsFiles(place: WorkPlace): string[] {
  const { workingDirectory, workspaceRootPath } = place;
  const inHome = (names: readonly string[]) => names.map((name) => join(homedir(), name));
  const inProject = (names: readonly string[]) => names.map((name) => join(workingDirectory, name));
  const inGit = gitFolders(workingDirectory).flatMap((folder) => [
    ...['config', 'config.worktree', 'info/attributes'].map((name) => join(folder, name)),
    ...filesBelow(join(folder, 'hooks'), 0).filter((path) => !path.endsWith('.sample')),
  ]);
  const folders = [...inHome(FOLDERS_IN_HOME), ...inProject(FOLDERS_OF_AGENTS)].flatMap((folder) => filesBelow(folder));
  const ofAgents = ['settings.json', 'settings.local.json', 'CLAUDE.md'].map((name) =>
    join(agentSettingsFolder(), name),
  );
  const ofAgentsBelow = ['commands', 'agents', 'hooks', 'rules', 'skills'].flatMap((name) =>
    filesBelow(join(agentSettingsFolder(), name), 1),
  );
  return [
    ...inHome(IN_HOME),
    ...inProject(OF_AGENTS),
    ...inGit,
    ...folders,
    ...ofAgents,
    ...ofAgentsBelow,
    ...findStartedFiles(workingDirectory),
    ...ACTING_FILES.map((name) =>
      isWorkspaceFile(name) ? placeOf(workspaceRootPath, name) : join(workspaceRootPath, name),
    ),
    ...sourceFolders(place).map((folder) => join(folder, 'config.json')),
  ];
}

/** What this program itself acts by. */
export const listFollowedFiles = (place: WorkPlace): string[] => [
  join(getAppPermissionsDir(), 'default.json'),
  getWorkspacePermissionsPath(place.workspaceRootPath),
  placeOf(place.workspaceRootPath, 'automations.json'),
  ...sourceFolders(place).map((folder) => join(folder, 'permissions.json')),
];
