/** A starting window is sent exactly this many sessions of a very long list, and asks for all once it is drawn. */
export const FIRST_SESSIONS = 300;

/** A shorter list is on the screen before a second request would pay. */
const VERY_LONG_LIST = 2000;

interface Listed {
  id: string;
  lastMessageAt?: number;
  hidden?: boolean;
  isArchived?: boolean;
}

/** The sessions that the window is going to open, and then those at the top of its list. */
export function pickFirstSessions<Session extends Listed>(sessions: Session[], openIds: readonly string[]): Session[] {
  if (sessions.length <= VERY_LONG_LIST) return sessions;
  const rank = ({ id, hidden, isArchived, lastMessageAt = 0 }: Session) => {
    if (openIds.includes(id)) return Number.MAX_SAFE_INTEGER;
    return hidden || isArchived ? 0 : lastMessageAt;
  };
  return sessions.toSorted((a, b) => rank(b) - rank(a)).slice(0, FIRST_SESSIONS);
}
