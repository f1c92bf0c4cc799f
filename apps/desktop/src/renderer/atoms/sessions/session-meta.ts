import type { Message } from '@velto/core/index';
import { isOpenRequest, namesChat, settlesRequest, STANDING_ROLES } from '@velto/core/message-rules';
import { fieldsWith } from '@velto/shared/sessions/fields';
import type { Session } from '../../../shared/types.ts';

const COPIED_FIELDS = [
  ...fieldsWith('listed'),
  'workspaceId',
  'preview',
  'isProcessing',
  'awaitsUser',
  'lastMessageRole',
  'isAsyncOperationOngoing',
  'isRegeneratingTitle',
  'tokenUsage',
] as const satisfies readonly (keyof Session)[];

const PREVIEW_LENGTH = 200;

/** What lists know of a session: everything but its messages. */
export type SessionMeta = Pick<Session, 'id' | 'workspaceId'> &
  Partial<Pick<Session, (typeof COPIED_FIELDS)[number] | 'messageCount' | 'lastFinalMessageId'>>;

/** For sorting. */
export const newestFirst = (a: SessionMeta, b: SessionMeta): number => (b.lastMessageAt ?? 0) - (a.lastMessageAt ?? 0);

export const isFinalMessage = ({ role, isIntermediate }: Message): boolean =>
  (role === 'assistant' || role === 'plan') && !isIntermediate;

export const findLastFinalMessageId = (messages: Message[]): string | undefined =>
  messages.findLast(isFinalMessage)?.id;

/**
 * Loaded messages are newer than what the server computed when it wrote the file. Of a chat that works unopened, there
 * are only those that came since.
 */
export function extractSessionMeta(session: Session): SessionMeta {
  const { messages = [] } = session;
  const meta: Record<string, unknown> = {};
  for (const field of COPIED_FIELDS) {
    if (session[field] !== undefined) meta[field] = session[field];
  }
  const messageCount = messages.length > (session.messageCount ?? 0) ? messages.length : session.messageCount;
  const lastFinalMessageId = findLastFinalMessageId(messages) ?? session.lastFinalMessageId;
  // The server's value dates from the last list; a turn that has failed since must show.
  const lastRole = messages.findLast(({ role }) => STANDING_ROLES.has(role))?.role;
  if (lastRole) meta.lastMessageRole = lastRole;
  const lastAsked = messages.findLast(({ role, content }) => settlesRequest(role, content));
  if (lastAsked) meta.awaitsUser = isOpenRequest(lastAsked);
  // Also of a chat that another window has begun since.
  const firstText = messages.find((message) => message.role === 'user' && namesChat(message))?.content;
  if (!session.preview && firstText) meta.preview = firstText.slice(0, PREVIEW_LENGTH);
  if (messageCount !== undefined) meta.messageCount = messageCount;
  if (lastFinalMessageId !== undefined) meta.lastFinalMessageId = lastFinalMessageId;
  return meta as unknown as SessionMeta;
}
