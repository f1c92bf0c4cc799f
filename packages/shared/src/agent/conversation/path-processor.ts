/*
 * Gathers the path helpers behind one object and adds two judgements: whether a path names a
 * configuration file, and which format its name suggests. Most methods pass straight through to
 * the shared path utilities or to Node. The only state is the home directory, fixed at
 * construction, which tilde expansion uses.
 */
import { homedir } from 'node:os';
import { basename, dirname, isAbsolute, resolve } from 'node:path';
import {
  expandPath,
  normalizePath,
  normalizePathForComparison,
  pathStartsWith,
  toPortablePath,
} from '../../utils/paths.ts';

/** Files whose format can break the application or a project when written malformed. */
const CONFIG_FILE_PATTERNS: readonly RegExp[] = [
  /\.velto\/.*\/(?:config|permissions|theme|guide|labels|statuses)\.json$/,
  /\.velto\/config\.json$/,
  /\.velto\/preferences\.json$/,
  /\.velto\/.*\/SKILL\.md$/,
  /package\.json$/,
  /tsconfig\.json$/,
  /\.eslintrc(?:\.json)?$/,
  /\.prettierrc(?:\.json)?$/,
  /pyproject\.toml$/,
  /Cargo\.toml$/,
  /\.env(?:\..+)?$/,
];

type ConfigFileFormat = 'json' | 'toml' | 'yaml' | 'env' | 'md';

/**
 * Tested in order against the lower-cased base name, and the first match wins: `.env.json` counts
 * as json, `.env.local` as env.
 */
const FORMATS: readonly [RegExp, ConfigFileFormat][] = [
  [/\.json$/, 'json'],
  [/\.toml$/, 'toml'],
  [/\.ya?ml$/, 'yaml'],
  [/^\.env/, 'env'],
  [/\.md$/, 'md'],
];

/** The path operations that tool inputs need. */
export class PathProcessor {
  readonly #homeDir: string;

  constructor(config: { homeDir?: string } = {}) {
    this.#homeDir = config.homeDir ?? homedir();
  }

  expandPath(path: string, basePath?: string) {
    return expandPath(path, basePath);
  }

  /**
   * Handles only the bare tilde and `~/`; `~name/x` comes back unchanged. Cutting off one
   * character keeps the slash, so `~/a` with the home `/h` gives `/h/a`.
   */
  expandTilde(path: string) {
    return path === '~' || path.startsWith('~/') ? `${this.#homeDir}${path.slice(1)}` : path;
  }

  normalize(path: string) {
    return normalizePath(path);
  }

  normalizeForComparison(path: string) {
    return normalizePathForComparison(path);
  }

  toPortable(absolutePath: string) {
    return toPortablePath(absolutePath);
  }

  isWithinDirectory(filePath: string, directory: string) {
    return pathStartsWith(filePath, directory);
  }

  isConfigFile(path: string) {
    const comparable = normalizePathForComparison(expandPath(path));
    // None of the patterns has the g flag, so `test` keeps no position between calls and the
    // shared list can be reused.
    return CONFIG_FILE_PATTERNS.some((pattern) => pattern.test(comparable));
  }

  getConfigPatterns() {
    // A copy, so that a caller who adds or removes entries doesn't change what `isConfigFile`
    // checks.
    return [...CONFIG_FILE_PATTERNS];
  }

  /**
   * Looks at the name alone and is independent of `isConfigFile`: `.prettierrc` passes there but
   * gets null here, as it has no listed ending.
   */
  getConfigType(path: string): ConfigFileFormat | null {
    const name = basename(path).toLowerCase();
    return FORMATS.find(([pattern]) => pattern.test(name))?.[1] ?? null;
  }

  getHomeDir() {
    return this.#homeDir;
  }

  getBasename(path: string) {
    return basename(path);
  }

  getDirname(path: string) {
    return dirname(path);
  }

  isAbsolute(path: string) {
    return isAbsolute(path);
  }

  resolve(basePath: string, ...paths: string[]) {
    return resolve(basePath, ...paths);
  }
}
