import type { Message } from '@velto/core/index';
import { asksTheUser } from '@velto/core/message-rules';
import { lastFinalReply, sinceCleared } from '../records/message-records.ts';

export const BEFORE_REQUEST =
  'The user wrote this before they could see your latest plan or question. It neither approves the plan nor answers the question.';

export const STILL_UNANSWERED =
  'This is not from the user. They have neither approved your latest plan nor answered your latest question; ask again where you need that.';

/** They may have read its beginning, and answer that. */
const BEFORE_ANSWER =
  'The user wrote this before your latest answer was complete. A mere "yes" or "go on" is no answer to what you ask there.';

/**
 * What an agent must know of a message that waited while it said this. A "yes" would otherwise be taken for one to what
 * it has come up with meanwhile, and most questions stand at the end of an answer.
 */
export function noteOnUnseen(said: readonly Message[]): string | undefined {
  const known = sinceCleared([...said]);
  if (known.some(asksTheUser)) return BEFORE_REQUEST;
  return /[?？]/.test(lastFinalReply(known)?.content ?? '') ? BEFORE_ANSWER : undefined;
}
