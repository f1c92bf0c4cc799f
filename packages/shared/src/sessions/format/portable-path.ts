import { normalizePath } from '@velto/core/paths';

/** Stands in a session file for the session's own folder, so that the folder can be moved or copied as a whole. */
export const SESSION_PATH_TOKEN = '{{SESSION_PATH}}';

export function makeSessionPathPortable(line: string, sessionDir: string): string {
  if (!sessionDir) return line;
  const slashed = line.replaceAll(insideJson(normalizePath(sessionDir)), SESSION_PATH_TOKEN);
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
