import type { Message } from '@velto/core/index';
import { afterTurnEnd, STANDING_ROLES, type TurnOutcome } from '@velto/core/message-rules';
import type { Session } from '../../shared/types.ts';
import type { ProcessResult, SessionState } from './types.ts';

/** A result without effects. */
export const quiet = (state: SessionState): ProcessResult => ({ state, effects: [] });

let messageIdCounter = 0;

/** Temporary where the server has an id of its own for the same message. */
export function generateMessageId(): string {
  messageIdCounter += 1;
  return `msg-${Date.now()}-${messageIdCounter}`;
}

/** Names the error of a message that could not be sent after that message, since it may arrive all the same. */
export const sendFailureId = (messageId: string): string => `${messageId}-failed`;

/** Whether two records stand for one message, where window and server have each named it themselves. */
export const saysTheSame = (one: Message, other: Message): boolean =>
  one.role === other.role && one.content === other.content && Math.abs(one.timestamp - other.timestamp) < 5000;

export function findMessageByTurnId(messages: Message[], turnId?: string, role?: 'assistant' | 'tool'): number {
  if (!turnId) return -1;
  return messages.findIndex((message) => message.turnId === turnId && (!role || message.role === role));
}

const isStreamingText = (message: Message) => message.role === 'assistant' && message.isStreaming === true;

export function findStreamingMessage(messages: Message[], turnId?: string): number {
  const ofTurn = turnId ? messages.findIndex((message) => message.turnId === turnId && isStreamingText(message)) : -1;
  return ofTurn >= 0 ? ofTurn : messages.findLastIndex(isStreamingText);
}

export function findAssistantMessage(messages: Message[], turnId?: string): number {
  const ofTurn = findMessageByTurnId(messages, turnId, 'assistant');
  return ofTurn >= 0 ? ofTurn : messages.findLastIndex(isStreamingText);
}

export const findToolMessage = (messages: Message[], toolUseId: string): number =>
  messages.findLastIndex((message) => message.toolUseId === toolUseId);

const stamp = (updateTimestamp: boolean) => (updateTimestamp ? { lastMessageAt: Date.now() } : {});

/** A field that `changes` names with no value is cleared. */
export function updateMessageAt(
  session: Session,
  index: number,
  changes: Partial<Message>,
  updateTimestamp = false,
): Session {
  const message = session.messages[index];
  if (!message) return session;
  return { ...session, messages: session.messages.with(index, { ...message, ...changes }), ...stamp(updateTimestamp) };
}

/** Refuses a message whose id is already there, so that an event delivered twice counts once. */
export function appendMessage(session: Session, message: Message, updateTimestamp = false): Session {
  if (message.id && session.messages.some((known) => known.id === message.id)) return session;
  return {
    ...session,
    messages: [...session.messages, message],
    ...(STANDING_ROLES.has(message.role) && { lastMessageRole: message.role }),
    ...stamp(updateTimestamp),
  };
}

export function insertMessageAt(session: Session, index: number, message: Message, updateTimestamp = false): Session {
  return { ...session, messages: session.messages.toSpliced(index, 0, message), ...stamp(updateTimestamp) };
}

/** Changes the messages that `change` answers for; the list keeps its identity when it answers for none. */
export function mapMessages(messages: Message[], change: (message: Message) => Partial<Message> | null): Message[] {
  let changed = false;
  const next = messages.map((message) => {
    const changes = change(message);
    if (!changes) return message;
    changed = true;
    return { ...message, ...changes };
  });
  return changed ? next : messages;
}

export const settleOpenTools = (messages: Message[], outcome: TurnOutcome): Message[] =>
  mapMessages(messages, (message) => afterTurnEnd(message, outcome));

export function createEmptySession(sessionId: string, workspaceId: string, workspaceName = ''): Session {
  return { id: sessionId, workspaceId, workspaceName, lastMessageAt: Date.now(), messages: [], isProcessing: true };
}
