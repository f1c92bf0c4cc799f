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
  return PermissionsConfigSchema.safeParse(readJsonFileSync(path)).data ?? null;
}

export function saveDefaultPermissions(config: PermissionsConfigFile): void {
  save(join(getAppPermissionsDir(), 'default.json'), config);
  permissionsConfigCache.invalidateDefaults();
}

export function saveWorkspacePermissions(workspaceRootPath: string, config: PermissionsConfigFile): void {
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

export function applyDeniedPatternToggle(
  config: PermissionsConfigFile | null | undefined,
  type: string,
  pattern: string,
  denied: boolean,
): PermissionsConfigFile {
  const list = type === 'bash' ? 'deniedBashPatterns' : 'deniedMcpPatterns';
  const entries = config?.[list] ?? [];
  const isSame = (entry: PermissionPattern) => patternText(entry) === pattern;
  if (!denied) return { ...config, [list]: entries.filter((entry) => !isSame(entry)) };
  return { ...config, [list]: entries.some(isSame) ? entries : [...entries, pattern] };
}

/** Denies whatever the same file allows, or nothing. */
export function applyDeniedAllToggle(
  config: PermissionsConfigFile | null | undefined,
  denied: boolean,
): PermissionsConfigFile {
  // What the file denied before may be allowed by another one, and would run unasked again.
  const denialsOf = (denials: readonly PermissionPattern[] = [], allowances: readonly PermissionPattern[] = []) => {
    const known = new Set(denials.map(patternText));
    return denied ? [...denials, ...allowances.map(patternText).filter((pattern) => !known.has(pattern))] : [];
  };
  return {
    ...config,
    deniedBashPatterns: denialsOf(config?.deniedBashPatterns, config?.allowedBashPatterns),
    deniedMcpPatterns: denialsOf(config?.deniedMcpPatterns, config?.allowedMcpPatterns),
  };
}
