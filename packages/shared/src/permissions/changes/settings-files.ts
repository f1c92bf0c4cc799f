/*
 * Turns a work place into lists of paths whose files start programs or steer agents. The working
 * directory leads to the repository around it and on to git's own folders, while the workspace
 * root leads to the sources and the workspace's own files. Names known beforehand are listed
 * whether or not they exist, but what lies in folders is looked up on disk. Nothing is kept here
 * between calls, and a folder that can't be read counts as empty.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { readEntries } from '../../utils/disk/entries.ts';
import { getAppPermissionsDir } from '../rules/permissions-paths.ts';
import { getWorkspaceSourcesPath } from '../../workspaces/paths.ts';
import { ACTING_FILES } from '../../workspaces/acting-parts.ts';
import { everyPlaceOf, isWorkspaceFile } from '../../workspaces/places.ts';
import { agentSettingsFolder } from '../approvals/seen-places.ts';
import { isEditorsOwn, isSettingsName } from './settings-names.ts';
import { findStartedFiles, SHELL_FILES } from './started-files.ts';

/** With these, shells, git, npm, a log-in and others on the network start programs. */
const IN_HOME = [
  ...SHELL_FILES,
  ...'.xsessionrc .xprofile .xinitrc .pam_environment .gitconfig .config/git/config .npmrc .yarnrc.yml'.split(' '),
  ...'.config/pip/pip.conf .cargo/config.toml .ssh/config .ssh/rc .ssh/authorized_keys'.split(' '),
  ...'.codex/config.toml .codex/AGENTS.md .gemini/settings.json .gemini/GEMINI.md'.split(' '),
  '.config/opencode/opencode.json',
];
const FOLDERS_IN_HOME = [
  '.bashrc.d .config/fish/conf.d .config/environment.d .config/autostart .config/systemd/user',
  '.local/share/systemd/user Library/LaunchAgents .cursor',
].flatMap((names) => names.split(' '));

/**
 * Counts the entries of one folder, subfolders included, and in settingsIn also all files below
 * one settings folder.
 */
const MOST_FILES = 300;

const entriesOf = (folder: string) => attempt(() => readEntries(folder), []);

/** Of each folder and what lies in it. Links are not followed: one may lead to a drive that is away. */
function filesBelow(folder: string, depth = 3): string[] {
  return entriesOf(folder)
    .slice(0, MOST_FILES)
    .flatMap((entry) => {
      const path = join(folder, entry.name);
      // Depth 3 reaches "a/b/c/d.json" but enters no folder inside c. Depth 0 gives only the files
      // directly in the folder.
      return entry.isDirectory() && depth > 0 ? filesBelow(path, depth - 1) : entry.isFile() ? path : [];
    });
}

/** In the home folder every program has settings. */
const settingsIn = (project: string): string[] =>
  resolve(project) === homedir()
    ? []
    : entriesOf(project)
        .filter(({ name }) => isSettingsName(name) && !isEditorsOwn(name))
        .flatMap((entry) => {
          const path = join(project, entry.name);
          // What isn't a folder is listed as it is, even a link, which filesBelow would leave out.
          return entry.isDirectory() ? filesBelow(path).slice(0, MOST_FILES) : path;
        });

/** The folder itself where no repository is around it. */
function repositoryAround(folder: string): string {
  // Needs an absolute path, as dirname of a relative one soon ends at ".". The root of the disk
  // ends the loop without being looked at.
  for (let place = folder; dirname(place) !== place; place = dirname(place)) {
    if (existsSync(join(place, '.git'))) return place;
  }
  return folder;
}

/** Of a second work tree, and of a submodule, it lies elsewhere. */
function gitFolders(repository: string): string[] {
  const git = join(repository, '.git');
  // Usually .git is a folder, so reading it fails and it is used itself.
  const link = attempt(() => /^gitdir: (.+)/.exec(readFileSync(git, 'utf8'))?.[1]);
  // A relative link counts from the repository: in /r/a, "../.git/modules/a" gives
  // /r/.git/modules/a.
  const own = link ? resolve(repository, link) : git;
  const shared = attempt(() => readFileSync(join(own, 'commondir'), 'utf8').trim());
  // A second work tree has its own folder, as /r/.git/worktrees/b, where "../.." in commondir
  // leads to /r/.git. Both are needed: config.worktree lies in the first, the shared config and
  // hooks in the second.
  return [own, ...(shared ? [resolve(own, shared)] : [])];
}

export interface WorkPlace {
  workspaceRootPath: string;
  workingDirectory: string;
}

const sourceFolders = ({ workspaceRootPath }: WorkPlace) => {
  const folder = getWorkspaceSourcesPath(workspaceRootPath);
  // Plain files among the sources give names too, so a path built on one may lead nowhere.
  return attempt(() => readdirSync(folder), []).map((name) => join(folder, name));
};

/** What starts by itself or says what agents may do, as far as an approved line could reach it. */
export function listSettingsFiles(place: WorkPlace): string[] {
  const { workingDirectory, workspaceRootPath } = place;
  const inHome = (names: readonly string[]) => names.map((name) => join(homedir(), name));
  const repository = repositoryAround(resolve(workingDirectory));
  const inGit = gitFolders(repository).flatMap((folder) => [
    ...['config', 'config.worktree', 'info/attributes'].map((name) => join(folder, name)),
    ...filesBelow(join(folder, 'hooks'), 0).filter((path) => !path.endsWith('.sample')),
  ]);
  const ofAgents = ['settings.json', 'settings.local.json', 'CLAUDE.md'].map((name) =>
    join(agentSettingsFolder(), name),
  );
  // Depth 1 takes in "skills/a/b.md", but nothing deeper.
  const ofAgentsBelow = ['commands', 'agents', 'hooks', 'rules', 'skills'].flatMap((name) =>
    filesBelow(join(agentSettingsFolder(), name), 1),
  );
  // filesBelow stands in an arrow function because flatMap would otherwise pass the index as its
  // depth. The Set keeps a working directory that is itself the repository from being listed
  // twice.
  return [
    ...inHome(IN_HOME),
    ...inHome(FOLDERS_IN_HOME).flatMap((folder) => filesBelow(folder)),
    ...[...new Set([resolve(workingDirectory), repository])].flatMap(settingsIn),
    ...inGit,
    ...ofAgents,
    ...ofAgentsBelow,
    ...findStartedFiles(workingDirectory),
    ...ACTING_FILES.flatMap((name) =>
      isWorkspaceFile(name) ? everyPlaceOf(workspaceRootPath, name) : join(workspaceRootPath, name),
    ),
    ...sourceFolders(place).map((folder) => join(folder, 'config.json')),
  ];
}

/** What this program itself acts by. */
export const listFollowedFiles = (place: WorkPlace): string[] => [
  join(getAppPermissionsDir(), 'default.json'),
  ...everyPlaceOf(place.workspaceRootPath, 'permissions.json'),
  ...everyPlaceOf(place.workspaceRootPath, 'automations.json'),
  ...sourceFolders(place).map((folder) => join(folder, 'permissions.json')),
];
