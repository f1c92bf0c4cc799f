import type { SessionFilter } from '../../../shared/navigation-state.ts';
import type { SessionMeta } from '../../atoms/session-meta.ts';

const labelIdOf = (entry: string): string => entry.split('::', 1)[0] ?? entry;

/** Whether the sessions list shows a session under a filter. Hidden ones never appear. */
export function matchesSessionFilter(session: SessionMeta, filter: SessionFilter): boolean {
  if (session.hidden) return false;
  if (filter.kind === 'archived') return session.isArchived === true;
  if (session.isArchived) return false;
  switch (filter.kind) {
    case 'flagged':
      return session.isFlagged === true;
    case 'state':
      return (session.sessionStatus || 'todo') === filter.stateId;
    case 'label': {
      const labels = session.labels ?? [];
      return filter.labelId === '__all__'
        ? labels.length > 0
        : labels.some((entry) => labelIdOf(entry) === filter.labelId);
    }
    default:
      return true;
  }
}
