import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { TEMPORARY_FILE_PATTERN } from '../../utils/disk/files.ts';
import { OTHER_FOLDERS, usualPathOf } from '../../workspaces/places.ts';

export type WorkspaceFileKind =
  | 'workspace-permissions'
  | 'automations-config'
  | 'sources-dir'
  | 'source-config'
  | 'source-guide'
  | 'source-icon'
  | 'source-permissions'
  | 'skills-dir'
  | 'skill'
  | 'skill-icon'
  | 'flow'
  | 'colleague'
  | 'project'
  | 'session-meta'
  | 'statuses-config'
  | 'statuses-icon'
  | 'labels-config'
  | 'views'
  | 'folders';

export interface WorkspaceFile {
  kind: WorkspaceFileKind;
  /** The source, skill, session, icon file or list of folders. */
  name: string;
}

const PATTERNS: readonly [pattern: RegExp, kind: WorkspaceFileKind][] = [
  [/^permissions\.json$/, 'workspace-permissions'],
  [/^automations\.json$/, 'automations-config'],
  [/^sources\/[^/]+$/, 'sources-dir'],
  [/^sources\/([^/]+)\/config\.json(?:\/|$)/, 'source-config'],
  [/^sources\/([^/]+)\/guide\.md(?:\/|$)/, 'source-guide'],
  [/^sources\/([^/]+)\/icon\.(?:svg|png|jpe?g)(?:\/|$)/i, 'source-icon'],
  [/^sources\/([^/]+)\/permissions\.json(?:\/|$)/, 'source-permissions'],
  [/^skills\/[^/]+$/, 'skills-dir'],
  [/^skills\/([^/]+)\/SKILL\.md(?:\/|$)/, 'skill'],
  [/^skills\/([^/]+)\/icon\.(?:svg|png|jpe?g)(?:\/|$)/i, 'skill-icon'],
  // Not the logs of runs: every line would make all windows read all flows.
  [/^flows(?:\/[^/]+(?:\/flow\.yaml|\/runs\/[^/]+(?:\/result\.json)?)?)?$/, 'flow'],
  [/^colleagues(?:\/[^/]+(?:\/colleague\.json)?)?$/, 'colleague'],
  [/^projects(?:\/[^/]+(?:\/config\.json)?)?$/, 'project'],
  // The folder too: whoever deletes a chat may need a moment between its file and that.
  [/^sessions\/([^/]+)(?:\/session\.jsonl(?:\/.*)?)?$/, 'session-meta'],
  [/^statuses\/config\.json$/, 'statuses-config'],
  [/^statuses\/icons\/([^/]+)$/, 'statuses-icon'],
  [/^labels\/config\.json$/, 'labels-config'],
  [/^views\.json$/, 'views'],
  [/^((?:[a-z]+-)?folders)\.json$/, 'folders'],
];

/** Tells what a path inside a workspace folder configures; undefined when nothing. */
export function classifyWorkspaceFile(placed: string): WorkspaceFile | undefined {
  const path = usualPathOf(placed);
  // A source or skill that an import still writes.
  if (path.includes('/.')) return undefined;
  if (TEMPORARY_FILE_PATTERN.test(path.slice(path.lastIndexOf('/') + 1))) return undefined;
  for (const [pattern, kind] of PATTERNS) {
    const match = pattern.exec(path);
    if (match) return { kind, name: match[1] ?? '' };
  }
  return undefined;
}

const FOLDERS =
  /^(?:sources|skills|sessions|flows|colleagues|projects)(?:\/[^/.][^/]*)?$|^statuses(?:\/icons)?$|^labels$/;

/** Whether a folder is one in which anything is of interest. */
export function canHoldWatchedFiles(folder: string): boolean {
  return OTHER_FOLDERS.some((other) => other === folder) || FOLDERS.test(usualPathOf(folder));
}

/** The empty path is the workspace itself. */
export function isWatchedPath(path: string): boolean {
  return path === '' || canHoldWatchedFiles(path) || classifyWorkspaceFile(path) !== undefined;
}

/**
 * Knows the files as they were last seen. Systems report a folder that is moved or replaced as one event, whatever is
 * in it, so what changed inside has to be found out.
 */
export class KnownFiles {
  readonly #root: string;
  readonly #states = new Map<string, string>();

  constructor(root: string) {
    this.#root = root;
    this.findChanges('');
  }

  /** Paths below the folder that are new, gone or different. */
  findChanges(folder: string): string[] {
    const prefix = folder && `${folder}/`;
    const known = [...this.#states.keys()].filter((path) => path.startsWith(prefix));
    const found = folder && !canHoldWatchedFiles(folder) ? [] : walk(this.#root, folder);
    return [...new Set([...known, ...found])].filter((path) => this.update(path));
  }

  /** Looks at one file; true when it is not as it was. */
  update(path: string): boolean {
    const state = describe(join(this.#root, path));
    if (this.#states.get(path) === state) return false;
    // Sessions and flows change all the time, and there can be thousands.
    if (state && !/^(?:sessions|flows)\b/.test(usualPathOf(path))) this.#states.set(path, state);
    else this.#states.delete(path);
    return true;
  }
}

function* walk(root: string, folder: string): Generator<string> {
  for (const name of listNames(join(root, folder))) {
    const path = folder ? `${folder}/${name}` : name;
    if (classifyWorkspaceFile(path)) yield path;
    if (canHoldWatchedFiles(path) && !['sessions', 'flows'].includes(usualPathOf(path))) yield* walk(root, path);
  }
}

function listNames(folder: string): string[] {
  return attempt(() => readdirSync(folder), []);
}

function describe(path: string): string {
  try {
    const stats = statSync(path);
    return stats.isDirectory() ? 'folder' : `${stats.ino} ${stats.mtimeMs} ${stats.size}`;
  } catch {
    return '';
  }
}
