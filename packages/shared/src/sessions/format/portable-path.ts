import { normalizePath, pathStartsWith } from '@velto/core/paths';
import { expandPath } from '../../utils/paths.ts';
import type { SessionFields } from '../types.ts';

/** Stands in a session file for the session's own folder, so that the folder can be moved or copied as a whole. */
export const SESSION_PATH_TOKEN = '{{SESSION_PATH}}';
/** The same to a reader of JSON: whoever writes about the token means its letters. */
const TYPED_TOKEN = String.raw`{\u007bSESSION_PATH}}`;

export function makeSessionPathPortable(line: string, sessionDir: string): string {
  if (!sessionDir) return line;
  const typed = line.replaceAll(SESSION_PATH_TOKEN, TYPED_TOKEN);
  const slashed = typed.replaceAll(insideJson(normalizePath(sessionDir)), SESSION_PATH_TOKEN);
  return sessionDir.includes('\\') ? slashed.replaceAll(insideJson(sessionDir), SESSION_PATH_TOKEN) : slashed;
}

export function expandSessionPath(line: string, sessionDir: string): string {
  if (!line.includes(SESSION_PATH_TOKEN)) return line;
  const folder = insideJson(sessionDir);
  // A function, since "$&" and the like in a folder's name would be read as replacement patterns.
  return line.replaceAll(SESSION_PATH_TOKEN, () => folder);
}

/** The path as JSON writes it inside a text; a quote or backslash in a folder's name would break the line otherwise. */
function insideJson(path: string): string {
  return JSON.stringify(path).slice(1, -1);
}

const FOLDERS = ['workingDirectory', 'sdkCwd', 'branchFromSdkCwd', 'branchFromSessionPath'] as const;

type Folders = Partial<Pick<SessionFields, (typeof FOLDERS)[number]>>;

/**
 * A session names folders as they were called when it was saved. What lay in its workspace then lies in it now, also
 * in a copy, whose agents would otherwise work on the files of the original. Gives those that have another name now.
 */
export function followWorkspace(fields: Folders, savedAt: string | undefined, root: string): Folders {
  const before = savedAt && expandPath(savedAt);
  const changes: Folders = {};
  if (!before || before === root) return changes;
  for (const name of FOLDERS) {
    const path = fields[name] && expandPath(fields[name]);
    if (!path || path === root || pathStartsWith(path, root)) continue;
    if (path === before || pathStartsWith(path, before)) changes[name] = root + path.slice(before.length);
  }
  return changes;
}
