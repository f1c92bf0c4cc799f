import {
  appendMessage,
  findAssistantMessage,
  findStreamingMessage,
  generateMessageId,
  updateMessageAt,
} from './helpers.ts';
import type { AgentEventOf, SessionState } from './types.ts';

export function handleTextDelta({ session, streaming }: SessionState, event: AgentEventOf<'text_delta'>): SessionState {
  const { delta, turnId } = event;
  const index = findStreamingMessage(session.messages, turnId);
  const message = session.messages[index];
  // The connection broke in mid-answer, and this is the next attempt at it.
  const isNextAttempt = Boolean(turnId && message?.turnId && message.turnId !== turnId);
  const begun = isNextAttempt ? '' : (streaming?.content ?? '');
  const next = { content: begun + delta, turnId: turnId || streaming?.turnId };
  if (message) {
    const changes = isNextAttempt ? { content: delta, turnId } : { content: message.content + delta };
    return { session: updateMessageAt(session, index, changes), streaming: next };
  }
  const created = appendMessage(session, {
    id: generateMessageId(),
    role: 'assistant',
    content: delta,
    timestamp: Date.now(),
    isStreaming: true,
    isPending: true,
    turnId,
  });
  return { session: created, streaming: next };
}

function findCompletedTextTarget(session: SessionState['session'], event: AgentEventOf<'text_complete'>): number {
  const streaming = findStreamingMessage(session.messages, event.turnId);
  const index = streaming >= 0 ? streaming : findAssistantMessage(session.messages, event.turnId);
  const message = session.messages[index];
  // Two texts written between tool calls of one turn are two messages; the second must not replace the first.
  const isOtherText = message && !message.isStreaming && message.isIntermediate && event.isIntermediate;
  return isOtherText ? -1 : index;
}

export function handleTextComplete(
  { session, streaming }: SessionState,
  event: AgentEventOf<'text_complete'>,
): SessionState {
  const { messageId, timestamp, isIntermediate, turnId, parentToolUseId } = event;
  const text = event.text || streaming?.content || '';
  const settled = { isStreaming: false, isPending: false, isIntermediate, turnId, parentToolUseId };
  // A sub-agent's text arrives whole, also while the agent's own is streaming.
  const isAside = parentToolUseId !== undefined && (turnId === undefined || turnId !== streaming?.turnId);
  const index = isAside ? -1 : findCompletedTextTarget(session, event);
  const message = session.messages[index];
  const next = message
    ? updateMessageAt(
        session,
        index,
        // The server's id and time: branching looks the message up by id, and a reload must keep the order.
        {
          ...settled,
          ...(messageId && { id: messageId }),
          ...(timestamp && { timestamp }),
          content: text || message.content,
        },
        !isIntermediate,
      )
    : appendMessage(
        session,
        {
          ...settled,
          id: messageId || generateMessageId(),
          role: 'assistant',
          content: text,
          timestamp: timestamp || Date.now(),
        },
        !isIntermediate,
      );
  return { session: next, streaming: isAside ? streaming : null };
}
