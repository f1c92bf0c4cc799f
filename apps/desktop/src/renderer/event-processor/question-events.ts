import type { Session } from '../../shared/types.ts';
import { appendMessage, mapMessages } from './helpers.ts';
import type { AgentEventOf } from './types.ts';

type QuestionEvent = AgentEventOf<'question_request'> | AgentEventOf<'question_answered'>;

/**
 * The event processor leaves questions to the stored history; an open chat would then show a question, and let
 * it be answered, only after a reload. The window root applies them to the session with this.
 */
export function applyQuestionEvent(session: Session, event: QuestionEvent): Session {
  if (event.type === 'question_request') return appendMessage(session, event.message);
  const messages = mapMessages(session.messages, (message) =>
    message.role === 'question-request' && message.questionRequestId === event.requestId
      ? {
          questionStatus: event.cancelled ? 'cancelled' : 'answered',
          questionAnswer: event.cancelled ? undefined : event.answer,
        }
      : null,
  );
  // A window that never opened the chat has no such message, only what the list said.
  return { ...session, messages, awaitsUser: false };
}
