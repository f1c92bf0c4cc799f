/*
 * Reads permissions files in the form in which they are edited, saves them, and works out what a
 * file becomes when denials are switched. The two `apply` functions return a new object and touch
 * neither the disk nor their input, so the caller loads before and saves after them. Each save
 * first hands over the text and then invalidates the cached rules, as the other order could let
 * old rules into the cache again.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { makeFolder } from '../../utils/disk/make-folder.ts';
import { saveTextFile } from '../../utils/disk/file-queue.ts';
import { readJsonFileSync } from '../../utils/disk/files.ts';
import { saveSettings } from '../../workspaces/settings-file.ts';
import { permissionsConfigCache } from './permissions-config.ts';
import { getAppPermissionsDir, getSourcePermissionsPath, getWorkspacePermissionsPath } from './permissions-paths.ts';
import { patternText } from './permissions-patterns.ts';
import { PermissionsConfigSchema, type PermissionPattern, type PermissionsConfigFile } from './permissions-schema.ts';

/** The file as the user wrote it; null when there is none or it is no permissions file. Throws for broken JSON. */
export function loadRawWorkspacePermissions(workspaceRootPath: string): PermissionsConfigFile | null {
  return loadRaw(getWorkspacePermissionsPath(workspaceRootPath));
}

export function loadRawSourcePermissions(workspaceRootPath: string, sourceSlug: string): PermissionsConfigFile | null {
  return loadRaw(getSourcePermissionsPath(workspaceRootPath, sourceSlug));
}

function loadRaw(path: string): PermissionsConfigFile | null {
  if (!existsSync(path)) return null;
  // `safeParse` turns a wrong shape into null; broken JSON already throws in `readJsonFileSync`.
  return PermissionsConfigSchema.safeParse(readJsonFileSync(path)).data ?? null;
}

export function saveDefaultPermissions(config: PermissionsConfigFile): void {
  save(join(getAppPermissionsDir(), 'default.json'), config);
  permissionsConfigCache.invalidateDefaults();
}

export function saveWorkspacePermissions(workspaceRootPath: string, config: PermissionsConfigFile): void {
  // Names the workspace and the file instead of a path, which leaves the choice of the place to
  // `saveSettings`.
  saveSettings(workspaceRootPath, 'permissions.json', toText(config));
  permissionsConfigCache.invalidateWorkspace(workspaceRootPath);
}

export function saveSourcePermissions(
  workspaceRootPath: string,
  sourceSlug: string,
  config: PermissionsConfigFile,
): void {
  save(getSourcePermissionsPath(workspaceRootPath, sourceSlug), config);
  permissionsConfigCache.invalidateSource(workspaceRootPath, sourceSlug);
}

const toText = (config: PermissionsConfigFile) => `${JSON.stringify(config, null, 2)}\n`;

function save(path: string, config: PermissionsConfigFile): void {
  makeFolder(dirname(path));
  saveTextFile(path, toText(config));
}

type Denials = 'deniedBashPatterns' | 'deniedMcpPatterns';

export function applyDeniedPatternToggle(
  config: PermissionsConfigFile | null | undefined,
  type: string,
  pattern: string,
  denied: boolean,
): PermissionsConfigFile {
  // Any type other than `bash` is taken for MCP.
  const list: Denials = type === 'bash' ? 'deniedBashPatterns' : 'deniedMcpPatterns';
  // Compared by text, so an entry with a comment is found by its pattern alone.
  const isSame = (entry: PermissionPattern) => patternText(entry) === pattern;
  const toggled = <Rules extends Pick<PermissionsConfigFile, Denials>>(rules: Rules | null | undefined) => {
    const entries = rules?.[list] ?? [];
    if (!denied) return { ...rules, [list]: entries.filter((entry) => !isSame(entry)) };
    return { ...rules, [list]: entries.some(isSame) ? entries : [...entries, pattern] };
  };
  // While choices are remembered, the same change goes into them as well. Otherwise a pattern
  // allowed singly after all were denied would be denied again once the choices are given back.
  const choices = config?._singleChoices;
  return { ...toggled(config), ...(choices && { _singleChoices: { ...choices, ...toggled(choices) } }) };
}

/**
 * Denies whatever the same file allows, or nothing. The user's choices for single rules are kept beside that: to allow
 * all after all were denied gives them back.
 */
export function applyDeniedAllToggle(
  config: PermissionsConfigFile | null | undefined,
  denied: boolean,
): PermissionsConfigFile {
  // Taken out of `rules`, so that the spread in the result can't carry old choices along when they
  // are given back.
  const { _singleChoices: choices, ...rules } = config ?? {};
  // Remembered choices go before the current lists: after all were denied, these hold every
  // allowed pattern, and a second denial would turn them all into choices.
  const { deniedBashPatterns = [], deniedMcpPatterns = [] } = choices ?? rules;
  const own = { deniedBashPatterns, deniedMcpPatterns };
  // Only a denial of all can be given back. In any other case allowing all empties both lists and
  // still remembers the choices.
  const givesBack = !denied && choices?.areAllDenied === true;
  const denialsOf = (list: Denials, allowances: readonly PermissionPattern[] = []) => {
    if (!denied && !givesBack) return [];
    const allowed = new Set(allowances.map(patternText));
    const chosen = new Set(own[list].map(patternText));
    const denials = rules[list] ?? [];
    // Drops just what denying all had added. With `^a` and `^b` allowed, `^a` chosen and `^a`,
    // `^b`, `^gone` denied, `^b` goes: `^a` was a choice, and `^gone` is not allowed by this file,
    // so it can't stem from there.
    if (givesBack) return denials.filter((one) => chosen.has(patternText(one)) || !allowed.has(patternText(one)));
    // What the file denied before may be allowed by another one, and would run unasked again.
    const known = new Map([...allowed].map((pattern): [string, PermissionPattern] => [pattern, pattern]));
    // Replaces the plain text under the same key, so an entry with a comment keeps it and no
    // pattern is listed twice.
    for (const one of [...own[list], ...denials]) known.set(patternText(one), one);
    return [...known.values()];
  };
  return {
    ...rules,
    deniedBashPatterns: denialsOf('deniedBashPatterns', rules.allowedBashPatterns),
    deniedMcpPatterns: denialsOf('deniedMcpPatterns', rules.allowedMcpPatterns),
    ...(!givesBack && { _singleChoices: { areAllDenied: denied, ...own } }),
  };
}
