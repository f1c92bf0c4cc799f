import { pickFirstSessions } from '@velto/shared/protocol/first-sessions';
import type { Session } from '@velto/shared/protocol/sessions';
import type { ManagedSession } from '../types.ts';
import { supportsBranching } from './backend-context.ts';
import { withStreamingReply } from './history.ts';
import type { SessionRecords } from './records.ts';
import { managedToSession } from './session-record.ts';

/** Sessions as clients get them. */

export const toSession = (session: ManagedSession, overrides?: Partial<Session>): Session =>
  managedToSession(session, supportsBranching(session), overrides);

export async function getWithMessages(
  { sessions, history, events }: SessionRecords,
  sessionId: string,
): Promise<Session | null> {
  const managed = sessions.get(sessionId);
  if (managed) await history.readAhead(managed);
  // What still waits to be pushed would come once more after an answer that holds it.
  await events.allTold(sessionId);
  const session = sessions.get(sessionId);
  if (!session) return null;
  history.ensureLoaded(session);
  events.flushDelta(sessionId, session.workspace.id);
  return toSession(session, { messages: withStreamingReply(session) });
}

/** With about the last `count` messages. A turn that is cut in two would be drawn as another one. */
export async function getWithEnd(engine: SessionRecords, sessionId: string, count: number): Promise<Session | null> {
  const managed = engine.sessions.get(sessionId);
  const end = managed && (await engine.history.peekAtEnd(managed));
  const session = end ? toSession(managed, { messages: end }) : await getWithMessages(engine, sessionId);
  if (!session) return null;
  const { messages } = session;
  const start = messages.findLastIndex(({ role }, index) => role === 'user' && index <= messages.length - count);
  return { ...session, messages: messages.slice(Math.max(start, 0)) };
}

/** With `openIds`, only what a starting window needs first. */
export function listSessions(
  { sessions }: SessionRecords,
  workspaceId?: string,
  openIds?: readonly string[],
): Session[] {
  // The backend hangs on the settings files; reading them for each of thousands of sessions takes seconds.
  const known = new Map<string, boolean>();
  const canBranch = (session: ManagedSession) => {
    const key = `${session.workspace.id} ${session.llmConnection ?? ''}`;
    const can = known.get(key) ?? supportsBranching(session);
    known.set(key, can);
    return can;
  };
  const all = [...sessions.values()].filter(
    ({ workspace }) => workspaceId === undefined || workspace.id === workspaceId,
  );
  return (openIds ? pickFirstSessions(all, openIds) : all).map((session) =>
    managedToSession(session, canBranch(session)),
  );
}
