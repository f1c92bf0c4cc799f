/*
 * Brings the shipped rules into the user's `default.json`, at most once in a process. A usable
 * installed file is migrated if the shipped version is newer; a missing or unusable one is
 * replaced with the shipped rules, joined with what could be saved of the old ones. Both ways log
 * an error instead of throwing it. Apart from that, the shipped rules can be read directly and
 * used to filter compiled patterns.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { attempt } from '@velto/core/attempt';
import { debug } from '../../utils/debug.ts';
import { atomicWriteFileSync, safeJsonParse } from '../../utils/disk/files.ts';
import { keepUnreadableCopy } from '../../utils/disk/json-store.ts';
import { getBundledAssetsDir } from '../../utils/paths.ts';
import { getAppPermissionsDir } from './permissions-paths.ts';
import { needsWalls, patternText, validatePermissionsConfig } from './permissions-patterns.ts';
import { PermissionsConfigSchema, type BlockedCommandHint, type PermissionsConfigFile } from './permissions-schema.ts';
import { rulesInstead } from './permissions-slips.ts';

/**
 * Versions are compared as text, which fits dates with leading zeros: '2026-01-15' is below
 * '2026-02-07'. A file without a version gets this one, so any later shipped version migrates it.
 */
const OLDEST_VERSION = '2000-01-01';

const findShipped = (): string | undefined => {
  const folder = getBundledAssetsDir('permissions');
  const path = folder && join(folder, 'default.json');
  return path && existsSync(path) ? path : undefined;
};

/** The rules that come with the application; none where they can't be found. */
export function readShippedRules(): PermissionsConfigFile {
  const path = findShipped();
  // Throws if the shipped file breaks the schema; only a missing one gives empty rules.
  return path ? PermissionsConfigSchema.parse(safeJsonParse(readFileSync(path, 'utf8'))) : {};
}

/**
 * The shipped bash patterns by text, read once for a path. Another path has them read again, a
 * change within the same file does not.
 */
let shipped: { path: string; texts: ReadonlySet<string> } | undefined;

/** Leaves out what the user wrote. Where the application's own rules can't be found, each counts as one of them. */
export function onlyShipped<Pattern extends { source: string }>(patterns: readonly Pattern[]): readonly Pattern[] {
  const path = findShipped();
  if (!path) return patterns;
  if (shipped?.path !== path) {
    const { allowedBashPatterns = [] } = readShippedRules();
    shipped = { path, texts: new Set(allowedBashPatterns.map(patternText)) };
  }
  const { texts } = shipped;
  return patterns.filter((pattern) => texts.has(pattern.source) || needsWalls(pattern));
}

let hasRun = false;

/** Installs the rules that ship with the application, and brings newer ones to those that are there. */
export function ensureDefaultPermissions(): void {
  if (hasRun) return;
  // Set before the work, so a run that fails is not repeated in this process.
  hasRun = true;
  mkdirSync(getAppPermissionsDir(), { recursive: true });
  const shipped = findShipped();
  if (!shipped) return;
  const installed = join(getAppPermissionsDir(), 'default.json');
  // A missing file is not usable either, so the first installation and the repair take the same
  // way.
  if (isUsable(installed)) migrate(installed, shipped);
  else install(installed, shipped);
}

function isUsable(path: string): boolean {
  try {
    const config = PermissionsConfigSchema.safeParse(safeJsonParse(readFileSync(path, 'utf8')));
    // The right shape is not enough: a single finding of `validatePermissionsConfig` sends the
    // file to `install` as well.
    return config.success && validatePermissionsConfig(config.data).length === 0;
  } catch {
    return false;
  }
}

function install(installed: string, shipped: string): void {
  try {
    const latest = readFileSync(shipped, 'utf8');
    const rules = safeJsonParse(latest) as PermissionsConfigFile;
    // One typo must not cost the user the rules that they wrote, least of all those that deny.
    const mended = rulesInstead(
      installed,
      attempt(() => readFileSync(installed, 'utf8')),
      rules,
    );
    // Has to come before the write, which replaces the only file that holds the user's text.
    keepUnreadableCopy(installed, () => false);
    // If nothing of the user's was added, the shipped text is written as it stands and keeps its
    // formatting.
    atomicWriteFileSync(installed, isDeepStrictEqual(mended, rules) ? latest : JSON.stringify(mended, null, 2));
    debug('[Permissions] Installed default.json');
  } catch (error) {
    debug('[Permissions] Error installing default.json:', error);
  }
}

