/*
 * Holds the wire strings for settings, preferences and themes, some written out and some generated
 * from the switches. A new served switch whose strings begin with one of the prefixes used here
 * gets its constants without an edit to this table.
 */
import { channelsOfSwitches } from './of-switches.ts';

/**
 * 'preferences:changed' is a push too, with a row in `BroadcastEventMap`. `RPC_CHANNELS` spreads
 * its tables shallowly, so a group named `tools` in a later table would replace the one here
 * whole, not merge with it.
 */
export const SETTINGS_CHANNELS = {
  settings: {
    GET_DEFAULT_THINKING_LEVEL: 'settings:getDefaultThinkingLevel',
    SET_DEFAULT_THINKING_LEVEL: 'settings:setDefaultThinkingLevel',
    GET_NETWORK_PROXY: 'settings:getNetworkProxy',
    SET_NETWORK_PROXY: 'settings:setNetworkProxy',
    GET_SERVER_CONFIG: 'settings:getServerConfig',
    SET_SERVER_CONFIG: 'settings:setServerConfig',
    GET_SERVER_STATUS: 'settings:getServerStatus',
  },
  preferences: {
    READ: 'preferences:read',
    WRITE: 'preferences:write',
    CHANGED: 'preferences:changed',
  },
  input: channelsOfSwitches('input'),
  appearance: channelsOfSwitches('appearance'),
  caching: channelsOfSwitches('caching'),
  tools: channelsOfSwitches('tools'),
  power: channelsOfSwitches('power'),
  rtk: {
    ...channelsOfSwitches('rtk'),
    GET_STATUS: 'rtk:getStatus',
    GET_GAIN: 'rtk:getGain',
  },
  theme: {
    ...channelsOfSwitches('theme'),
    GET_SYSTEM_PREFERENCE: 'theme:getSystemPreference',
    GET_APP: 'theme:getApp',
    GET_PRESETS: 'theme:getPresets',
    LOAD_PRESET: 'theme:loadPreset',
    BROADCAST_PREFERENCES: 'theme:broadcastPreferences',
    GET_WORKSPACE_COLOR_THEME: 'theme:getWorkspaceColorTheme',
    SET_WORKSPACE_COLOR_THEME: 'theme:setWorkspaceColorTheme',
    GET_ALL_WORKSPACE_THEMES: 'theme:getAllWorkspaceThemes',
    BROADCAST_WORKSPACE_THEME: 'theme:broadcastWorkspaceTheme',
    // pushed
    SYSTEM_CHANGED: 'theme:systemChanged',
    APP_CHANGED: 'theme:appChanged',
    PREFERENCES_CHANGED: 'theme:preferencesChanged',
    WORKSPACE_THEME_CHANGED: 'theme:workspaceThemeChanged',
  },
} as const;
