import { existsSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, delimiter, dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { isWithin } from '@velto/session-tools-core/runtime/path-security';
import { SESSION_SUBFOLDERS } from '../../sessions/paths.ts';
import { CONFIG_DIR, normalizePath } from '../../utils/paths.ts';
import { getWorkspaceSessionsPath } from '../../workspaces/paths.ts';
import { findFarDrives } from '../gate/far-drives.ts';
import { realPath, realPlaces } from '../gate/mode-paths.ts';

export interface ChatFolders {
  workingDirectory: string;
  workspaceRootPath: string;
  /** The chat's own, in which it works where the user has chosen none. */
  ownFolder?: string | undefined;
}

/**
 * Where a place stands with an approval: `seen` needs no question, `never` one each time. A `new` one is seen from the
 * next approval on, with all that `place` holds.
 */
export type Standing = { is: 'seen' | 'never' } | { is: 'new'; place: string };

const SEEN: Standing = { is: 'seen' };
const NEVER: Standing = { is: 'never' };

/** What lies there starts by itself, or says what programs do. */
const SETTINGS_IN_HOME = /^(?:\..*|bin|Library|AppData)$/i;
/** Where macOS keeps the files of online drives. */
const DRIVES_IN_LIBRARY = ['Mobile Documents', 'CloudStorage'];

export const agentSettingsFolder = (): string => process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');

/** Git's shell on Windows has programs of its own beside it, which no other shell finds. */
const FOLDERS_OF_GIT = ['usr/bin', 'mingw64/bin'];

export function programFolders(): string[] {
  const { PATH = '', CLAUDE_CODE_GIT_BASH_PATH: bash } = process.env;
  const own = bash ? FOLDERS_OF_GIT.map((folder) => resolve(dirname(bash), '..', folder)) : [];
  return [...PATH.split(delimiter).filter(isAbsolute), ...own];
}

/** Scripts in the sandbox, downloads and, in Explore, the agent itself write there without a question. */
const UNSEEN = new RegExp(`^[^/]+/(?:${SESSION_SUBFOLDERS.join('|')})$`);

const realPathsOf = (folders: readonly string[]) => new Set(folders.map((folder) => realPath(resolve(folder))));

/**
 * Tells of a place what the user has seen of it. Of the folders around it the nearest decides: one that was chosen in
 * the home folder is seen, and the settings beside it are not.
 */
export class SeenPlaces {
  readonly #home = realPath(homedir());
  readonly #seen: ReadonlySet<string>;
  readonly #settings = realPathsOf(['/etc', CONFIG_DIR, agentSettingsFolder(), ...programFolders()]);
  /** These are in none of the folders that hold them. */
  readonly #apart = realPathsOf([homedir(), ...DRIVES_IN_LIBRARY.map((name) => join(homedir(), 'Library', name))]);
  readonly #sessions: string;
  readonly #isFar: (path: string) => boolean;

  constructor({ workingDirectory, workspaceRootPath, ownFolder }: ChatFolders, isFar: (path: string) => boolean) {
    // A workspace in our own folder holds all of its chats, and nobody has chosen it.
    const isChosen = workingDirectory !== workspaceRootPath || !isWithin(CONFIG_DIR, workspaceRootPath);
    const temporary = process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp', '/var/tmp'];
    this.#seen = realPathsOf([
      ...temporary,
      ...(isChosen ? [workingDirectory] : []),
      ...(ownFolder ? [ownFolder] : []),
    ]);
    this.#sessions = realPath(getWorkspaceSessionsPath(workspaceRootPath));
    this.#isFar = isFar;
  }

  /**
   * Several where it isn't plain to which place the path leads. A program may run what it finds there, a tool that writes
   * does not.
   */
  standingsOf(path: string, allowed: ReadonlySet<string>, mayRun = true): Standing[] {
    const places = realPlaces(path, this.#isFar);
    return (places.length > 0 ? places : [resolve(path)]).map((place) => this.#standingOf(place, allowed, mayRun));
  }

  #standingOf(path: string, allowed: ReadonlySet<string>, mayRun: boolean): Standing {
    // An approval for what holds the home folder would be one for everything in there.
    if (isWithin(path, this.#home) && !this.#seen.has(path)) return NEVER;
    for (let place = path; ; place = dirname(place)) {
      if (allowed.has(place)) return SEEN;
      if (mayRun && this.#isUnseen(place)) return { is: 'new', place };
      if (this.#seen.has(place)) return SEEN;
      if (this.#isSettings(place)) return NEVER;
      if (this.#apart.has(place) || dirname(place) === place) return { is: 'new', place: path };
    }
  }

  #isUnseen(place: string): boolean {
    return UNSEEN.test(normalizePath(relative(this.#sessions, place)));
  }

  #isSettings(place: string): boolean {
    return this.#settings.has(place) || (dirname(place) === this.#home && SETTINGS_IN_HOME.test(basename(place)));
  }
}

const KEPT_OUT_OF_GIT = /^\.env(?!.*\.(?:dist|example|sample|template)$)/i;
/** Git doesn't keep such a file, so what stands there would be lost for good. A link to it may have any name. */
export const isOnlyCopy = (path: string, isFar: (path: string) => boolean): boolean =>
  [path, ...realPlaces(path, isFar)].some((place) => KEPT_OUT_OF_GIT.test(basename(place))) && existsSync(path);

/**
 * What an approval for writing has to remember to cover a file: nothing if it was seen, else its folder. Undefined where
 * it is asked about each time.
 */
export function findUnseenFolder(file: string, folders: ChatFolders, allowed: ReadonlySet<string>) {
  const { workingDirectory, ownFolder = workingDirectory } = folders;
  const isFar = findFarDrives([workingDirectory, ownFolder]);
  const seen = new SeenPlaces(folders, isFar);
  const path = resolve(workingDirectory, file);
  if (isOnlyCopy(path, isFar)) return undefined;
  const standings = seen.standingsOf(path, allowed, false);
  if (standings.some(({ is }) => is === 'never')) return undefined;
  return standings.flatMap((standing) => {
    if (standing.is !== 'new') return [];
    const folder = dirname(standing.place);
    return seen.standingsOf(folder, allowed, false).some(({ is }) => is === 'never') ? standing.place : folder;
  });
}
