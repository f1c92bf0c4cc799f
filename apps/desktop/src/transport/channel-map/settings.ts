/*
 * Tabulates the requests that read and write settings, together with some facts about the host and
 * the colour themes. Most settings come as a getter and a setter on two channels. Themes add a
 * third part: a `broadcast` request goes out on one channel, and the matching listener hears
 * another, as with `broadcastWorkspaceTheme` and `onWorkspaceThemeChanged`. `index.ts` spreads
 * this table before `switches`, so where both hold the same method name, the entry from `switches`
 * is the one that stays.
 */
import type { PresetTheme, ThemeOverrides } from '@velto/shared/config/theme';
import type { ThinkingLevel } from '@velto/shared/config/thinking';
import type { NetworkProxySettings, SendMessageKey, ServerConfig } from '@velto/shared/config/types';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { PreferencesFile, RtkGain, ServerStatus, ToolIconMapping } from '@velto/shared/protocol/host';
import type { SuccessResult } from '@velto/shared/protocol/sessions';
import { invoke, listener, type ChannelMap } from './entry.ts';

/**
 * Takes no argument, not even a workspace id, so the value it reads is not chosen by workspace.
 */
type GetSwitch = () => boolean;
/**
 * Takes the wanted state and not a toggle, so sending the same value twice asks for the same
 * result.
 */
type SetSwitch = (enabled: boolean) => void;

/**
 * Absence has no single form in these signatures: `getNetworkProxy` may answer `undefined`,
 * `getAppTheme` and `getGitBranch` `null`, and a workspace's theme is `null` when read alone but
 * `undefined` within `getAllWorkspaceThemes`. A test with `== null` covers both.
 * `setWorkspaceColorTheme` takes `null` as well as a theme id. Most setters answer nothing, but
 * `writePreferences` and `setDefaultThinkingLevel` answer a result, so a caller has to read it and
 * not rely on a rejected call alone.
 */
export const settings = {
  readPreferences: invoke<() => PreferencesFile>(C.preferences.READ),
  writePreferences: invoke<(content: string) => SuccessResult>(C.preferences.WRITE),
  getAutoCapitalisation: invoke<GetSwitch>(C.input.GET_AUTO_CAPITALISATION),
  setAutoCapitalisation: invoke<SetSwitch>(C.input.SET_AUTO_CAPITALISATION),
  getSendMessageKey: invoke<() => SendMessageKey>(C.input.GET_SEND_MESSAGE_KEY),
  setSendMessageKey: invoke<(key: SendMessageKey) => void>(C.input.SET_SEND_MESSAGE_KEY),
  getSpellCheck: invoke<GetSwitch>(C.input.GET_SPELL_CHECK),
  setSpellCheck: invoke<SetSwitch>(C.input.SET_SPELL_CHECK),
  getDefaultThinkingLevel: invoke<() => ThinkingLevel>(C.settings.GET_DEFAULT_THINKING_LEVEL),
  setDefaultThinkingLevel: invoke<(level: ThinkingLevel) => { success: boolean }>(
    C.settings.SET_DEFAULT_THINKING_LEVEL,
  ),
  getNetworkProxy: invoke<() => NetworkProxySettings | undefined>(C.settings.GET_NETWORK_PROXY),
  setNetworkProxy: invoke<(settings: NetworkProxySettings) => void>(C.settings.SET_NETWORK_PROXY),
  getServerConfig: invoke<() => ServerConfig>(C.settings.GET_SERVER_CONFIG),
  setServerConfig: invoke<(config: ServerConfig) => void>(C.settings.SET_SERVER_CONFIG),
  getServerStatus: invoke<() => ServerStatus>(C.settings.GET_SERVER_STATUS),
  getExtendedPromptCache: invoke<GetSwitch>(C.caching.GET_EXTENDED_PROMPT_CACHE),
  setExtendedPromptCache: invoke<SetSwitch>(C.caching.SET_EXTENDED_PROMPT_CACHE),
  getEnable1MContext: invoke<GetSwitch>(C.caching.GET_ENABLE_1M_CONTEXT),
  setEnable1MContext: invoke<SetSwitch>(C.caching.SET_ENABLE_1M_CONTEXT),
  getRtkEnabled: invoke<GetSwitch>(C.rtk.GET_ENABLED),
  setRtkEnabled: invoke<SetSwitch>(C.rtk.SET_ENABLED),
  getRtkStatus: invoke<(options?: { refresh?: boolean }) => unknown>(C.rtk.GET_STATUS),
  getRtkGain: invoke<() => RtkGain | null>(C.rtk.GET_GAIN),
  getRichToolDescriptions: invoke<GetSwitch>(C.appearance.GET_RICH_TOOL_DESCRIPTIONS),
  setRichToolDescriptions: invoke<SetSwitch>(C.appearance.SET_RICH_TOOL_DESCRIPTIONS),
  getBrowserToolEnabled: invoke<GetSwitch>(C.tools.GET_BROWSER_TOOL_ENABLED),
  setBrowserToolEnabled: invoke<SetSwitch>(C.tools.SET_BROWSER_TOOL_ENABLED),
  getKeepAwake: invoke<GetSwitch>(C.power.GET_KEEP_AWAKE),
  setKeepAwake: invoke<SetSwitch>(C.power.SET_KEEP_AWAKE),
  getToolIconMappings: invoke<() => ToolIconMapping[]>(C.toolIcons.GET_MAPPINGS),
  getHomeDir: invoke<() => string>(C.system.HOME_DIR),
  isDebugMode: invoke<() => boolean>(C.system.IS_DEBUG_MODE),
  debugLog: invoke<(...values: unknown[]) => void>(C.debug.LOG),
  getGitBranch: invoke<(path: string) => string | null>(C.git.GET_BRANCH),
  getReleaseNotes: invoke<() => string>(C.releaseNotes.GET),

  /** Whether the system shows dark colours. */
  getSystemThemePreference: invoke<() => boolean>(C.theme.GET_SYSTEM_PREFERENCE),
  getAppTheme: invoke<() => ThemeOverrides | null>(C.theme.GET_APP),
  loadPresetTheme: invoke<(themeId: string) => PresetTheme | null>(C.theme.LOAD_PRESET),
  loadPresetThemes: invoke<() => PresetTheme[]>(C.theme.GET_PRESETS),
  getColorTheme: invoke<() => string>(C.theme.GET_COLOR_THEME),
  setColorTheme: invoke<(themeId: string) => void>(C.theme.SET_COLOR_THEME),
  getWorkspaceColorTheme: invoke<(workspaceId: string) => string | null>(C.theme.GET_WORKSPACE_COLOR_THEME),
  setWorkspaceColorTheme: invoke<(workspaceId: string, themeId: string | null) => void>(
    C.theme.SET_WORKSPACE_COLOR_THEME,
  ),
  getAllWorkspaceThemes: invoke<() => Record<string, string | undefined>>(C.theme.GET_ALL_WORKSPACE_THEMES),
  broadcastThemePreferences: invoke<(preferences: unknown) => void>(C.theme.BROADCAST_PREFERENCES),
  broadcastWorkspaceTheme: invoke<(workspaceId: string, themeId: string | null) => void>(
    C.theme.BROADCAST_WORKSPACE_THEME,
  ),
  onSystemThemeChanged: listener(C.theme.SYSTEM_CHANGED),
  onAppThemeChanged: listener(C.theme.APP_CHANGED),
  onThemePreferencesChanged: listener(C.theme.PREFERENCES_CHANGED),
  onWorkspaceThemeChanged: listener(C.theme.WORKSPACE_THEME_CHANGED),
} satisfies ChannelMap;
