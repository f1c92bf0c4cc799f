import { compact } from '@velto/shared/utils/compact';
import type { LlmConnectionUpdate } from '@velto/shared/config/llm/llm-connection-store';
import {
  classifyAnthropicCredential,
  connectionModelId,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  isAnthropicProvider,
  isCompatProvider,
  modelSetEquals,
  piAuthProviderDisplayName,
  type ConnectionModel,
  type CustomEndpointConfig,
  type LlmAuthType,
  type LlmConnection,
} from '@velto/shared/config/llm/llm-connections';
import {
  bedrockToBareId,
  deriveBedrockRegionPrefix,
  getProviderLabel,
  toBedrockNativeId,
} from '@velto/shared/config/models';
import { isMaskedCredential, type LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import { mayReceive } from '@velto/shared/utils/network/server-of';
import { engineError } from '@velto/shared/i18n/say';
import { resolveCustomEndpointSetup, validateModelList } from './setup-rules.ts';
import { createBuiltInConnection } from './templates.ts';

export interface SetupSituation {
  stored: LlmConnection | null;
  hasStoredKey: boolean;
  /** Whether a backend serves endpoints of other providers; without one, Claude's own backend takes them. */
  hasCompatBackend: boolean;
}

export interface SetupPlan {
  /** The connection as it will be. */
  connection: LlmConnection;
  /** What changes on a stored connection; null takes a field away. */
  updates: LlmConnectionUpdate;
  isNew: boolean;
}

/** The credential of a setup that is to be stored; windows send back the mask of one they don't know. */
export const newCredential = (setup: LlmConnectionSetup): string | undefined =>
  setup.credential && !isMaskedCredential(setup.credential) ? setup.credential : undefined;

/** Works out what a setup makes of a connection. Throws, with a text for the user, when it makes none. */
export function planSetup(setup: LlmConnectionSetup, situation: SetupSituation): SetupPlan {
  const baseUrl = setup.baseUrl?.trim() || undefined;
  const { stored, hasCompatBackend } = situation;
  const connection = stored ?? createBuiltInConnection(setup.slug, hasCompatBackend ? baseUrl : undefined);
  const updates: LlmConnectionUpdate = {
    ...baseUrlChanges(setup, connection, baseUrl, hasCompatBackend),
    ...(setup.defaultModel && { defaultModel: setup.defaultModel }),
    ...(setup.models && { models: setup.models }),
    ...(setup.modelSelectionMode && { modelSelectionMode: setup.modelSelectionMode }),
    ...(setup.awsRegion && { awsRegion: setup.awsRegion }),
  };
  // A new key or address alone leaves an own endpoint its protocol; a preset takes its place.
  const customEndpoint = setup.customEndpoint ?? (setup.piAuthProvider ? undefined : stored?.customEndpoint);
  if (baseUrl && customEndpoint && (hasCompatBackend || customEndpoint.api !== 'anthropic-messages')) {
    Object.assign(updates, endpointChanges(customEndpoint, baseUrl, newCredential(setup), situation));
  } else {
    Object.assign(updates, withoutEndpoint(setup, stored, updates), presetChanges(setup, updates, baseUrl));
  }
  if (stored && keepsName(stored, updates)) delete updates.name;
  if (setup.bedrockAuthMethod) updates.authType = setup.bedrockAuthMethod;
  else if (stored?.piAuthProvider === 'amazon-bedrock' && newCredential(setup)) updates.authType ??= 'api_key';
  Object.assign(updates, identityChanges(setup));
  if (!baseUrl && isAnthropicProvider(updates.providerType ?? connection.providerType)) {
    // An account's identity comes only with a sign-in, which replaces a key pasted earlier.
    const signedIn = setup.oauthIdentity ? 'oauth' : undefined;
    const authType = setup.anthropicAuthType ?? signedIn;
    if (authType) updates.authType = authType;
  }
  if ((updates.providerType ?? connection.providerType) === 'pi') writePiModelIds(setup, connection, updates);
  return finishPlan(setup, connection, updates, stored === null);
}

/** The user may have given it, as long as it is not that of another provider or server. */
const keepsName = (stored: LlmConnection, { providerType, piAuthProvider }: LlmConnectionUpdate): boolean =>
  (providerType ?? stored.providerType) === stored.providerType &&
  (piAuthProvider ?? stored.piAuthProvider) === stored.piAuthProvider &&
  !(stored.baseUrl && stored.name === getProviderLabel(stored.baseUrl));

/** Anthropic refuses an access token that is sent as a key, and people paste one where a key is asked for. */
function keyAuthType(credential: string | undefined, storedType: LlmAuthType): LlmAuthType {
  if (!credential) return storedType === 'bearer_token' ? 'bearer_token' : 'api_key';
  return classifyAnthropicCredential(credential) === 'oauth_bearer' ? 'bearer_token' : 'api_key';
}

function baseUrlChanges(
  setup: LlmConnectionSetup,
  connection: LlmConnection,
  baseUrl: string | undefined,
  hasCompatBackend: boolean,
): LlmConnectionUpdate {
  if (setup.baseUrl === undefined) return {};
  const { providerType, authType, customEndpoint } = connection;
  const isNewEndpoint = isCompatProvider(providerType) && !customEndpoint && Boolean(baseUrl);
  // Null, not absent: an absent field keeps the old address, and the new key would go there.
  if (!(isAnthropicProvider(providerType) || isNewEndpoint) || authType === 'oauth') {
    return { baseUrl: baseUrl ?? null };
  }
  if (!baseUrl) {
    return {
      baseUrl: null,
      providerType: 'anthropic',
      authType: keyAuthType(newCredential(setup), authType),
      models: getDefaultModelsForConnection('anthropic'),
      defaultModel: getDefaultModelForConnection('anthropic'),
    };
  }
  if (!hasCompatBackend) return { baseUrl };
  return {
    baseUrl,
    providerType: 'pi_compat',
    authType: 'api_key_with_endpoint',
    customEndpoint: { api: 'anthropic-messages' },
  };
}

function endpointChanges(
  customEndpoint: CustomEndpointConfig,
  baseUrl: string,
  credential: string | undefined,
  { stored, hasStoredKey }: SetupSituation,
): LlmConnectionUpdate {
  // An edit without a key keeps the stored one, but only for the server that it was given for.
  const keepsKey = hasStoredKey && stored?.baseUrl && mayReceive([baseUrl], [stored.baseUrl]);
  const resolved = resolveCustomEndpointSetup({
    baseUrl,
    credential: credential ?? (keepsKey ? 'stored' : undefined),
    customEndpointApi: customEndpoint.api,
  });
  return { name: getProviderLabel(baseUrl), customEndpoint, providerType: 'pi_compat', ...resolved };
}

function withoutEndpoint(
  setup: LlmConnectionSetup,
  stored: LlmConnection | null,
  updates: LlmConnectionUpdate,
): LlmConnectionUpdate {
  if (setup.baseUrl === undefined || !stored || updates.customEndpoint) return {};
  const becomesPreset = isCompatProvider(stored.providerType) && stored.authType !== 'oauth';
  return { customEndpoint: null, ...(becomesPreset && { providerType: 'pi', authType: 'api_key' }) };
}

function presetChanges(
  setup: LlmConnectionSetup,
  updates: LlmConnectionUpdate,
  baseUrl: string | undefined,
): LlmConnectionUpdate {
  const { piAuthProvider } = setup;
  if (!piAuthProvider) return {};
  const preset: LlmConnectionUpdate = { piAuthProvider, name: piAuthProviderDisplayName(piAuthProvider) };
  if (baseUrl || setup.models?.length) return preset;
  return {
    ...preset,
    models: getDefaultModelsForConnection('pi', piAuthProvider),
    defaultModel: getDefaultModelForConnection('pi', piAuthProvider),
    modelSelectionMode: updates.modelSelectionMode ?? 'automaticallySyncedFromProvider',
  };
}

function identityChanges({ oauthIdentity }: LlmConnectionSetup): LlmConnectionUpdate {
  if (!oauthIdentity?.account && !oauthIdentity?.organization) return {};
  const { account, organization } = oauthIdentity;
  return {
    oauthAccountUuid: account?.uuid,
    oauthAccountEmail: account?.emailAddress,
    oauthOrganizationUuid: organization?.uuid,
    oauthOrganizationName: organization?.name,
    oauthProfileVerifiedAt: Date.now(),
  };
}

/** The library's ids carry "pi/", and Bedrock serves Claude only through a profile of the region. */
function writePiModelIds(setup: LlmConnectionSetup, connection: LlmConnection, updates: LlmConnectionUpdate): void {
  const isBedrock = (updates.piAuthProvider ?? connection.piAuthProvider) === 'amazon-bedrock';
  const region = deriveBedrockRegionPrefix(setup.awsRegion ?? connection.awsRegion);
  const formerRegion = deriveBedrockRegionPrefix(connection.awsRegion);
  // An edit sends the stored models back. A global profile is served in the new region as well.
  const followRegion = (id: string) =>
    formerRegion && formerRegion !== 'global' ? id.replace(`${formerRegion}.anthropic.`, `${region}.anthropic.`) : id;
  const toPiId = (id: string) => {
    const bareId = id.replace(/^pi\//, '');
    return `pi/${isBedrock ? followRegion(toBedrockNativeId(bareId, region)) : bareId}`;
  };
  const rewrite = (model: ConnectionModel) =>
    typeof model === 'string' ? toPiId(model) : { ...model, id: toPiId(model.id) };
  if (updates.models) {
    // The library's list names each model once for every region.
    const byId = new Map(updates.models.map(rewrite).map((model) => [connectionModelId(model), model]));
    updates.models = isBedrock ? [...byId.values()] : updates.models.map(rewrite);
  }
  if (!updates.defaultModel) return;
  // The library's first choice is the profile of some region, which no other region serves.
  const isLibrarysChoice = isBedrock && !setup.defaultModel;
  const id = updates.defaultModel.replace(/^pi\//, '');
  updates.defaultModel = toPiId(isLibrarysChoice ? bedrockToBareId(id) : id);
}

const idsOf = ({ models }: Pick<LlmConnectionSetup, 'models'>) => (models ?? []).map(connectionModelId);

function finishPlan(
  setup: LlmConnectionSetup,
  current: LlmConnection,
  updates: LlmConnectionUpdate,
  isNew: boolean,
): SetupPlan {
  let connection = applyUpdates(current, updates);
  const complete = (more: LlmConnectionUpdate) => {
    Object.assign(updates, more);
    connection = applyUpdates(connection, more);
  };
  const namesModels = Boolean(setup.models?.length) && !modelSetEquals(idsOf(setup), idsOf(current));
  const needsMode = !updates.modelSelectionMode && (namesModels || !connection.modelSelectionMode);
  if (connection.providerType === 'pi' && connection.piAuthProvider && needsMode) {
    complete({ modelSelectionMode: setup.models?.length ? 'userDefined3Tier' : 'automaticallySyncedFromProvider' });
  }
  if (updates.models?.length) {
    // A template's default belongs to the template's own list.
    const isChosen = !isNew || Boolean(updates.defaultModel);
    const check = validateModelList(updates.models, isChosen ? connection.defaultModel : undefined);
    if (!check.valid) throw new Error(check.error);
    if (check.resolvedDefaultModel) complete({ defaultModel: check.resolvedDefaultModel });
  }
  if (isCompatProvider(connection.providerType) && !connection.defaultModel) {
    throw engineError('engine.setup.defaultModel');
  }
  return { connection, updates, isNew };
}

function applyUpdates(connection: LlmConnection, updates: LlmConnectionUpdate): LlmConnection {
  const merged = { ...connection, ...compact(updates) };
  return Object.fromEntries(Object.entries(merged).filter(([, value]) => value != null)) as unknown as LlmConnection;
}
