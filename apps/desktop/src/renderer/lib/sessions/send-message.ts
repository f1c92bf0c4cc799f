import {
  generateMessageId,
  toKeptAttachment,
  type ContentBadge,
  type Message,
  type StoredAttachment,
} from '@velto/core/index';
import { asksTheUser, purposeOfSent } from '@velto/core/message-rules';
import type { FileAttachment } from '@velto/shared/config/types';
import { PIECE_CHANNEL } from '@velto/shared/protocol/envelope';
import type { createStore } from 'jotai';
import { messageOf } from '@velto/shared/utils/message-of';
import { type EngineText, reasonOf, say } from '@velto/shared/i18n/say';
import type { Said } from '@velto/core/said';
import type { Session } from '../../../shared/types.ts';
import { loadedSessionsAtom, sessionAtomFamily, updateSessionAtom } from '../../atoms/sessions/sessions.ts';
import { mapMessages, sendFailureId } from '../../event-processor/helpers.ts';
import { holdClose } from '../before-close.ts';
import { desktopApi } from '../desktop-api.ts';
import { withoutSecondCopy } from '../drafts/drafts.ts';
import { reportError } from '../error-reporter.ts';
import { queueDeparture } from './departures.ts';
import { withWordingBadges } from './message-badges.ts';
import { refreshSession } from './session-list.ts';
import { isUnread } from './unread-request.ts';
import { noteUsedChat } from './unused-chats.ts';

type Store = ReturnType<typeof createStore>;

interface OutgoingMessage {
  /** Of one that is sent again since it seems not to have arrived: the server takes it only once. */
  id?: string;
  sessionId: string;
  text: string;
  attachments?: FileAttachment[];
  /** Files of an earlier message, which the session has already. */
  storedAttachments?: StoredAttachment[];
  skillSlugs?: string[];
  badges?: ContentBadge[];
}

const newMessage = (role: Message['role'], content: string, said?: Said): Message => ({
  id: generateMessageId(),
  role,
  content,
  ...(said && { said }),
  timestamp: Date.now(),
});

type Files = Pick<OutgoingMessage, 'attachments' | 'storedAttachments'>;

/** By message, until the server has stored them. A pasted picture is nowhere else. */
const unsentFiles = new Map<string, Files>();

/** Takes a message that did not leave out of its chat, to be sent again with the files that this answers. */
export function recallUnsent(store: Store, sessionId: string, { id, attachments }: Message): Files {
  const files = unsentFiles.get(id) ?? { storedAttachments: attachments };
  unsentFiles.delete(id);
  const isOther = (message: Message) => message.id !== id && message.id !== sendFailureId(id);
  const update = (session: Session | null) =>
    session && { ...session, messages: session.messages.filter((message) => isOther(message)) };
  store.set(updateSessionAtom, { sessionId, update });
  return files;
}

interface SentAttachment extends FileAttachment {
  storedPath: string;
  markdownPath?: string;
}

interface StoredPair {
  attachment: FileAttachment;
  stored: StoredAttachment;
}

async function isLineDown(): Promise<boolean> {
  const state = await desktopApi().getTransportConnectionState();
  return state.status !== 'connected';
}

/** Rejects when the server can't be reached: the message would not arrive either, and must keep its files. */
async function storeAttachments(sessionId: string, attachments: FileAttachment[]) {
  const results = await Promise.allSettled(
    attachments.map((attachment) => desktopApi().storeAttachment(sessionId, withoutSecondCopy(attachment))),
  );
  const failure = results.find((result) => result.status === 'rejected');
  if (failure && (await isLineDown())) throw failure.reason;
  const pairs: StoredPair[] = [];
  const lost: EngineText[] = [];
  for (const [index, attachment] of attachments.entries()) {
    const result = results[index];
    if (result?.status === 'fulfilled') pairs.push({ attachment, stored: result.value });
    else {
      lost.push(whyLost(attachment.name, result?.reason));
      console.error('Failed to store attachment:', attachment.name, result?.reason);
    }
  }
  return { pairs, lost };
}

/** What the server puts around its reason, which its log needs more than the user. */
const AROUND_REASON = /^Failed to store attachment: (?:Failed to convert "[^]*?" to readable format: )?/;

function whyLost(name: string, failure: unknown): EngineText {
  const reason = messageOf(failure).replace(AROUND_REASON, '');
  return say('engine.notice.attachmentNotStored', { name, reason });
}

function warnOfLost(lost: EngineText[]): Message[] {
  if (lost.length === 0) return [];
  const { words, said } = say('engine.notice.attachmentsNotStored', { number: lost.length, names: lost });
  return [newMessage('warning', words, said)];
}

/**
 * Models are shown these, an image in the size that the server gave it. The agent reads any other where it is stored.
 */
const isShown = ({ type }: FileAttachment) => type === 'image' || type === 'pdf';

/** An older server doesn't take the files from where it has stored them; all that know pieces do. */
const needsFilesAgain = () => !desktopApi().isChannelAvailable(PIECE_CHANNEL);

const forAgent = ({ attachment, stored }: StoredPair): SentAttachment => ({
  ...attachment,
  storedPath: stored.storedPath,
  markdownPath: stored.markdownPath,
  text: undefined,
  base64: isShown(attachment) ? (stored.resizedBase64 ?? attachment.base64) : undefined,
});

