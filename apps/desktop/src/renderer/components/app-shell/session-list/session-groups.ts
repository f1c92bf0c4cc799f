import type { SessionMeta } from '../../../atoms/session-meta.ts';
import { dayKey } from '../../../lib/dates.ts';

export interface SessionGroup {
  key: string;
  /** Of the group's first session, to name its day by. */
  time: number;
  sessions: SessionMeta[];
}

/** Takes sessions in their order, newest first. */
export function groupSessionsByDay(sessions: SessionMeta[]): SessionGroup[] {
  const groups: SessionGroup[] = [];
  for (const session of sessions) {
    const time = session.lastMessageAt ?? 0;
    const key = dayKey(time);
    const last = groups.at(-1);
    if (last?.key === key) last.sessions.push(session);
    else groups.push({ key, time, sessions: [session] });
  }
  return groups;
}
