import type { PresetTheme, ThemeOverrides } from '../../config/themes/theme.ts';
import type { ThinkingLevel } from '../../config/models/thinking.ts';
import type { NetworkProxySettings, SendMessageKey, ServerConfig } from '../../config/types.ts';
import type { PreferencesFile, RtkGain, ServerStatus, ToolIconMapping } from '../host.ts';
import type { SuccessResult } from '../sessions.ts';

type GetSwitch = () => boolean;
type SetSwitch = (enabled: boolean) => void;

export interface SettingsContract {
  'preferences:read': () => PreferencesFile;
  'preferences:write': (content: string) => SuccessResult;
  'input:getAutoCapitalisation': GetSwitch;
  'input:setAutoCapitalisation': SetSwitch;
  'input:getSendMessageKey': () => SendMessageKey;
  'input:setSendMessageKey': (key: SendMessageKey) => void;
  'input:getSpellCheck': GetSwitch;
  'input:setSpellCheck': SetSwitch;
  'settings:getDefaultThinkingLevel': () => ThinkingLevel;
  'settings:setDefaultThinkingLevel': (level: ThinkingLevel) => { success: boolean };
  'settings:getNetworkProxy': () => NetworkProxySettings | undefined;
  'settings:setNetworkProxy': (settings: NetworkProxySettings) => void;
  'settings:getServerConfig': () => ServerConfig;
  'settings:setServerConfig': (config: ServerConfig) => void;
  'settings:getServerStatus': () => ServerStatus;
  'caching:getExtendedPromptCache': GetSwitch;
  'caching:setExtendedPromptCache': SetSwitch;
  'caching:getEnable1mContext': GetSwitch;
  'caching:setEnable1mContext': SetSwitch;
  'rtk:getEnabled': GetSwitch;
  'rtk:setEnabled': SetSwitch;
  'rtk:getStatus': (options?: { refresh?: boolean }) => { path: string | null; version: string | null };
  'rtk:getGain': () => RtkGain | null;
  'appearance:getRichToolDescriptions': GetSwitch;
  'appearance:setRichToolDescriptions': SetSwitch;
  'tools:getBrowserToolEnabled': GetSwitch;
  'tools:setBrowserToolEnabled': SetSwitch;
  'power:getKeepAwake': GetSwitch;
  'power:setKeepAwake': SetSwitch;
  'toolIcons:getMappings': () => ToolIconMapping[];
  'system:homeDir': () => string;
  'system:versions': () => Record<string, string | undefined>;
  'system:isDebugMode': () => boolean;
  'debug:log': (...values: unknown[]) => void;
  'git:getBranch': (path: string) => string | null;
  'releaseNotes:get': () => string;
  'releaseNotes:getLatestVersion': () => string | undefined;

  /** Whether the system shows dark colours. */
  'theme:getSystemPreference': () => boolean;
  'theme:getApp': () => ThemeOverrides | null;
  'theme:loadPreset': (themeId: string) => PresetTheme | null;
  'theme:getPresets': () => PresetTheme[];
  'theme:getColorTheme': () => string;
  'theme:setColorTheme': (themeId: string) => void;
  'theme:getWorkspaceColorTheme': (workspaceId: string) => string | null;
  'theme:setWorkspaceColorTheme': (workspaceId: string, themeId: string | null) => void;
  'theme:getAllWorkspaceThemes': () => Record<string, string | undefined>;
  'theme:broadcastPreferences': (preferences: { colorTheme?: string }) => void;
  'theme:broadcastWorkspaceTheme': (workspaceId: string, themeId: string | null) => void;
}