function migrate(installed: string, shipped: string): void {
  try {
    // Takes the parsed JSON and not the output of the schema, so that keys the rules don't know go
    // back into the user's file.
    const [own, latest] = [installed, shipped].map(
      (path) => safeJsonParse(readFileSync(path, 'utf8')) as PermissionsConfigFile,
    ) as [PermissionsConfigFile, PermissionsConfigFile];
    const [ownVersion, latestVersion] = [own.version || OLDEST_VERSION, latest.version || OLDEST_VERSION];
    // An equal version ends here too: changed rules reach an installed file only together with a
    // higher version.
    if (latestVersion <= ownVersion) {
      debug('[Permissions] Already up to date:', ownVersion);
      return;
    }
    const migrated = migratePermissions(own, latest, readWithdrawn(shipped));
    atomicWriteFileSync(installed, JSON.stringify(migrated, null, 2));
    debug('[Permissions] Migrated from', ownVersion, 'to', latestVersion);
  } catch (error) {
    debug('[Permissions] Migration error:', error);
  }
}

/** The rules that earlier versions shipped and that proved wrong, word for word. */
function readWithdrawn(shipped: string): PermissionsConfigFile {
  // Optional: without this file nothing is withdrawn.
  const path = join(dirname(shipped), 'withdrawn.json');
  return existsSync(path) ? PermissionsConfigSchema.parse(safeJsonParse(readFileSync(path, 'utf8'))) : {};
}

/**
 * Adds what the shipped file has new and takes out what was withdrawn. What the user wrote stays; no denial is added.
 */
export function migratePermissions(
  installed: PermissionsConfigFile,
  shipped: PermissionsConfigFile,
  withdrawn: PermissionsConfigFile = {},
): PermissionsConfigFile {
  // What is shipped and not yet installed, compared by text alone. An installed `^cat$` therefore
  // keeps out a shipped `^cat$` that has a comment.
  const bash = notAmong(installed.allowedBashPatterns, shipped.allowedBashPatterns, patternText);
  const mcp = notAmong(installed.allowedMcpPatterns, shipped.allowedMcpPatterns, patternText);
  const hints = notAmong(installed.blockedCommandHints, shipped.blockedCommandHints, hintKey);
  debug('[Permissions] Adding', bash.length, 'new bash patterns');
  debug('[Permissions] Adding', mcp.length, 'new MCP patterns');
  debug('[Permissions] Adding', hints.length, 'new blocked command hints');
  // The spread comes first, so denials and other keys pass through and only the four below are
  // replaced. Installed `^old$` and `^mine$` with `^old$` withdrawn and `^ls$` shipped give
  // `^mine$`, `^ls$`: what stays comes before what is new.
  return {
    ...installed,
    version: shipped.version,
    allowedBashPatterns: [
      ...notAmong(withdrawn.allowedBashPatterns, installed.allowedBashPatterns, patternText),
      ...bash,
    ],
    allowedMcpPatterns: [...notAmong(withdrawn.allowedMcpPatterns, installed.allowedMcpPatterns, patternText), ...mcp],
    blockedCommandHints: [...notAmong(withdrawn.blockedCommandHints, installed.blockedCommandHints, hintKey), ...hints],
  };
}

/**
 * All three parts count. A hint with a corrected reason is a new one, and its older wording stays
 * beside it unless the withdrawn rules name it.
 */
const hintKey = ({ command, whenNotMatching = '', reason }: BlockedCommandHint) =>
  `${command}::${whenNotMatching}::${reason}`;

/**
 * Gives those of `entries` whose key `others` lacks, in their order; mind that the list to exclude
 * comes first. A missing list counts as empty.
 */
function notAmong<T>(others: readonly T[] = [], entries: readonly T[] = [], key: (entry: T) => string): T[] {
  const known = new Set(others.map(key));
  return entries.filter((entry) => !known.has(key(entry)));
}
