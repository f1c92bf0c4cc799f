import type { CustomEndpointApi } from '@velto/shared/config/llm/llm-connections';
import type { ApiKeySubmitData } from '../records.ts';
import type { KeyForm } from './key-form.ts';
import {
  BEDROCK,
  CUSTOM,
  findPreset,
  getDefaultPreset,
  OPENAI_COMPAT_CUSTOM_URL_PRESETS,
  PI_AUTH_PROVIDER_ALIASES,
  REGIONAL_PRESETS,
} from './presets.ts';
import type { Tiers } from './tier-models.ts';

export interface FormProblem {
  field: 'modelText' | 'baseUrl' | 'accessKeyId' | 'secretAccessKey';
  messageKey: string;
}

export const parseModelList = (text: string): string[] =>
  text
    .split(',')
    .map((model) => model.trim())
    .filter(Boolean);

/** A scheme is easily left out, and "localhost:11434" would then name one itself. */
export function completeAddress(text: string): string {
  const address = text.trim();
  if (!address || address.includes('://')) return address;
  return `${/^(localhost|\[|[\d.]+([:/]|$))/.test(address) ? 'http' : 'https'}://${address}`;
}

const ADDED_PATHS: Readonly<Record<CustomEndpointApi, RegExp>> = {
  'anthropic-messages': /\/v1(?:\/messages)?\/*$/,
  'openai-completions': /\/chat\/completions\/*$/,
  'openai-responses': /\/responses\/*$/,
};

/** The protocol adds the end of the path itself, and many servers state their address with it. */
export const withoutAddedPath = (address: string, api: CustomEndpointApi): string =>
  address.replace(ADDED_PATHS[api], '');

export const resolvePiAuthProviderForSubmit = (preset: string): string =>
  PI_AUTH_PROVIDER_ALIASES.get(preset) ?? preset;

export const isEndpointPreset = (key: string): boolean => key === CUSTOM || OPENAI_COMPAT_CUSTOM_URL_PRESETS.has(key);

/** The backend then goes to the address that it knows itself, whose path may differ from the one shown. */
function isProvidersOwnAddress({ mode, activePreset, baseUrl }: KeyForm): boolean {
  if (isEndpointPreset(activePreset) || REGIONAL_PRESETS.has(activePreset)) return false;
  const isKnown = mode === 'pi_api_key' || activePreset === getDefaultPreset(mode);
  return isKnown && baseUrl.trim() === findPreset(mode, activePreset)?.url;
}

/** The default provider's models are found by asking with the key. */
export const asksForModels = (form: KeyForm): boolean =>
  form.activePreset !== getDefaultPreset(form.mode) || !isProvidersOwnAddress(form);

function resolveCustomEndpointPayload({ activePreset, customApi }: KeyForm) {
  const api: CustomEndpointApi = activePreset === CUSTOM ? customApi : 'openai-completions';
  return { customEndpoint: { api }, piAuthProvider: api === 'anthropic-messages' ? 'anthropic' : 'openai' };
}

const withModels = (models: string[]) => (models.length > 0 ? { models, connectionDefaultModel: models[0] } : {});

function submitBedrock(form: KeyForm): ApiKeySubmitData | FormProblem {
  const { bedrockAuthMethod } = form;
  const accessKeyId = form.accessKeyId.trim();
  const secretAccessKey = form.secretAccessKey.trim();
  const sessionToken = form.sessionToken.trim();
  const data = {
    apiKey: '',
    piAuthProvider: BEDROCK,
    bedrockAuthMethod,
    awsRegion: form.awsRegion.trim() || 'us-east-1',
    ...withModels(parseModelList(form.modelText)),
  };
  if (bedrockAuthMethod === 'environment') return data;
  if (!accessKeyId) return { field: 'accessKeyId', messageKey: 'apiSetup.accessKeyIdRequired' };
  if (!secretAccessKey) return { field: 'secretAccessKey', messageKey: 'apiSetup.secretAccessKeyRequired' };
  return { ...data, iamCredentials: { accessKeyId, secretAccessKey, ...(sessionToken && { sessionToken }) } };
}

/** What the form hands over, or why it can't. `tiers` stand in place of the typed models. */
export function submitKeyForm(form: KeyForm, tiers?: Tiers): ApiKeySubmitData | FormProblem {
  const { mode, activePreset } = form;
  if (activePreset === BEDROCK) return submitBedrock(form);
  const isComplete = form.baseUrl.trim() || !asksForModels(form);
  if (!isComplete) return { field: 'baseUrl', messageKey: 'onboarding.localModel.endpointRequired' };
  const address = isProvidersOwnAddress(form) ? undefined : completeAddress(form.baseUrl);
  const endpoint = isEndpointPreset(activePreset) ? resolveCustomEndpointPayload(form) : undefined;
  const baseUrl = address && endpoint ? withoutAddedPath(address, endpoint.customEndpoint.api) : address;
  const models = tiers ?? (asksForModels(form) ? parseModelList(form.modelText) : []);
  if (baseUrl && models.length === 0) return { field: 'modelText', messageKey: 'apiSetup.modelRequired' };
  return {
    apiKey: form.apiKey.trim(),
    baseUrl,
    ...withModels(models),
    ...(mode === 'pi_api_key' && {
      piAuthProvider: resolvePiAuthProviderForSubmit(activePreset),
      modelSelectionMode: models.length > 0 ? 'userDefined3Tier' : 'automaticallySyncedFromProvider',
    }),
    ...endpoint,
  };
}
