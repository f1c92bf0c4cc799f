import type { CustomEndpointApi } from '@velto/shared/config/llm/llm-connections';
import type { ApiKeyInitialValues } from '../records.ts';
import {
  CUSTOM,
  findPreset,
  getDefaultPreset,
  getPresetForUrl,
  getPresetModels,
  getPresetsForProvider,
  PI_AUTH_PROVIDER_ALIASES,
  type KeyFormMode,
} from './presets.ts';

export type TextField =
  | 'apiKey'
  | 'baseUrl'
  | 'modelText'
  | 'accessKeyId'
  | 'secretAccessKey'
  | 'sessionToken'
  | 'awsRegion';

export interface KeyForm extends Record<TextField, string> {
  mode: KeyFormMode;
  activePreset: string;
  customApi: CustomEndpointApi;
  bedrockAuthMethod: 'iam_credentials' | 'environment';
}

/** A stored connection names its provider, which is not always the key of a preset. */
function initialPreset(mode: KeyFormMode, { activePreset, baseUrl }: ApiKeyInitialValues): string {
  const presets = getPresetsForProvider(mode);
  if (activePreset === CUSTOM) return CUSTOM;
  const byUrl = getPresetForUrl(baseUrl ?? '', presets);
  if (byUrl !== CUSTOM) return byUrl;
  if (!activePreset) return baseUrl ? CUSTOM : getDefaultPreset(mode);
  const isNamed = (key: string) => key === activePreset || PI_AUTH_PROVIDER_ALIASES.get(key) === activePreset;
  return presets.find(({ key }) => isNamed(key))?.key ?? CUSTOM;
}

export function createKeyForm(mode: KeyFormMode, initial: ApiKeyInitialValues = {}): KeyForm {
  const activePreset = initialPreset(mode, initial);
  return {
    mode,
    activePreset,
    apiKey: initial.apiKey ?? '',
    baseUrl: initial.baseUrl || (findPreset(mode, activePreset)?.url ?? ''),
    modelText: initial.connectionDefaultModel ?? '',
    customApi: initial.customApi ?? (mode === 'anthropic' ? 'anthropic-messages' : 'openai-completions'),
    bedrockAuthMethod: initial.bedrockAuthMethod ?? 'iam_credentials',
    accessKeyId: '',
    secretAccessKey: '',
    sessionToken: '',
    awsRegion: initial.awsRegion ?? 'us-east-1',
  };
}

export const selectPreset = (form: KeyForm, key: string): KeyForm => ({
  ...form,
  activePreset: key,
  baseUrl: findPreset(form.mode, key)?.url ?? '',
  modelText: getPresetModels(form.mode, key),
});

export function changeBaseUrl(form: KeyForm, baseUrl: string): KeyForm {
  const matched = getPresetForUrl(baseUrl, getPresetsForProvider(form.mode));
  // A provider whose address must be typed keeps its routing meanwhile.
  const keepsPreset = matched === CUSTOM && findPreset(form.mode, form.activePreset)?.url === '';
  const activePreset = keepsPreset ? form.activePreset : matched;
  const leavesAnthropic = form.activePreset === 'anthropic' && activePreset === CUSTOM;
  return {
    ...form,
    baseUrl,
    activePreset,
    customApi: leavesAnthropic ? 'anthropic-messages' : form.customApi,
    modelText: form.modelText.trim() ? form.modelText : getPresetModels(form.mode, activePreset),
  };
}
