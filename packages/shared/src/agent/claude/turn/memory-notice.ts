import type { InfoEvent } from '../../backend/events.ts';
import { compacted, MEMORY_CLEARED } from '../../backend/memory-notices.ts';
import type { SDKMessage } from '../sdk-types.ts';

/** What has become of the agent's memory. It stays so, also when the turn was stopped. */
export function memoryNotice(message: SDKMessage): InfoEvent | undefined {
  if (message.type === 'conversation_reset') return MEMORY_CLEARED;
  const isCompacted = message.type === 'system' && message.subtype === 'compact_boundary';
  return isCompacted ? compacted('engine.notice.compacted') : undefined;
}
