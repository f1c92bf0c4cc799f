import type { Message } from '@velto/core/index';
import type { Session } from '../../shared/types.ts';
import {
  appendMessage,
  mapMessages,
  quiet,
  saysTheSame,
  sendFailureId,
  settleOpenTools,
  updateMessageAt,
} from './helpers.ts';
import type { AgentEventOf, ProcessResult, SessionState } from './types.ts';

/**
 * Ids first and over the whole list: of two equal messages sent in quick succession the second one's
 * confirmation would otherwise go to the first, and the second would stay pending.
 */
function findConfirmedMessage(messages: Message[], event: AgentEventOf<'user_message'>): number {
  const { message, optimisticMessageId } = event;
  const byId = messages.findIndex(
    ({ role, id }) => role === 'user' && (id === message.id || (optimisticMessageId && id === optimisticMessageId)),
  );
  if (byId >= 0) return byId;
  // Who has stopped an answer may ask the same again at once.
  return messages.findIndex(
    (known) => known.role === 'user' && (known.isPending || known.isQueued) && saysTheSame(known, message),
  );
}

/** The message keeps the window's id: its bubble is keyed by it, and later events name it as well. */
function confirmMessageAt(known: Session, index: number, event: AgentEventOf<'user_message'>): Session {
  const failure = sendFailureId(known.messages[index]!.id);
  const session = { ...known, messages: known.messages.filter(({ id }) => id !== failure) };
  const before = session.messages[index]!;
  const { content, attachments, badges } = event.message;
  // The engine makes two messages of "/clear" and a question behind it.
  const confirmed = { isPending: false, isQueued: event.status === 'queued', content, attachments, badges };
  // With its own turn the one before has ended, and no event says so.
  const messages = event.status === 'processing' ? settleOpenTools(session.messages, 'complete') : session.messages;
  // While it was on its way, another sender's may have been answered.
  const isOvertaken = before.isPending && messages.slice(index).some((other) => !other.isPending && !other.isQueued);
  const hasWaited = before.isQueued || isOvertaken;
  // A message that runs again stays ahead of what was done for it.
  if (!hasWaited || confirmed.isQueued) return updateMessageAt({ ...session, messages }, index, confirmed);
  // The message waited among those of what ran before; its own answer has to follow it.
  const message = { ...before, ...confirmed, timestamp: event.message.timestamp };
  return { ...session, messages: [...messages.toSpliced(index, 1), message] };
}

export function handleUserMessage(state: SessionState, event: AgentEventOf<'user_message'>): ProcessResult {
  const { session, streaming } = state;
  const isQueued = event.status === 'queued';
  const index = findConfirmedMessage(session.messages, event);
  if (isQueued && session.messages[index]?.isQueued === false) return quiet(state);
  const confirmed = { isPending: false, isQueued };
  const next =
    index >= 0
      ? confirmMessageAt(session, index, event)
      : { ...session, messages: [...session.messages, { ...event.message, ...confirmed }] };
  return quiet({
    session: {
      ...next,
      lastMessageAt: Date.now(),
      lastMessageRole: 'user',
      // A message is queued because a turn runs: the session must go on showing it, with its stop button.
      isProcessing: isQueued ? session.isProcessing : true,
    },
    streaming,
  });
}

export const handlePlanSubmitted = (
  { session, streaming }: SessionState,
  event: AgentEventOf<'plan_submitted'>,
): ProcessResult => quiet({ session: appendMessage(session, event.message), streaming });

export const handleAuthRequest = ({ session }: SessionState, event: AgentEventOf<'auth_request'>): ProcessResult =>
  quiet({ session: { ...appendMessage(session, event.message), isProcessing: false }, streaming: null });

function settledAuthStatus({ success, cancelled }: AgentEventOf<'auth_completed'>): Message['authStatus'] {
  if (success) return 'completed';
  return cancelled ? 'cancelled' : 'failed';
}

export function handleAuthCompleted(
  { session, streaming }: SessionState,
  event: AgentEventOf<'auth_completed'>,
): ProcessResult {
  const { requestId, error: authError, said, email: authEmail, workspace: authWorkspace } = event;
  const messages = mapMessages(session.messages, (message) =>
    message.role === 'auth-request' && message.authRequestId === requestId && message.authStatus === 'pending'
      ? { authStatus: settledAuthStatus(event), authError, said, authEmail, authWorkspace }
      : null,
  );
  return quiet({ session: { ...session, messages }, streaming });
}

export function handleUsageUpdate(
  { session, streaming }: SessionState,
  event: AgentEventOf<'usage_update'>,
): ProcessResult {
  const known = session.tokenUsage;
  const { inputTokens, contextWindow } = event.tokenUsage;
  const tokenUsage = {
    inputTokens,
    outputTokens: known?.outputTokens ?? 0,
    totalTokens: known?.totalTokens ?? 0,
    contextTokens: known?.contextTokens ?? 0,
    costUsd: known?.costUsd ?? 0,
    ...(known?.cacheReadTokens !== undefined && { cacheReadTokens: known.cacheReadTokens }),
    ...(known?.cacheCreationTokens !== undefined && { cacheCreationTokens: known.cacheCreationTokens }),
    ...(contextWindow && { contextWindow }),
  };
  return quiet({ session: { ...session, tokenUsage }, streaming });
}
