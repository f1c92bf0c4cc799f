import type { Message } from '@velto/core/index';

const ANSWERED = /^The user answered your question with: ([^]*)$/;
const DISMISSED = /^The user dismissed the question without answering\./;

/** Older files tell it by these words alone, which the user can have written as well: only the question knows. */
function readsLikeAnswer({ content }: Message, question: Message | undefined): boolean {
  const answer = ANSWERED.exec(content)?.[1];
  if (answer !== undefined) return question?.questionAnswer === answer;
  return DISMISSED.test(content) && question?.questionStatus === 'cancelled';
}

/** How the server hands the answer to a question to the agent. The question's card shows the answer itself. */
export function isAnswerNotice(message: Message, messages: readonly Message[]): boolean {
  if (message.role !== 'user' || message.purpose) return message.purpose === 'answer';
  if (!ANSWERED.test(message.content) && !DISMISSED.test(message.content)) return false;
  const earlier = messages.slice(0, messages.indexOf(message));
  return readsLikeAnswer(
    message,
    earlier.findLast(({ role }) => role === 'question-request'),
  );
}
