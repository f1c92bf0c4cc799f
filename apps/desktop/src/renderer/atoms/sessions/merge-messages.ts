import type { Message } from '@velto/core/index';
import { saysTheSame } from '../../event-processor/helpers.ts';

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
