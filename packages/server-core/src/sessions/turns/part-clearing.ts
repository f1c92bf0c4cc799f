import { readClearing } from '@velto/core/wordless-command';
import type { SendRequest } from '../types.ts';

/**
 * Takes "/clear What now?" for the two messages that it is: Claude's program drops what follows the command. Nothing
 * for any other message.
 */
export function partClearing({
  message,
  options = {},
  ...request
}: SendRequest): [SendRequest, SendRequest] | undefined {
  const { command, question } = readClearing(message) ?? {};
  if (!command || !question) return undefined;
  const { messageId, optimisticMessageId, badges, ...ofQuestion } = options;
  const shift = message.length - question.length;
  const moved = badges?.map((badge) => ({ ...badge, start: badge.start - shift, end: badge.end - shift }));
  return [
    { message: command, options: { messageId, optimisticMessageId } },
    { ...request, message: question, options: { ...ofQuestion, badges: moved } },
  ];
}
