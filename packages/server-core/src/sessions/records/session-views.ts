import { isOpenRequest, namesChat, settlesRequest, STANDING_ROLES } from '@velto/core/message-rules';
import { previewOf } from '@velto/shared/sessions/format/preview';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { pickSessionFields } from '@velto/shared/sessions/types';
import type { Session, ActiveSessionInfo } from '@velto/shared/protocol/sessions';
import { pickFirstSessions } from '@velto/shared/protocol/first-sessions';
import type { ManagedSession } from '../types.ts';
import { supportsBranching } from './backend-context.ts';
import { withStreamingReply } from './history.ts';
import type { SessionRecords } from './records.ts';

/** The session as clients get it; lists carry no messages. */
export function managedToSession(
  session: ManagedSession,
  supportsBranching: boolean,
  overrides: Partial<Session> = {},
): Session {
  const { id, workspace, isProcessing, lastMessageAt, preview, tokenUsage, planCount } = session;
  // Spreading records of so many shapes takes several times as long, and a list has thousands.
  return Object.assign(
    pickSessionFields(session),
    summaryOf(session),
    {
      id,
      preview: preview ?? previewOf(session.messages.find((one) => one.role === 'user' && namesChat(one))?.content),
      tokenUsage,
      planCount,
      lastMessageAt,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      messages: [],
      isProcessing,
      currentStatus: session.currentStatus,
      isAsyncOperationOngoing: session.isAsyncOperationOngoing || undefined,
      sessionFolderPath: getSessionPath(workspace.rootPath, id),
      supportsBranching,
    },
    overrides,
  );
}

/** The figures of the file's header, or those of the messages once they are in memory. */
function summaryOf(
  session: ManagedSession,
): Pick<Session, 'messageCount' | 'lastMessageRole' | 'lastFinalMessageId' | 'awaitsUser'> {
  const { messages, messagesLoaded, messageCount, lastMessageRole, lastFinalMessageId, awaitsUser } = session;
  if (!messagesLoaded) return { messageCount, lastMessageRole, lastFinalMessageId, awaitsUser };
  const final = messages.findLast(({ role, isIntermediate }) => role === 'assistant' && !isIntermediate);
  const asked = messages.findLast(({ role, content }) => settlesRequest(role, content));
  return {
    messageCount: messages.length,
    lastMessageRole: messages.findLast(({ role }) => STANDING_ROLES.has(role))?.role,
    lastFinalMessageId: final?.id,
    awaitsUser: isOpenRequest(asked) || undefined,
  };
}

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

/** The sessions that work right now. */
export function activeSessionsInfo(sessions: Iterable<ManagedSession>): ActiveSessionInfo[] {
  return [...sessions]
    .filter(({ isProcessing }) => isProcessing)
    .map(({ id, workspace, name, stopRequested, triggeredBy, lastMessageAt }) => ({
      sessionId: id,
      workspaceId: workspace.id,
      workspaceName: workspace.name,
      title: name || undefined,
      status: stopRequested ? 'idle' : 'processing',
      triggeredBy: triggeredBy && {
        automationName: triggeredBy.automationName || 'Unknown',
        timestamp: triggeredBy.timestamp ?? 0,
        ...(triggeredBy.depth === undefined ? {} : { depth: triggeredBy.depth }),
      },
      createdAt: lastMessageAt,
    }));
}

/** Where the chats of a workspace work: any folder that their users have chosen. */
export function workingFoldersOf(sessions: Iterable<ManagedSession>, workspaceId: string): string[] {
  const folders = new Set<string>();
  for (const { workspace, workingDirectory } of sessions) {
    if (workingDirectory && workspace.id === workspaceId) folders.add(workingDirectory);
  }
  return [...folders];
}
