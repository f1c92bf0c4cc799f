import type { AgentEvent } from '../../backend/events.ts';
import type { SDKMessage } from '../sdk-types.ts';

type ApiRetry = Extract<SDKMessage, { subtype: 'api_retry' }>;

/** The SDK would try the same key again for three minutes. */
export const isRefusedKey = (message: SDKMessage): boolean =>
  message.type === 'system' && message.subtype === 'api_retry' && message.error_status === 401;

function reasonOf({ error_status: status }: ApiRetry): string {
  if (status === null) return 'The model cannot be reached, trying again...';
  if (status === 429) return 'Rate limit reached, trying again...';
  if (status === 529) return 'The model is overloaded, trying again...';
  return "The model's server reported an error, trying again...";
}

export const retryStatus = (retry: ApiRetry): AgentEvent => ({
  type: 'status',
  message: reasonOf(retry),
  isRetry: true,
});
