/*
 * Tries out a key or a local model and saves the connection. The entered data is first compared
 * with the stored connection, if one is being edited, to settle the backend, the models to keep
 * and whether the stored key may still be used. A new key is tested before it is saved, while an
 * edit that relies on the stored key is saved first and tested by its slug. Each step throws on
 * failure, which ends the attempt there.
 */
import {
  connectionModelId,
  isLoopbackBaseUrl,
  serverOfConnection,
  type LlmConnection,
} from '@velto/shared/config/llm/llm-connections';
import { i18n } from '@velto/shared/i18n/instance';
import { mayReceive } from '@velto/shared/utils/network/server-of';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { completeAddress, withoutAddedPath } from '../api-key/submit-helpers.ts';
import type { ApiKeyMethod, ApiKeySubmitData, LocalModelSubmitData } from '../records.ts';
import { saveConnection, type Attempt } from './attempt.ts';

/**
 * Saves nothing, and tries only the first model. A custom endpoint is tested through `pi` even
 * when the method is Anthropic's, as happens with a local model.
 */
async function testKey(method: ApiKeyMethod, data: ApiKeySubmitData): Promise<void> {
  const { apiKey, baseUrl, piAuthProvider, customEndpoint, models } = data;
  const result = await desktopApi().testLlmConnectionSetup({
    provider: customEndpoint || method === 'pi_api_key' ? 'pi' : 'anthropic',
    apiKey,
    baseUrl,
    piAuthProvider,
    customEndpoint,
    model: models?.[0],
  });
  throwIfRefused(result, 'onboarding.errors.testFailed');
}

/** A stored key may only ever go to the server that it was given for. */
const isSameServer = (stored: LlmConnection, data: ApiKeySubmitData): boolean =>
  mayReceive([serverOfConnection({ ...data, providerType: stored.providerType })], [serverOfConnection(stored)]);

/** Claude's own backend serves Anthropic's keys, and goes on serving a connection that reaches it through a gateway. */
function staysWithClaude(data: ApiKeySubmitData, stored: LlmConnection | undefined): boolean {
  // With no stored connection, only Anthropic's own address goes to Claude's backend; a new
  // gateway does not.
  if (!stored) return data.piAuthProvider === 'anthropic' && !data.baseUrl;
  const speaksAnthropic = data.customEndpoint?.api === 'anthropic-messages';
  return stored.providerType === 'anthropic' && speaksAnthropic && isSameServer(stored, data);
}

/** Anthropic's own list is asked for, while a gateway has what the user names. */
const forClaude = ({ apiKey, baseUrl, models, connectionDefaultModel }: ApiKeySubmitData): ApiKeySubmitData =>
  baseUrl ? { apiKey, baseUrl, models, connectionDefaultModel } : { apiKey };

/** The form knows only ids; an edit must not undo what is noted about each model, nor a new key the default one. */
function keptModels(stored: LlmConnection | undefined, data: ApiKeySubmitData) {
  // For another server the notes on the old models mean nothing, so the form's own values stand.
  if (!stored?.models || !isSameServer(stored, data)) return {};
  // The order counts: `m, n` turned into `n, m` is a change. A form without models is untouched
  // only if it has no address either.
  const isUntouched = data.models ? data.models.join() === stored.models.map(connectionModelId).join() : !data.baseUrl;
  if (isUntouched) return { models: stored.models, connectionDefaultModel: stored.defaultModel };
  const known = new Map(stored.models.map((model) => [connectionModelId(model), model]));
  return data.models ? { models: data.models.map((id) => known.get(id) ?? id) } : {};
}

export async function connectWithKey(attempt: Attempt, chosen: ApiKeyMethod, entered: ApiKeySubmitData): Promise<void> {
  const api = desktopApi();
  // A new connection has nothing to compare with, so the list isn't fetched and `stored` stays
  // undefined.
  const connections = attempt.editingSlug ? await api.listLlmConnectionsWithStatus() : [];
  const stored = connections.find(({ slug }) => slug === attempt.editingSlug);
  const isClaude = staysWithClaude(entered, stored);
  const method = isClaude ? 'anthropic_api_key' : chosen;
  const data: ApiKeySubmitData = isClaude ? forClaude(entered) : entered;
  // The key is split off so that it reaches the save only as `credential` in the last step. On the
  // other two ways `credential` stays undefined.
  const { apiKey, ...fields } = data;
  // The kept models come last because they must win over the bare ids from the form.
  const options = { ...fields, ...keptModels(stored, data) };

  // This way has no `apiKey`, so it must branch off before the check that demands one. It is saved
  // without a trial.
  if (data.bedrockAuthMethod) return saveConnection(attempt, method, options);
  if (!apiKey && stored && isSameServer(stored, data)) {
    await saveConnection(attempt, method, options);
    return throwIfRefused(await api.testLlmConnection(stored.slug), 'onboarding.errors.testFailed');
  }
  // Whoever gets here without a key has a new connection or has changed the server. Only an
  // address on this machine may go on.
  if (!apiKey && !isLoopbackBaseUrl(data.baseUrl)) {
    throw new Error(i18n.t(stored ? 'onboarding.errors.keyForNewServer' : 'onboarding.errors.keyRequired'));
  }
  await testKey(method, data);
  return saveConnection(attempt, method, { ...options, credential: apiKey || undefined });
}

export async function connectLocalModel(attempt: Attempt, { model, models, ...entered }: LocalModelSubmitData) {
  // The address is completed first, since the check below judges the host of a full URL. It also
  // comes before the trial, so nothing is sent to another machine.
  const baseUrl = withoutAddedPath(completeAddress(entered.baseUrl), 'anthropic-messages');
  if (!isLoopbackBaseUrl(baseUrl)) {
    throw new Error(i18n.t('onboarding.localModel.otherMachine', { name: i18n.t('onboarding.apiKey') }));
  }
  const endpoint = { baseUrl, models, customEndpoint: { api: 'anthropic-messages' as const } };
  await testKey('anthropic_api_key', { ...endpoint, apiKey: '', piAuthProvider: 'anthropic' });
  await saveConnection(attempt, 'anthropic_api_key', { ...endpoint, connectionDefaultModel: model });
}
