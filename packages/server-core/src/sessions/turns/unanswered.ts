import { isCommand, isCutOffRecord, textWithFiles } from '../records/message-records.ts';
import type { ManagedSession, QueuedSend } from '../types.ts';

export const tellUnanswered = (texts: string[]): string =>
  `The user wrote this before, and was cut off before you could answer; it may not have reached you. Where their message below says something else, that one holds:\n\n<earlier_message>\n${texts.join('\n\n')}\n</earlier_message>`;

/** An agent that waits for a permission takes the end of the application for a no. */
const NOT_REFUSED =
  'Your last turn was cut off by the end of the application, and not by the user. Where a call there reads as if they had refused it, they had not answered.';

/**
 * What the user wrote right before a message, and was cut off before any answer. The agent may never have heard of it,
 * and would not know what to go on with.
 */
export function unansweredBefore(session: ManagedSession, send: QueuedSend): string | undefined {
  const { messages, branchFromMessageId } = session;
  const index = messages.findIndex(({ id }) => id === send.messageId);
  if (index < 0) return undefined;
  const earlier = messages.slice(0, index).filter(({ isQueued }) => !isQueued);
  const answered = earlier.findLastIndex(({ role, content }) =>
    role === 'user' ? isCommand(content) : role !== 'info' && role !== 'error' && role !== 'status',
  );
  const unanswered = earlier.slice(answered + 1).filter(({ role }) => role === 'user');
  // A branch can end with a question, and its agent is given the history.
  const last = earlier.at(-1);
  if (!last || last.id === branchFromMessageId) return undefined;
  if (unanswered.length > 0) return tellUnanswered(unanswered.map(textWithFiles));
  const turn = earlier.slice(earlier.findLastIndex(({ role }) => role === 'user'));
  return isCutOffRecord(last) && turn.some(({ role }) => role === 'tool') ? NOT_REFUSED : undefined;
}
