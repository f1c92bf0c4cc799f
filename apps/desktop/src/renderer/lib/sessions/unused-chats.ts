import type { Session } from '../../../shared/types.ts';
import type { SessionMeta } from '../../atoms/sessions/sessions.ts';

/** Such a chat is deleted without a question. */
export const holdsNothing = (meta: SessionMeta | undefined, hasDraft: boolean): boolean =>
  meta?.messageCount === 0 && !meta.name && !meta.isProcessing && !hasDraft;

/** What a user may have settled in a chat before the first word. */
const CHOICES = [
  'name',
  'workingDirectory',
  'model',
  'llmConnection',
  'thinkingLevel',
  'permissionMode',
  'enabledSourceSlugs',
  'labels',
  'projectId',
  'folderId',
  'sessionStatus',
  'isFlagged',
  'isArchived',
] as const satisfies readonly (keyof Session)[];

const created = new Map<string, Session>();

/** Chats that this window began; those of others are none of its business. */
export const noteCreatedChat = (session: Session): void => void created.set(session.id, session);
/** A chat's first words or files may still be on their way while the user is elsewhere. */
export const noteUsedChat = (sessionId: string): void => void created.delete(sessionId);

/** Whether nothing at all has happened in a chat since this window began it. */
export function isUntouchedChat(session: Session): boolean {
  const first = created.get(session.id);
  if (!first || session.messages.length > 0 || session.messageCount || session.isProcessing) return false;
  // Absent, off and an empty list are the same.
  const read = (chat: Session, choice: (typeof CHOICES)[number]) => String(chat[choice] || '');
  return CHOICES.every((choice) => read(session, choice) === read(first, choice));
}
