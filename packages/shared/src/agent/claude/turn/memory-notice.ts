import type { AgentEventOf } from '../../backend/events.ts';
import { CONVERSATION_CLEARED } from '../../../sessions/command-notices.ts';
import type { SDKMessage } from '../sdk-types.ts';

/** What has become of the agent's memory. It stays so, also when the turn was stopped. */
export function memoryNotice(message: SDKMessage): AgentEventOf<'info'> | undefined {
  if (message.type === 'conversation_reset') return { type: 'info', message: CONVERSATION_CLEARED };
  const isCompacted = message.type === 'system' && message.subtype === 'compact_boundary';
  return isCompacted ? { type: 'info', message: 'Compacted Conversation' } : undefined;
}
