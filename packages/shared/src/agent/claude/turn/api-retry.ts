/*
 * Turns the SDK's notice of a retry into a status event whose words depend on the HTTP status, and
 * picks out the refused key, for which a retry is no help.
 */
import { type EngineText, say, tell } from '../../../i18n/say.ts';
import type { AgentEvent } from '../../backend/events.ts';
import type { SDKMessage } from '../sdk-types.ts';

type ApiRetry = Extract<SDKMessage, { subtype: 'api_retry' }>;

/** The SDK would try the same key again for three minutes. */
export const isRefusedKey = (message: SDKMessage): boolean =>
  message.type === 'system' && message.subtype === 'api_retry' && message.error_status === 401;

function noticeOf({ error_status: status }: ApiRetry): EngineText {
  // Null means that no HTTP answer came at all; a 500 or 503, say, gets the general words at the
  // end.
  if (status === null) return say('engine.retry.unreachable');
  if (status === 429) return say('engine.retry.rateLimit');
  if (status === 529) return say('engine.retry.overloaded');
  return say('engine.retry.serverError');
}

export const retryStatus = (retry: ApiRetry): AgentEvent => ({
  type: 'status',
  ...tell({ message: noticeOf(retry) }),
  isRetry: true,
});
