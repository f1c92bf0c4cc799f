import type { QuestionRequest } from '@velto/shared/protocol/sessions';
import { escapeToLine } from '@velto/shared/utils/escape-hidden';
import { inFullView } from './full-view.ts';

/**
 * The text that puts an agent's question to a chat. Options are numbered, so that a digit is answer enough on a phone.
 */
export function formatQuestion({ question, options = [], allowFreeText }: QuestionRequest): string {
  const asked = `❓ ${inFullView(question)}`;
  if (options.length === 0) return `${asked}\n\nReply with your answer.`;
  const list = options.map((option, index) => `${index + 1}. ${inFullView(escapeToLine(option))}`).join('\n');
  return `${asked}\n\n${list}\n\nReply with a number${allowFreeText ? ' or your own answer' : ''}.`;
}

export function readAnswer(text: string, options: readonly string[]): string {
  const answer = text.trim();
  const isNumber = /^\d+$/.test(answer) && !options.includes(answer);
  return (isNumber && options[Number(answer) - 1]) || answer;
}
