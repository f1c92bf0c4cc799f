import type { ChatGroupingMode } from '../../atoms/sessions/session-list.ts';
import type { SessionMeta } from '../../atoms/sessions/session-meta.ts';
import { dayKey } from '../../lib/dates.ts';
import { getSessionStatus } from '../../lib/sessions/display/session-state.ts';

export const NO_PLACE = '__none__';
export const ARCHIVED_GROUP = 'archived';

export interface SessionGroup {
  /** Also names the group among the collapsed ones in the browser's store. */
  key: string;
  /** The day, or the id of the status, project or folder. */
  id: string;
  sessions: SessionMeta[];
}

/** Neighbours in a sorted list mostly share their day, and finding a day is slow. */
function createDayFinder(): (session: SessionMeta) => string {
  let day = { key: '', start: Infinity, latest: 0 };
  return ({ lastMessageAt: time = 0 }) => {
    if (time < day.start || time > day.latest) {
      const key = dayKey(time);
      day = { key, start: Date.parse(key), latest: time };
    }
    return day.key;
  };
}

function createIdFinder(mode: ChatGroupingMode, known: ReadonlySet<string>): (session: SessionMeta) => string {
  const place = (id?: string) => (id !== undefined && known.has(id) ? id : NO_PLACE);
  switch (mode) {
    case 'status':
      return getSessionStatus;
    case 'unread':
      return ({ hasUnread }) => (hasUnread ? 'yes' : 'no');
    case 'project':
      return ({ projectId }) => place(projectId);
    case 'folder':
      return ({ folderId }) => place(folderId);
    default:
      return createDayFinder();
  }
}

/** Takes sessions newest first, and the ids of the workspace's statuses, projects or folders in their order. */
export function groupSessions(
  sessions: readonly SessionMeta[],
  mode: ChatGroupingMode,
  ids: readonly string[],
): SessionGroup[] {
  const members = Map.groupBy(sessions, createIdFinder(mode, new Set(ids)));
  const order = new Set([...(mode === 'unread' ? ['yes'] : ids), ...members.keys()]);
  // Empty folders, and the place outside them, are where rows are dropped.
  const keepsEmpty = mode === 'folder' && ids.length > 0;
  if (keepsEmpty) order.add(NO_PLACE);
  return [...order]
    .filter((id) => keepsEmpty || members.has(id))
    .map((id) => ({ key: mode === 'date' ? id : `${mode}-${id}`, id, sessions: members.get(id) ?? [] }));
}
