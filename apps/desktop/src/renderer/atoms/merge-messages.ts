import type { Message } from '@velto/core/index';

const SAME_MESSAGE_WITHIN_MS = 5000;

/** Whether two records stand for one message; windows name some records themselves until the next reload. */
function isSame(local: Message, stored: Message): boolean {
  if (local.id === stored.id) return true;
  if (local.toolUseId) return local.toolUseId === stored.toolUseId;
  return (
    local.role === stored.role &&
    local.content === stored.content &&
    Math.abs(local.timestamp - stored.timestamp) < SAME_MESSAGE_WITHIN_MS
  );
}

/**
 * Messages of a session that is working while its history arrives. A window that holds as much as the answer keeps
 * its own, which is newer. One that was opened in mid-turn holds only what has streamed since then: the history goes
 * before that, or the conversation would show nothing but its last lines.
 */
export function mergeLiveMessages(local: Message[], stored: Message[]): Message[] {
  if (local.length >= stored.length) return local;
  const onlyLocal = local.filter((message) => !stored.some((known) => isSame(message, known)));
  return [...stored, ...onlyLocal];
}
