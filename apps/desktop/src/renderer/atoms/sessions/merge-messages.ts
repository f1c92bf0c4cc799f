import type { Message } from '@velto/core/index';
import { saysTheSame, sendFailureId } from '../../event-processor/helpers.ts';

/** Whether two records stand for one message; windows name some records themselves until the next reload. */
export function isSameMessage(local: Message, stored: Message): boolean {
  if (local.id === stored.id) return true;
  if (local.toolUseId) return local.toolUseId === stored.toolUseId;
  return saysTheSame(local, stored);
}

const isSameStream = (local: Message, stored: Message) =>
  local.isStreaming === true && stored.isStreaming === true && local.turnId === stored.turnId;

/** A window hears an answer from the moment it opened, which is somewhere in the text that the history holds. */
function joinStream(stored: string, heard: string): string {
  if (stored.endsWith(heard)) return stored;
  for (let shared = Math.min(stored.length, heard.length); shared > 0; shared--) {
    if (stored.endsWith(heard.slice(0, shared))) return stored + heard.slice(shared);
  }
  return stored + heard;
}

/**
 * Messages of a session that is working while its history arrives. A window that holds as much as the answer keeps
 * its own, which is newer. One that was opened in mid-turn holds only what has streamed since then: the history goes
 * before that, or the conversation would show nothing but its last lines.
 */
export function mergeLiveMessages(local: Message[], stored: Message[]): Message[] {
  if (local.length >= stored.length) return local;
  const known = stored.map((message) => {
    const heard = local.find((candidate) => isSameStream(candidate, message));
    return heard ? { ...heard, content: joinStream(message.content, heard.content) } : message;
  });
  const onlyLocal = local.filter((message) => !known.some((candidate) => isSameMessage(message, candidate)));
  return [...known, ...onlyLocal];
}

/** By how much the clocks of window and server may differ. */
const CLOCK_DIFFERENCE_MS = 5000;

/** Of a long chat the window may know only the end, and of one that an outage kept from loading, nothing. */
function skipUnloaded(stored: Message[], first: Message | undefined): Message[] {
  if (!first) return stored;
  const start = stored.findIndex(({ id }) => id === first.id);
  return start >= 0 ? stored.slice(start) : stored.filter((it) => it.timestamp > first.timestamp - CLOCK_DIFFERENCE_MS);
}

/** Messages that are on their way or could not be sent, these with their notice. Only this window has their text. */
export function findUnsentMessages(messages: Message[], stored: Message[] = []): Message[] {
  const byId = new Map(messages.map((message) => [message.id, message]));
  const noticeOf = ({ id }: Message) => byId.get(sendFailureId(id));
  const unheard = skipUnloaded(stored, messages[0]).flatMap(({ role, content }) => (role === 'user' ? content : []));
  const take = ({ content }: Message): boolean => {
    const index = unheard.indexOf(content);
    if (index >= 0) unheard.splice(index, 1);
    return index >= 0;
  };
  const users = messages.filter(({ role }) => role === 'user');
  const storedIds = new Set(stored.map(({ id }) => id));
  const isOpen = (message: Message) =>
    !storedIds.has(message.id) && (message.isPending === true || noticeOf(message) !== undefined);
  // People write "go on" more than once, so what is known to have arrived accounts for its own text first.
  for (const message of users) if (!isOpen(message)) take(message);
  // The line may have broken between the server taking a message and saying so.
  const unsent = users.filter((message) => isOpen(message) && !take(message));
  return unsent.flatMap((message) => [message, noticeOf(message) ?? []].flat());
}
