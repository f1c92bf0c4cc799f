import { say, tell } from '../../i18n/say.ts';
import type { AgentEvent, InfoEvent } from './events.ts';

export const COMPACTING: AgentEvent = {
  type: 'status',
  ...tell({ message: say('engine.notice.compacting') }),
  statusType: 'compacting',
};

export const compacted = (...text: Parameters<typeof say>): InfoEvent => ({
  type: 'info',
  ...tell({ message: say(...text) }),
  statusType: 'compaction_complete',
});

export const MEMORY_CLEARED: InfoEvent = {
  type: 'info',
  ...tell({ message: say('engine.notice.memoryCleared') }),
  statusType: 'memory_cleared',
};
