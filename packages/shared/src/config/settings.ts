import { attempt } from '@velto/core/attempt';
import {
  defaultOf,
  isSwitchValue,
  type SwitchKey,
  type SwitchRow,
  SWITCHES,
  type Switches,
} from '../protocol/switches.ts';
import { loadConfigDefaults } from './defaults.ts';
import { readStoredConfig, updateStoredConfig } from './storage.ts';
import { DEFAULT_THINKING_LEVEL, normalizeThinkingLevel, type ThinkingLevel } from './models/thinking.ts';

export const [getNotificationsEnabled, setNotificationsEnabled] = accessorsOf('notificationsEnabled');
export const [getColorTheme, setColorTheme] = accessorsOf('colorTheme');
export const [getAutoCapitalisation, setAutoCapitalisation] = accessorsOf('autoCapitalisation');
export const [getSendMessageKey, setSendMessageKey] = accessorsOf('sendMessageKey');
export const [getSpellCheck, setSpellCheck] = accessorsOf('spellCheck');
export const [getKeepAwakeWhileRunning, setKeepAwakeWhileRunning] = accessorsOf('keepAwakeWhileRunning');
export const [getRichToolDescriptions, setRichToolDescriptions] = accessorsOf('richToolDescriptions');
export const [getExtendedPromptCache, setExtendedPromptCache] = accessorsOf('extendedPromptCache');
export const [getAllowRemoteEvaluate, setAllowRemoteEvaluate] = accessorsOf('allowRemoteEvaluate');
export const [getEnable1MContext, setEnable1MContext] = accessorsOf('enable1MContext');
export const [getRtkEnabled, setRtkEnabled] = accessorsOf('rtkEnabled');
export const [getBrowserToolEnabled, setBrowserToolEnabled] = accessorsOf('browserToolEnabled');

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

export function readSwitch<Key extends SwitchKey>(key: Key): Switches[Key] {
  const stored = readStoredConfig()?.[key];
  return isSwitchValue(key, stored) ? stored : readSwitchDefault(key);
}

export function writeSwitch<Key extends SwitchKey>(key: Key, value: Switches[Key]): void {
  updateStoredConfig((config) => Object.assign(config, { [key]: value }));
}

function accessorsOf<Key extends SwitchKey>(key: Key) {
  return [() => readSwitch(key), (value: Switches[Key]) => writeSwitch(key, value)] as const;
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

function readSwitchDefault<Key extends SwitchKey>(key: Key): Switches[Key] {
  const { isReadByAgents, fallback }: SwitchRow = SWITCHES[key];
  if (isReadByAgents) return defaultOf(key);
  const installed = readDefaults()?.defaults?.[key];
  return isSwitchValue(key, installed) ? installed : (fallback as Switches[Key]);
}

function readDefaults() {
  return attempt(() => loadConfigDefaults());
}
