import { isOpenRequest, settlesRequest, STANDING_ROLES } from '@velto/core/message-rules';
import { previewOf } from '@velto/shared/sessions/format/preview';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { pickSessionFields } from '@velto/shared/sessions/types';
import type { Session } from '@velto/shared/protocol/sessions';
import type { ManagedSession } from '../types.ts';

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
      preview: preview ?? previewOf(session.messages.find(({ role }) => role === 'user')?.content),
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
