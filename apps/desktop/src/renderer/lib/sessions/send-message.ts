import { generateMessageId, type ContentBadge, type Message, type StoredAttachment } from '@velto/core/index';
import type { FileAttachment } from '@velto/shared/config/types';
import type { createStore } from 'jotai';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Session } from '../../../shared/types.ts';
import { sessionAtomFamily, updateSessionAtom } from '../../atoms/sessions/sessions.ts';
import { sendFailureId } from '../../event-processor/helpers.ts';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';
import { withWordingBadges } from './message-badges.ts';
import { noteUsedChat } from './unused-chats.ts';

type Store = ReturnType<typeof createStore>;

export interface OutgoingMessage {
  sessionId: string;
  text: string;
  attachments?: FileAttachment[];
  skillSlugs?: string[];
  badges?: ContentBadge[];
}

const PREVIEW_LENGTH = 200;
const newMessage = (role: Message['role'], content: string): Message => ({
  id: generateMessageId(),
  role,
  content,
  timestamp: Date.now(),
});

interface SentAttachment extends FileAttachment {
  storedPath: string;
  markdownPath?: string;
}

interface StoredPair {
  attachment: FileAttachment;
  stored: StoredAttachment;
}

async function storeAttachments(sessionId: string, attachments: FileAttachment[]) {
  const results = await Promise.allSettled(
    attachments.map((attachment) => desktopApi().storeAttachment(sessionId, attachment)),
  );
  const pairs: StoredPair[] = [];
  const failedNames: string[] = [];
  for (const [index, attachment] of attachments.entries()) {
    const result = results[index];
    if (result?.status === 'fulfilled') pairs.push({ attachment, stored: result.value });
    else {
      failedNames.push(attachment.name);
      console.error('Failed to store attachment:', attachment.name, result?.reason);
    }
  }
  return { pairs, failedNames };
}

/** What the agent reads: the file as it was saved, an image in the size that the server gave it. */
const forAgent = ({ attachment, stored }: StoredPair): SentAttachment => ({
  ...attachment,
  storedPath: stored.storedPath,
  markdownPath: stored.markdownPath,
  ...(stored.resizedBase64 && { base64: stored.resizedBase64 }),
});

/** Shows the message at once and hands it to the server. Settles when the server has it, or when its failure is shown. */
export async function sendSessionMessage(store: Store, message: OutgoingMessage): Promise<void> {
  const { sessionId, text, attachments = [], skillSlugs } = message;
  const isBusy = store.get(sessionAtomFamily(sessionId))?.isProcessing === true;
  const change = (update: (session: Session) => Session) =>
    store.set(updateSessionAtom, { sessionId, update: (session) => session && update(session) });
  const messageId = generateMessageId();
  noteUsedChat(sessionId);
  const append = (added: Message, fields: Partial<Session> = {}) =>
    change((session) => ({ ...session, ...fields, messages: [...session.messages, added] }));
  try {
    const { pairs, failedNames } = await storeAttachments(sessionId, attachments);
    if (failedNames.length > 0) {
      const names = failedNames.join(', ');
      const count = failedNames.length;
      append(newMessage('warning', `⚠️ ${count} attachment(s) could not be stored and will not be sent: ${names}`));
    }
    if (!text.trim() && pairs.length === 0 && failedNames.length > 0) return;
    const badges = withWordingBadges(text, message.badges ?? []);
    const stored = pairs.map((pair) => pair.stored);
    const optimistic: Message = {
      ...newMessage('user', text),
      id: messageId,
      ...(attachments.length > 0 && { attachments: stored }),
      ...(badges.length > 0 && { badges }),
      isPending: true,
      isQueued: isBusy,
    };
    const preview = store.get(sessionAtomFamily(sessionId))?.preview || text.slice(0, PREVIEW_LENGTH);
    append(optimistic, { isProcessing: true, lastMessageAt: optimistic.timestamp, preview });
    await desktopApi().sendMessage(sessionId, text, pairs.map(forAgent), stored, {
      skillSlugs,
      ...(badges.length > 0 && { badges }),
      optimisticMessageId: optimistic.id,
    });
  } catch (error) {
    reportError(error, { tags: { errorSource: 'send' }, extra: { sessionId } });
    const reason = messageOf(error);
    // A turn that ran before goes on: only this message failed.
    const failure = { ...newMessage('error', `Failed to send message: ${reason}`), id: sendFailureId(messageId) };
    append(failure, { isProcessing: isBusy });
  }
}
