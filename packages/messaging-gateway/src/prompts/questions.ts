import type { QuestionRequest } from '@velto/shared/protocol/sessions';
import { escapeHidden, escapeToLine } from '@velto/shared/utils/escape-hidden';
import type { MessagingSessions } from '../sessions.ts';

/** An agent's questions. Their options are numbered, so that a digit is answer enough on a phone. */
export class Questions {
  readonly #sessions: MessagingSessions;
  readonly #options = new Map<string, string[]>();

  constructor(sessions: MessagingSessions) {
    this.#sessions = sessions;
  }

  /** Gives the text that puts the question to a chat. */
  ask(sessionId: string, { question, options = [], allowFreeText }: QuestionRequest): string {
    this.#options.set(sessionId, options);
    if (options.length === 0) return `❓ ${escapeHidden(question)}\n\nReply with your answer.`;
    const list = options.map((option, index) => `${index + 1}. ${escapeToLine(option)}`).join('\n');
    return `❓ ${escapeHidden(question)}\n\n${list}\n\nReply with a number${allowFreeText ? ' or your own answer' : ''}.`;
  }

  answer(sessionId: string, text: string): Promise<void> {
    const answer = text.trim();
    const options = this.#options.get(sessionId) ?? [];
    const isNumber = /^\d+$/.test(answer) && !options.includes(answer);
    return this.#sessions.answerQuestion(sessionId, (isNumber && options[Number(answer) - 1]) || answer);
  }

  forget(sessionId: string): void {
    this.#options.delete(sessionId);
  }
}
