/*
 * Adds an action that opens the provider's account page to errors about an unpaid or used-up
 * account. Errors that do not qualify come back unchanged, as the same object.
 */
import { isUsedUp } from '@velto/shared/agent/errors';
import { getProviderMetadata } from '@velto/shared/agent/errors/provider-metadata';
import type { TypedError } from '@velto/shared/agent/errors/typed-error';
import type { LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { say, tell } from '@velto/shared/i18n/say';

type Connection = Pick<LlmConnection, 'authType' | 'baseUrl' | 'providerType' | 'piAuthProvider'>;

/**
 * A rate limit alone passes with time; it counts as unpaid when the original text says that the
 * quota is used up.
 */
const isUnpaid = ({ code, originalError = '' }: TypedError): boolean =>
  code === 'billing_error' || (code === 'rate_limited' && isUsedUp(originalError));

/** Another key mends no empty account. Of a server that its user has named we know no such page. */
export function withAccountPage(error: TypedError, connection: Connection | null | undefined): TypedError {
  if (!connection || connection.baseUrl || connection.authType !== 'api_key' || !isUnpaid(error)) return error;
  const provider = getProviderMetadata(connection.providerType, connection.piAuthProvider);
  if (!provider) return error;
  const label = say('engine.action.accountPage', { name: provider.name });
  // `tell` returns `said` beside the action's own fields; it belongs to the error, where it joins
  // the entries already there.
  const { said, ...page } = tell({ key: 'a', label, action: 'open_url' as const, url: provider.dashboardUrl });
  return { ...error, actions: [...error.actions, page], said: { ...error.said, ...said } };
}
