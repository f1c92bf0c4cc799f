import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { readEntries } from '../../utils/disk/entries.ts';
import { findFarDrives } from '../gate/far-drives.ts';
import { realPath } from '../gate/mode-paths.ts';
import { agentSettingsFolder } from '../approvals/seen-places.ts';

/** By these, shells and git start further files, each at its own place. */
export const SHELL_FILES = [
  '.profile .bashrc .bash_profile .bash_login .bash_logout .bash_aliases',
  '.zshenv .zprofile .zshrc .zlogin .zlogout .config/fish/config.fish',
].flatMap((names) => names.split(' '));
const NAMES_FILES = [...SHELL_FILES, '.gitconfig', '.config/git/config'];

const NAMED = /(?<![\w.~/-])(?:(?:~|\$\{?HOME\}?|\$\{?CLAUDE_PROJECT_DIR\}?)[\\"']*)?\/[^\s"'`;:,&|<>(){}$*?\\]+/g;

const textOf = (path: string) => attempt(() => readFileSync(path, 'utf8'), '');
const isFile = (path: string) => attempt(() => statSync(path).isFile(), false);

function linksIn(folder: string): string[] {
  const entries = attempt(() => readEntries(folder), []);
  return entries.filter((entry) => entry.isSymbolicLink()).map(({ name }) => join(folder, name));
}

/**
 * Files outside the folders of settings that start by themselves all the same: what shells, git and the hooks of the
 * user's agents name, and what people keep in a repository and link to where it is read.
 */
export function findStartedFiles(workingDirectory: string): string[] {
  const home = homedir();
  const isFar = findFarDrives([workingDirectory]);
  const texts = [...NAMES_FILES.map((name) => join(home, name)), join(agentSettingsFolder(), 'settings.json')];
  const named = texts
    .flatMap((path) => textOf(path).match(NAMED) ?? [])
    .map((name) =>
      name
        .replace(/[\\"']/g, '')
        .replace(/^\$\{?CLAUDE_PROJECT_DIR\}?/, () => workingDirectory)
        .replace(/^(?:~|\$\{?HOME\}?)/, () => home),
    )
    .filter((path) => !isFar(path) && isFile(path));
  const isHidden = (path: string) => path.startsWith(join(home, '.'));
  const links = [home, join(home, '.config'), agentSettingsFolder()]
    .flatMap(linksIn)
    .filter((link) => isHidden(link) && !isFar(link));
  return [...named, ...links]
    .map((path) => realPath(path))
    .filter((path) => !isWithin(path, realPath(workingDirectory)) && !isWithin(path, home));
}
