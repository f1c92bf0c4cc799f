import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { readStoredConfig } from '../../config/storage.ts';
import { CONFIG_DIR, expandPath, normalizePath } from '../../utils/paths.ts';
import { ACTING_FILES } from '../../workspaces/acting-parts.ts';
import { OTHER_FOLDERS } from '../../workspaces/places.ts';
import { expandHome, isGitPath, realPath, realPlaces } from '../gate/mode-paths.ts';
import { SHELL_SETUP_FILE } from '../gate/program-names.ts';
import { isSettingsName } from '../changes/settings-names.ts';
import { findStartedFiles } from '../changes/started-files.ts';
import { agentSettingsFolder } from './seen-places.ts';

/** Many projects have a folder "tasks" of their own, whose files ask no more than others. */
const IN_WORKSPACE = new RegExp(
  `^(?:(?:${OTHER_FOLDERS.join('|').replaceAll('.', '[.]')})/)?(?:${[
    ...ACTING_FILES,
    'config.json',
    // By its rules, the user's own messages get a label.
    'labels/config.json',
    // What guides and projects say reaches every agent, also one that may act without asking.
    'sources/[^/]+/(?:config.json|permissions.json|guide.md)',
    'projects/[^/]+/(?:config.json|MEMORY.md)',
    'skills/[^/]+/SKILL.md',
    'colleagues/[^/]+/colleague.json',
    'sessions/[^/]+/session.jsonl',
    '(?:flows|tasks)/[^/]+/(?:(?:flow|task).yaml|runs/.*)',
    'canvases/.*',
  ].join('|')})$`,
  // With "u" also the letters that such a file system takes for an "s" or a "k".
  'iu',
);
/**
 * The file that a call would write, for the user who is asked about it: a link in a cloned repository can lead
 * anywhere. One that leads to the working folder itself is the user's own.
 */
export function writtenFile(filePath: string, workingDirectory: string): string {
  const path = resolve(workingDirectory, expandHome(filePath));
  const place = realPath(path);
  return relative(realPath(workingDirectory), place) === relative(workingDirectory, path) ? filePath : place;
}

/** With these Windows starts programs in each PowerShell. */
const OF_POWERSHELL = /(?:^|\/)(?:Windows)?PowerShell\/(?:.*[_.])?profile\.ps1$/i;

/** Of the folders around a file the nearest of these `tops` ends the search: it was chosen. */
function liesInSettings(path: string, tops: readonly string[]): boolean {
  const folder = dirname(path);
  if (tops.includes(path) || folder === path) return false;
  return isSettingsName(basename(path)) || liesInSettings(folder, tops);
}

/**
 * Tells of a file whether it says what agents may do, or starts by itself. Whoever may write it unasked may do everything
 * unasked. Others name an icon or a background that is loaded at once, from an address that can carry data away. What
 * lies in a folder of settings is asked about anyway.
 */
export function findRightsFiles(
  workspaceRootPath: string,
  workingDirectory: string = workspaceRootPath,
): (filePath: string) => boolean {
  // Automations run in every workspace, not only in that of the agent.
  const others = readStoredConfig()?.workspaces.map(({ rootPath }) => expandPath(rootPath)) ?? [];
  const workspaces = [workspaceRootPath, ...others].map((folder) => realPath(folder));
  const folder = realPath(workingDirectory);
  // Whoever works among the rules of agents has chosen to change them, and not that agents do so unasked.
  const isAmongRules = [CONFIG_DIR, agentSettingsFolder()].some((rules) => isWithin(realPath(rules), folder));
  const tops = [...workspaces, ...(isAmongRules ? [] : [folder]), realPath(homedir()), realPath(tmpdir())];
  const started = findStartedFiles(workingDirectory);
  const isOurs = (path: string) =>
    // A program may be told of the folder alone, as "tar -C flows/daily".
    workspaces.some((folder) =>
      [path, join(path, 'file')].some((each) => IN_WORKSPACE.test(normalizePath(relative(folder, each)))),
    );
  return (filePath) => {
    const paths = realPlaces(expandHome(filePath));
    return (
      [filePath, ...paths].some(isGitPath) ||
      paths.some(
        (path) =>
          basename(path) === SHELL_SETUP_FILE ||
          OF_POWERSHELL.test(normalizePath(path)) ||
          liesInSettings(path, tops) ||
          isOurs(path) ||
          started.some((place) => isWithin(place, path)),
      )
    );
  };
}
