import { say, tell } from '../../i18n/say.ts';
import type { AgentEvent } from './events.ts';

const isSeen = (event: AgentEvent): boolean => {
  if (event.type === 'text_complete') return event.text.trim() !== '';
  if (event.type === 'status') return !event.isRetry;
  return event.type !== 'usage_update' && event.type !== 'text_delta';
};

/**
 * A turn that ends without a word, and without a step, would leave nothing but the user's message in the chat. Only the
 * end of the stream tells: a command's answer comes after "complete", and a turn that was stopped has none.
 */
export async function* tellEmptyAnswer(events: AsyncIterable<AgentEvent>): AsyncGenerator<AgentEvent> {
  let isEmpty = true;
  let isComplete = false;
  for await (const event of events) {
    if (event.type === 'complete') isComplete = true;
    else if (isSeen(event)) isEmpty = false;
    yield event;
  }
  if (isEmpty && isComplete) yield { type: 'error', ...tell({ message: say('engine.notice.emptyAnswer') }) };
}
