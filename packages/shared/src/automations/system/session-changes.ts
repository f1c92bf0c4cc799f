import type { AgentWords } from '../../permissions/reach.ts';
import type { AppEvent } from '../constants.ts';

export interface SessionMetadataSnapshot {
  permissionMode?: string;
  labels?: string[];
  isFlagged?: boolean;
  sessionStatus?: string;
  sessionName?: string;
  agentWords?: AgentWords;
  folder?: string;
}

interface SessionChange {
  event: AppEvent;
  fields: Record<string, unknown>;
}

/**
 * The events that lie between two states of a session, in the order in which they are raised. A new one has no state
 * before.
 */
export function diffSessionMetadata(
  known: SessionMetadataSnapshot | undefined,
  after: SessionMetadataSnapshot,
): SessionChange[] {
  const before = known ?? {};
  const oldLabels = new Set(before.labels);
  const labels = new Set(after.labels);
  const changes: SessionChange[] = [];
  const raise = (event: AppEvent, fields: object) =>
    changes.push({ event, fields: { labels: [...labels], ...fields } });

  if (before.permissionMode !== after.permissionMode) {
    raise('PermissionModeChange', { oldMode: before.permissionMode ?? '', newMode: after.permissionMode ?? '' });
  }
  for (const label of labels) if (!oldLabels.has(label)) raise('LabelAdd', { label });
  for (const label of oldLabels) if (!labels.has(label)) raise('LabelRemove', { label });
  const isFlagged = after.isFlagged ?? false;
  if ((before.isFlagged ?? false) !== isFlagged) raise('FlagChange', { isFlagged });
  // Until somebody sets a status, everybody sees this one.
  const unset = known ? 'todo' : '';
  const oldState = before.sessionStatus || unset;
  const newState = after.sessionStatus || unset;
  if (oldState !== newState) raise('SessionStatusChange', { oldState, newState });
  return changes;
}
