import { isAbsolute, relative, sep } from 'node:path';

const PATH_KEYS: ReadonlySet<string> = new Set([
  'file_path',
  'path',
  'directory',
  'folder',
  'source',
  'destination',
  'target',
]);

/** Shortens a path for display, as seen from the working directory. */
export function formatSinglePathToRelative(absolutePath: string, cwd?: string): string {
  const base = cwd || process.cwd();
  if (!absolutePath.startsWith(base)) return absolutePath;
  const path = relative(base, absolutePath).replaceAll(sep, '/');
  if (!path) return absolutePath;
  return path.startsWith('..') || path.startsWith('./') ? path : `./${path}`;
}

/** Shortens the absolute paths inside a text, such as a shell command. */
export function formatPathsToRelative(text: string, cwd?: string): string {
  return text.replaceAll(/(?<![^\s"'`=(:])\/[^\s"'`)]+/g, (path) => formatSinglePathToRelative(path, cwd));
}

/** A copy of a tool's input whose paths read as seen from the working directory. */
export function formatToolInputPaths<T extends Record<string, unknown> | null | undefined>(input: T, cwd?: string): T {
  if (!input) return input;
  const entries = Object.entries(input).map(([key, value]) => {
    if (typeof value !== 'string') return [key, value];
    const isPath = PATH_KEYS.has(key) && isAbsolute(value);
    return [key, isPath ? formatSinglePathToRelative(value, cwd) : formatPathsToRelative(value, cwd)];
  });
  return Object.fromEntries(entries) as T;
}
