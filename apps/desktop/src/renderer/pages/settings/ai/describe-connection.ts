/*
 * Turns AI connections, their models and the thinking levels into the text and menu options that
 * the settings show. A connection is first reduced to a provider label. The one-line description
 * joins that label with the host it talks to and a note when it is not signed in, while the
 * connection menu uses the label alone. Texts are translated when a function is called, so a
 * result kept across a language change stays in the old language.
 */
import { isAnthropicProvider, type LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { getPiProviderLabel } from '@velto/shared/config/models/models-providers';
import { THINKING_LEVELS } from '@velto/shared/config/models/thinking';
import { i18n } from '@velto/shared/i18n/instance';
import type { SettingsMenuSelectOption } from '../../../components/settings/index.ts';
import { modelsOf, namesWithin } from '../../../lib/providers/model-catalog.ts';

type Connection = LlmConnectionWithStatus;

/**
 * Empty strings go as well as false and null, so ['OpenAI API', false, ''] gives 'OpenAI API'
 * without a stray separator.
 */
export const joinParts = (parts: (string | false | null | undefined)[]): string => parts.filter(Boolean).join(' · ');

function describeProvider(connection: Connection): string {
  const { providerType, authType, piAuthProvider, baseUrl, customEndpoint } = connection;
  if (providerType === 'cursor') return i18n.t('settings.ai.cursorAgent');
  if (providerType === 'pi_compat') {
    // Either sign is enough for Anthropic; whatever is left counts as OpenAI.
    const speaksAnthropic = customEndpoint?.api === 'anthropic-messages' || piAuthProvider === 'anthropic';
    const name = speaksAnthropic ? 'Anthropic' : 'OpenAI';
    return baseUrl?.toLowerCase().includes('manifest.build') ? 'Manifest' : i18n.t('apiSetup.compatibleWith', { name });
  }
  const name = isAnthropicProvider(providerType) ? 'Anthropic' : (getPiProviderLabel(piAuthProvider) ?? '');
  // Without a known label the name is empty, and the trim turns ' API' into 'API'.
  return (authType === 'oauth' ? i18n.t('settings.ai.subscription', { name }) : `${name} API`).trim();
}

/** `providerUrl` is where a connection without an address of its own goes. */
export function describeConnection(connection: Connection, providerUrl?: string | null): string {
  const { providerType, authType, baseUrl, isAuthenticated } = connection;
  // An empty baseUrl falls through to the default as well, hence || and not ??.
  const endpoint = baseUrl || (isAnthropicProvider(providerType) ? 'https://api.anthropic.com' : providerUrl);
  return joinParts([
    describeProvider(connection),
    authType !== 'oauth' && endpoint && (URL.parse(endpoint)?.host || endpoint),
    !isAuthenticated && i18n.t('settings.ai.notAuthenticated'),
  ]);
}

/** Two sign-ins of one person in one organisation share their limits. */
export const isDuplicateAccount = (connection: Connection, all: readonly Connection[]): boolean =>
  Boolean(connection.oauthAccountUuid) &&
  all.some(
    (other) =>
      other.slug !== connection.slug &&
      other.oauthAccountUuid === connection.oauthAccountUuid &&
      other.oauthOrganizationUuid === connection.oauthOrganizationUuid,
  );

export const getConnectionOptions = (connections: readonly Connection[]): SettingsMenuSelectOption[] =>
  connections.map((one) => ({ value: one.slug, label: one.name, description: describeProvider(one) }));

/**
 * No connection gives an empty menu. A model is either a bare id, whose label is looked up, or an
 * object that brings its own name.
 */
export function getModelOptionsForConnection(connection: Connection | undefined): SettingsMenuSelectOption[] {
  const models = connection ? modelsOf(connection) : [];
  const nameOf = namesWithin(models);
  return models.map((model) => {
    if (typeof model === 'string') return { value: model, label: nameOf(model) };
    const { id, name, description, descriptionKey } = model;
    return { value: id, label: name, description: descriptionKey ? i18n.t(descriptionKey) : description };
  });
}

export const getThinkingOptions = () =>
  THINKING_LEVELS.map(({ id, nameKey, descriptionKey }) => ({
    value: id,
    label: i18n.t(nameKey),
    description: i18n.t(descriptionKey),
  }));
