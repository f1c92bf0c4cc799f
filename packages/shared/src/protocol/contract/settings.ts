/*
 * Types the requests for preferences, application settings, themes and some facts about the
 * system. The rows for simple switches are not listed but derived from the `SWITCHES` table, which
 * names the reading and the writing channel of each. They join the handwritten rows through
 * `extends`, so callers and handlers see no difference between the two kinds.
 */
import type { PresetTheme, ThemeOverrides } from '../../config/themes/theme.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { NetworkProxySettings, ServerConfig } from '../../config/types.ts';
import type { PreferencesFile, RtkGain, ServerStatus, ToolIconMapping } from '../host.ts';
import type { SuccessResult } from '../sessions.ts';
import type { ServedSwitch, SWITCHES, Switches } from '../switches.ts';

/**
 * The import is type-only, so `typeof` reads the shape of the table and loads nothing at run time.
 */
type Rows = typeof SWITCHES;
/**
 * The `as` clause swaps the switch's key for its channel name. A switch `x` with `get: 'a:getX'`
 * and a boolean value would give the row `'a:getX': () => boolean`. This needs literal types in
 * the table: a plain `string` would give an index signature and no named channel.
 */
type GetSwitch = { [Key in ServedSwitch as Rows[Key]['get']]: () => Switches[Key] };
/**
 * Reads the value type from the same `Switches[Key]` as the getter, so the two can't drift apart.
 */
type SetSwitch = { [Key in ServedSwitch as Rows[Key]['set']]: (value: Switches[Key]) => void };

/**
 * A switch is added in its table and not here. Only keys in `ServedSwitch` get rows.
 */
export interface SettingsContract extends GetSwitch, SetSwitch {
  'preferences:read': () => PreferencesFile;
  'preferences:write': (content: string) => SuccessResult;
  'settings:getDefaultThinkingLevel': () => ThinkingLevel;
  'settings:setDefaultThinkingLevel': (level: ThinkingLevel) => { success: boolean };
  'settings:getNetworkProxy': () => NetworkProxySettings | undefined;
  'settings:setNetworkProxy': (settings: NetworkProxySettings) => void;
  'settings:getServerConfig': () => ServerConfig;
  'settings:setServerConfig': (config: ServerConfig) => void;
  'settings:getServerStatus': () => ServerStatus;
  'rtk:getStatus': (options?: { refresh?: boolean }) => { path: string | null; version: string | null };
  'rtk:getGain': () => RtkGain | null;
  'toolIcons:getMappings': () => ToolIconMapping[];
  'system:homeDir': () => string;
  'system:isDebugMode': () => boolean;
  'debug:log': (...values: unknown[]) => void;
  'git:getBranch': (path: string) => string | null;
  'releaseNotes:get': () => string;

  /** Whether the system shows dark colours. */
  'theme:getSystemPreference': () => boolean;
  'theme:getApp': () => ThemeOverrides | null;
  'theme:loadPreset': (themeId: string) => PresetTheme | null;
  'theme:getPresets': () => PresetTheme[];
  'theme:getWorkspaceColorTheme': (workspaceId: string) => string | null;
  'theme:setWorkspaceColorTheme': (workspaceId: string, themeId: string | null) => void;
  'theme:getAllWorkspaceThemes': () => Record<string, string | undefined>;
  'theme:broadcastPreferences': (preferences: { colorTheme?: string }) => void;
  'theme:broadcastWorkspaceTheme': (workspaceId: string, themeId: string | null) => void;
}