/** What the message shows while its files are on their way. */
const asStored = ({ type, path, name, mimeType, size, thumbnailBase64 }: FileAttachment): StoredAttachment => ({
  // The same file may be attached twice.
  id: crypto.randomUUID(),
  type: type === 'unknown' ? 'text' : type,
  name,
  mimeType,
  size,
  storedPath: path,
  thumbnailBase64,
});

/** Nothing where this window doesn't know all that the chat holds. */
function findSeenRequest(store: Store, sessionId: string): string | undefined {
  if (!store.get(loadedSessionsAtom).has(sessionId)) return undefined;
  const isSeen = (message: Message) => asksTheUser(message) && !isUnread(message);
  return store.get(sessionAtomFamily(sessionId))?.messages.findLast(isSeen)?.id ?? '';
}

function replaceMessage(messages: Message[], id: string, replacements: Message[]): Message[] {
  const index = messages.findIndex((message) => message.id === id);
  return index < 0 ? [...messages, ...replacements] : messages.toSpliced(index, 1, ...replacements);
}

function withFailure(messages: Message[], unsentId: string, error: unknown): Message[] {
  const { words, said } = say('engine.turn.sendFailed', { reason: reasonOf(error) });
  const notice = newMessage('error', words, said);
  // A stop drops what waits for the running answer, and only this window has the text.
  const markUnsent = ({ id, isPending }: Message) =>
    id === unsentId && isPending ? { isQueued: undefined, isUnsent: true } : null;
  return [...mapMessages(messages, markUnsent), { ...notice, id: sendFailureId(unsentId) }];
}

/** Shows the message at once and hands it to the server. Tells whether the server has it; else its failure is shown. */
export const sendSessionMessage = (store: Store, message: OutgoingMessage): Promise<boolean> =>
  holdClose(deliver(store, message));

/** Whether nothing of it would go with the window. */
async function deliver(store: Store, message: OutgoingMessage): Promise<boolean> {
  const { sessionId, text, attachments = [], storedAttachments = [], skillSlugs } = message;
  const files = [...storedAttachments, ...attachments.map(asStored)];
  const isBusy = () => store.get(sessionAtomFamily(sessionId))?.isProcessing === true;
  // Not false, which means that its turn has come: another sender's message may be there first, and this one waits.
  const waits = () => isBusy() || undefined;
  const change = (update: (session: Session) => Session) =>
    store.set(updateSessionAtom, { sessionId, update: (session) => session && update(session) });
  const badges = withWordingBadges(text, message.badges ?? []);
  const optimistic: Message = {
    ...newMessage('user', text),
    ...(message.id && { id: message.id }),
    ...(files.length > 0 && { attachments: files }),
    ...(badges.length > 0 && { badges }),
    purpose: purposeOfSent(text, store.get(sessionAtomFamily(sessionId))?.messages ?? []),
    isPending: true,
    isQueued: waits(),
  };
  const seenRequestId = findSeenRequest(store, sessionId);
  const { earlier, depart } = queueDeparture(sessionId);
  let wasBusy = isBusy();
  noteUsedChat(sessionId);
  unsentFiles.set(optimistic.id, { attachments, storedAttachments });
  if (attachments.length > 0 || earlier) {
    change((session) => ({ ...session, messages: [...session.messages, optimistic] }));
  }
  try {
    const { pairs, lost } = await storeAttachments(sessionId, attachments);
    unsentFiles.delete(optimistic.id);
    await earlier;
    wasBusy = isBusy();
    const stored = [...storedAttachments, ...pairs.map((pair) => toKeptAttachment(pair.stored))];
    const hasContent = text.trim() !== '' || pairs.length > 0 || lost.length === 0;
    const leaving = { ...optimistic, ...(files.length > 0 && { attachments: stored }), isQueued: waits() };
    const settled = [...warnOfLost(lost), ...(hasContent ? [leaving] : [])];
    change((session) => ({
      ...session,
      messages: replaceMessage(session.messages, optimistic.id, settled),
      ...(hasContent && {
        isProcessing: true,
        lastMessageAt: optimistic.timestamp,
      }),
    }));
    if (!hasContent) return true;
    const again = needsFilesAgain() ? pairs.map(forAgent) : undefined;
    const sent = desktopApi().sendMessage(sessionId, text, again, stored, {
      skillSlugs,
      ...(badges.length > 0 && { badges }),
      optimisticMessageId: optimistic.id,
      messageId: optimistic.id,
      seenRequestId,
    });
    depart();
    await sent;
    const isUnheard = ({ id, isPending }: Message) => id === message.id && isPending;
    // The server had it already, and tells of its turn only once.
    if (store.get(sessionAtomFamily(sessionId))?.messages.some(isUnheard)) await refreshSession(store, sessionId);
    return true;
  } catch (error) {
    reportError(error, { tags: { errorSource: 'send' }, extra: { sessionId } });
    // A turn that ran before goes on: only this message failed.
    change((session) => ({
      ...session,
      isProcessing: wasBusy,
      messages: withFailure(session.messages, optimistic.id, error),
    }));
    return false;
  } finally {
    depart();
  }
}
