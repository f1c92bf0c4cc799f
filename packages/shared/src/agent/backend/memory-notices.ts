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

/** It counts as a compaction, since an accepted plan may wait for one. Its level says that it is none. */
export const NOTHING_COMPACTED: InfoEvent = { ...compacted('engine.notice.nothingToCompact'), level: 'info' };

export const MEMORY_CLEARED: InfoEvent = {
  type: 'info',
  ...tell({ message: say('engine.notice.memoryCleared') }),
  statusType: 'memory_cleared',
};
