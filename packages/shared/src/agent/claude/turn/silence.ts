import { SILENCE_MS } from '../../backend/silence.ts';
import type { SDKMessage } from '../sdk-types.ts';

export const SILENCE = Symbol('silence');

/** Whether the model has the word after this message; a running tool or a question to the user may take any time. */
function isModelAwaited(message: SDKMessage, before: boolean): boolean {
  if (message.type === 'system') {
    if (message.subtype === 'status') return message.status === 'requesting';
    // The reason for a retry says more, and its pause may be long.
    return before && message.subtype !== 'api_retry';
  }
  if (message.type !== 'stream_event') return before && message.type === 'assistant';
  return message.parent_tool_use_id ? before : message.event.type !== 'message_stop';
}

/** Puts a word among a turn's messages where a model that was asked has sent nothing for long. */
export async function* withSilences(messages: AsyncIterable<SDKMessage>): AsyncGenerator<SDKMessage | typeof SILENCE> {
  const source = messages[Symbol.asyncIterator]();
  let isAwaited = false;
  for (;;) {
    const next = source.next();
    if (isAwaited && (await isLate(next))) yield SILENCE;
    const { done, value } = await next;
    if (done) return;
    isAwaited = isModelAwaited(value, isAwaited);
    yield value;
  }
}

async function isLate(next: Promise<unknown>): Promise<boolean> {
  const late = Promise.withResolvers<typeof SILENCE>();
  const timer = setTimeout(late.resolve, SILENCE_MS, SILENCE);
  try {
    return (await Promise.race([next, late.promise])) === SILENCE;
  } finally {
    clearTimeout(timer);
  }
}
