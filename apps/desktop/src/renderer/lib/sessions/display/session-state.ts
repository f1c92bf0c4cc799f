import type { Session } from '../../../../shared/types.ts';
import { findLastFinalMessageId, isFinalMessage, type SessionMeta } from '../../../atoms/sessions/session-meta.ts';

type Readable = Partial<Pick<Session, 'messages' | 'lastReadMessageId'>>;

export const getLastFinalAssistantMessageId = ({ messages = [] }: Readable): string | undefined =>
  findLastFinalMessageId(messages);

export function hasUnreadMessages(session: Readable): boolean {
  const lastId = getLastFinalAssistantMessageId(session);
  return lastId !== undefined && lastId !== session.lastReadMessageId;
}

/** All answers count when the one that was read last is gone. */
export function countUnreadMessages({ messages = [], lastReadMessageId }: Readable): number {
  const lastRead = messages.findIndex(({ id }) => id === lastReadMessageId);
  return messages.slice(lastRead + 1).filter(isFinalMessage).length;
}

export const getSessionStatus = (meta: Pick<SessionMeta, 'sessionStatus'>): string => meta.sessionStatus || 'todo';
export const hasUnreadMeta = (meta: Pick<SessionMeta, 'hasUnread'>): boolean => meta.hasUnread === true;
/** The list of a new window names no plan as a chat's last answer. */
export const hasMessagesMeta = (meta: Pick<SessionMeta, 'lastFinalMessageId' | 'lastMessageRole'>): boolean =>
  meta.lastFinalMessageId !== undefined || meta.lastMessageRole === 'plan';
