/*
 * Reads and changes the settings of one workspace, which lie partly at the top of its config and
 * partly under its defaults. Reading lays the application's defaults over the gaps, so a window
 * gets values that it can show as they are. A change passes through a list of known keys and a
 * check of its value, and is then written into a freshly loaded config. Null stands for a setting
 * that the workspace gives up.
 */
import { loadConfigDefaults } from '@velto/shared/config/defaults';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { normalizeThinkingLevel } from '@velto/shared/config/models/thinking';
import type { WorkspaceDefaults } from '@velto/shared/config/types';
import type { WorkspaceSettings } from '@velto/shared/protocol/host';
import { getWorkspaceByNameOrId, noteName } from '@velto/shared/config/workspaces';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { configForChange } from '@velto/shared/workspaces/create';
import { mergeList } from '@velto/shared/utils/merge-json';
import { EngineError } from '@velto/shared/i18n/say';
import { isValidWorkingDirectory } from '../../domain/path-validation.ts';
import type { Logger } from '../../platform/types.ts';
import { getWorkspaceOrThrow } from '../../domain/index.ts';

const SETTING_KEYS = [
  'name',
  'model',
  'enabledSourceSlugs',
  'permissionMode',
  'cyclablePermissionModes',
  'thinkingLevel',
  'workingDirectory',
  'localMcpEnabled',
  'defaultLlmConnection',
] as const;
type SettingKey = (typeof SETTING_KEYS)[number];

const isSettingKey = (key: string): key is SettingKey => (SETTING_KEYS as readonly string[]).includes(key);

export function readWorkspaceSettings(workspaceId: string, logger: Logger): WorkspaceSettings | null {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  // An unknown workspace is logged and answered with null, so a window that asks for one gets no
  // error.
  if (!workspace) {
    logger.error(`Workspace not found: ${workspaceId}`);
    return null;
  }
  const config = loadWorkspaceConfig(workspace.rootPath);
  const defaults = config?.defaults ?? {};
  // A setting that was given up is stored as null, and `?? undefined` makes it look the same as
  // one that was never set. Local MCP servers count as enabled until the config says otherwise,
  // and missing sources become an empty list.
  return {
    rootPath: workspace.rootPath,
    name: config?.name,
    model: defaults.model ?? undefined,
    // The mode that a new chat really gets: no window has to guess it.
    permissionMode: defaults.permissionMode ?? loadConfigDefaults().workspaceDefaults.permissionMode,
    cyclablePermissionModes: defaults.cyclablePermissionModes ?? undefined,
    thinkingLevel: normalizeThinkingLevel(defaults.thinkingLevel),
    workingDirectory: defaults.workingDirectory ?? undefined,
    localMcpEnabled: config?.localMcpServers?.enabled ?? true,
    defaultLlmConnection: defaults.defaultLlmConnection ?? undefined,
    enabledSourceSlugs: defaults.enabledSourceSlugs ?? [],
  };
}

function checkSetting(key: SettingKey, value: unknown): void {
  // Null drops the workspace's own value in favour of the application's.
  if (value === null) return;
  if (key === 'defaultLlmConnection' && !getLlmConnection(String(value))) {
    throw new Error(`LLM connection "${value}" not found`);
  }
  if (key === 'workingDirectory') {
    // The reason for a refusal is passed on as it is, for example that the directory was not
    // found.
    const check = isValidWorkingDirectory(String(value));
    if (!check.valid) throw new EngineError(check.reason);
  }
}

/**
 * basedOn is the list that a window had before its change. It matters only for the sources, where
 * it lets two changes be merged.
 */
interface SettingChange {
  key: string;
  value: unknown;
  basedOn?: unknown;
}

export function updateWorkspaceSetting(workspaceId: string, change: SettingChange, logger: Logger): void {
  const { key, value: given, basedOn } = change;
  const { id, rootPath, name } = getWorkspaceOrThrow(workspaceId);
  // Trimmed before the check, so that the path checked is also the path stored: ' /home/work '
  // becomes '/home/work'.
  const value = key === 'workingDirectory' && typeof given === 'string' ? given.trim() : given;
  if (!isSettingKey(key)) {
    throw new Error(`Invalid workspace setting key: ${key}. Valid keys: ${SETTING_KEYS.join(', ')}`);
  }
  // Key and value are settled before the config is loaded, so a refused change leaves the file
  // untouched.
  checkSetting(key, value);
  const config = configForChange(rootPath, name);
  if (!config) throw new Error(`Failed to load workspace config: ${workspaceId}`);
  // Name and local MCP servers have places of their own, all other keys go under defaults. Sources
  // are merged: with a and b as the base, a new list of b, and a, b and c stored by now, the
  // result is b and c.
  if (key === 'name') config.name = String(value ?? '').trim();
  else if (key === 'localMcpEnabled') config.localMcpServers = { ...config.localMcpServers, enabled: Boolean(value) };
  // Not the modes: of these some must remain, and of two that were taken out at once one has to come back.
  else if (key === 'enabledSourceSlugs' && Array.isArray(value))
    config.defaults = { ...config.defaults, [key]: mergeList(basedOn, value, config.defaults?.[key]) };
  else config.defaults = { ...config.defaults, [key]: value } as WorkspaceDefaults;
  saveWorkspaceConfig(rootPath, config);
  // Noted only after the save, and in its trimmed form, so it agrees with the config.
  if (key === 'name') noteName(id, config.name);
  logger.info(`Workspace setting updated: ${key} = ${JSON.stringify(value)}`);
}
