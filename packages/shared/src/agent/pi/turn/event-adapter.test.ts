import { expect, it } from 'vitest';
import { quote } from '../../../i18n/say.ts';
import type { PiEvent } from '../protocol.ts';
import { PiEventAdapter } from './event-adapter.ts';

function adapt(...events: PiEvent[]) {
  const adapter = new PiEventAdapter({
    getMiniModel: () => undefined,
    toErrorEvent: (message) => ({ type: 'error', message: quote(message).words }),
  });
  adapter.startTurn('turn');
  return events.flatMap((event) => [...adapter.adaptEvent(event)]);
}

const answer: PiEvent = {
  type: 'message_end',
  message: { content: 'Hi', stopReason: 'stop', usage: { input: 3, output: 7, cacheRead: 20, cacheWrite: 90_000 } },
};

it('counts also what the provider has just put into its cache as part of the context', () => {
  const [, update, complete] = adapt(answer, { type: 'agent_settled' });
  expect(update).toMatchObject({ usage: { inputTokens: 90_023 } });
  expect(complete).toMatchObject({ usage: { inputTokens: 90_023, runInputTokens: 3 } });
});

it('tells no context of before a compaction at the end of a turn', () => {
  const events = adapt(answer, { type: 'compaction_start' }, { type: 'compaction_end' }, { type: 'agent_settled' });
  expect(events.at(-1)).toMatchObject({ type: 'complete', usage: { inputTokens: 0, outputTokens: 7 } });
});

it('tells a tool without a word as done, and not by the record of its empty answer', () => {
  const result = { content: [{ type: 'text', text: '' }] };
  const events = adapt({ type: 'tool_execution_end', toolCallId: 'call', result, isError: false });
  expect(events).toMatchObject([{ type: 'tool_result', result: 'Success' }]);
});
