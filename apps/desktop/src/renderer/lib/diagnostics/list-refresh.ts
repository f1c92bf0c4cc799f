/**
 * Condenses session lists into figures for a log. Counts cover the whole list while ids stop at
 * MAX_IDS: 30 sessions give count 30, 25 ids and `truncated` true.
 */
const MAX_IDS = 25;

interface ListedSession {
  id: string;
  workspaceId?: string;
}

function summarizeIds(sessions: readonly ListedSession[]) {
  const ids = sessions.slice(0, MAX_IDS).map(({ id }) => id);
  return { count: sessions.length, ids, truncated: sessions.length > MAX_IDS };
}

export function summarizeSessions(sessions: readonly ListedSession[]) {
  // An empty workspace id is grouped with the absent ones.
  const groups = Map.groupBy(sessions, ({ workspaceId }) => workspaceId || '(missing)');
  const workspaces = Object.fromEntries([...groups].map(([id, members]) => [id, members.length]));
  return { ...summarizeIds(sessions), workspaces };
}

/**
 * Compares by id alone, so a session that only changed its workspace is neither missing nor added;
 * just the counts per workspace show it.
 */
function except(sessions: readonly ListedSession[], others: readonly ListedSession[]): ListedSession[] {
  const otherIds = new Set(others.map(({ id }) => id));
  return sessions.filter(({ id }) => !otherIds.has(id));
}

/** What it takes to tell from a log why chats came or went. */
export const compareSessionLists = (before: readonly ListedSession[], returned: readonly ListedSession[]) => ({
  before: summarizeSessions(before),
  returned: summarizeSessions(returned),
  missing: summarizeIds(except(before, returned)),
  added: summarizeIds(except(returned, before)),
});
