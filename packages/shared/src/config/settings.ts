import { loadConfigDefaults, FALLBACK_CONFIG_DEFAULTS } from './defaults.ts';
import { readStoredConfig, updateStoredConfig } from './storage.ts';
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel, type ThinkingLevel } from './models/thinking.ts';
import type { AppSwitches } from './types.ts';

interface Switches extends AppSwitches {
  enable1MContext: boolean;
  rtkEnabled: boolean;
}

/**
 * Agent subprocesses read these keys from `config.json` themselves and know no defaults file, so an absent key must
 * mean the same here.
 */
const FIXED_DEFAULTS: Partial<Switches> = {
  richToolDescriptions: true,
  extendedPromptCache: false,
  enable1MContext: true,
  rtkEnabled: false,
};

export const [getNotificationsEnabled, setNotificationsEnabled] = settingOf('notificationsEnabled');
export const [getColorTheme, setColorTheme] = settingOf('colorTheme');
export const [getAutoCapitalisation, setAutoCapitalisation] = settingOf('autoCapitalisation');
export const [getSendMessageKey, setSendMessageKey] = settingOf('sendMessageKey');
export const [getSpellCheck, setSpellCheck] = settingOf('spellCheck');
export const [getKeepAwakeWhileRunning, setKeepAwakeWhileRunning] = settingOf('keepAwakeWhileRunning');
export const [getRichToolDescriptions, setRichToolDescriptions] = settingOf('richToolDescriptions');
export const [getExtendedPromptCache, setExtendedPromptCache] = settingOf('extendedPromptCache');
export const [getAllowRemoteEvaluate, setAllowRemoteEvaluate] = settingOf('allowRemoteEvaluate');
export const [getEnable1MContext, setEnable1MContext] = settingOf('enable1MContext');
export const [getRtkEnabled, setRtkEnabled] = settingOf('rtkEnabled');
export const [getBrowserToolEnabled, setBrowserToolEnabled] = settingOf('browserToolEnabled');

export function getDefaultThinkingLevel(): ThinkingLevel {
  return (
    normalizeThinkingLevel(readStoredConfig()?.defaultThinkingLevel) ??
    normalizeThinkingLevel(readDefaults()?.workspaceDefaults.thinkingLevel) ??
    DEFAULT_THINKING_LEVEL
  );
}

/** False when the level could not be stored. */
export function setDefaultThinkingLevel(level: ThinkingLevel): boolean {
  return updateStoredConfig((config) => (config.defaultThinkingLevel = level));
}

export function isSetupDeferred(): boolean {
  return readStoredConfig()?.setupDeferred === true;
}

export function setSetupDeferred(deferred: boolean): void {
  updateStoredConfig((config) => (config.setupDeferred = deferred));
}

export const [getGitBashPath, setGitBashPath, clearGitBashPath] = rememberedText('gitBashPath');
export const [getDismissedUpdateVersion, setDismissedUpdateVersion, clearDismissedUpdateVersion] =
  rememberedText('dismissedUpdateVersion');

function settingOf<K extends keyof Switches>(key: K): [get: () => Switches[K], set: (value: Switches[K]) => void] {
  const get = () => {
    const fallback = FIXED_DEFAULTS[key] ?? readSwitchDefault(key as K & keyof AppSwitches);
    const stored = readStoredConfig()?.[key];
    return isUsable(key, stored, fallback) ? (stored as Switches[K]) : (fallback as Switches[K]);
  };
  const set = (value: Switches[K]) => void updateStoredConfig((config) => Object.assign(config, { [key]: value }));
  return [get, set];
}

function rememberedText(
  key: 'gitBashPath' | 'dismissedUpdateVersion',
): [get: () => string | null, set: (value: string) => void, clear: () => void] {
  return [
    () => readStoredConfig()?.[key] || null,
    (value) => void updateStoredConfig((config) => (config[key] = value)),
    () => void updateStoredConfig((config) => delete config[key]),
  ];
}

/** A hand-edited file may hold a value of another kind. */
function isUsable(key: keyof Switches, stored: unknown, fallback: unknown): boolean {
  if (key === 'sendMessageKey') return stored === 'enter' || stored === 'cmd-enter';
  return typeof stored === typeof fallback;
}

function readSwitchDefault<K extends keyof AppSwitches>(key: K): AppSwitches[K] {
  const fallback = FALLBACK_CONFIG_DEFAULTS.defaults[key];
  const shipped = readDefaults()?.defaults?.[key];
  return isUsable(key, shipped, fallback) ? shipped! : fallback;
}

function readDefaults() {
  try {
    return loadConfigDefaults();
  } catch {
    return undefined;
  }
}
