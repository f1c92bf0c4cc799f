/*
 * Feeds turn events through `processEvent` and checks what becomes of the session record. The
 * events of a case are folded one after another, starting from an idle session without a stream.
 * Only the final session is looked at, so effects and the streaming state play no part in these
 * expectations.
 */
import { expect, it } from 'vitest';
import { createEmptySession } from './helpers.ts';
import { processEvent } from './process-event.ts';
import type { AgentEvent, SessionState } from './types.ts';

const idle: SessionState = { session: { ...createEmptySession('s', 'w'), isProcessing: false }, streaming: null };
/**
 * The state after one event is the input of the next, so the order of the arguments is the order
 * of arrival.
 */
const after = (...events: object[]) =>
  events.reduce<SessionState>(
    (state, event) => processEvent(state, { sessionId: 's', ...event } as AgentEvent).state,
    idle,
  ).session;

it('shows a turn that the agent began by itself as running', () => {
  const message = { id: 'm', role: 'info', content: 'Continuing', timestamp: 1 };
  expect(after({ type: 'turn_started', message })).toMatchObject({ isProcessing: true, messages: [message] });
});

it("lets the agent's text stream on past that of a sub-agent", () => {
  // The aside arrives between two deltas of turn `a`. If it ended the stream, `answer` would no
  // longer join `My `.
  const { messages } = after(
    { type: 'text_delta', delta: 'My ', turnId: 'a' },
    { type: 'text_complete', text: 'Aside', isIntermediate: true, parentToolUseId: 't1' },
    { type: 'text_delta', delta: 'answer', turnId: 'a' },
  );
  expect(messages.map(({ content }) => content)).toEqual(['My answer', 'Aside']);
});

it('shows a retry until the model answers, and keeps no record of it', () => {
  const retry = { type: 'status', message: 'Trying again', statusType: 'retrying' };
  expect(after(retry)).toMatchObject({ currentStatus: { message: 'Trying again' }, messages: [] });
  expect(after(retry, { type: 'text_delta', delta: 'Hi' }).currentStatus).toBeUndefined();
});

it('stops announcing a compaction that failed', () => {
  const compacting = { type: 'status', message: 'Compacting conversation...', statusType: 'compacting' };
  expect(after(compacting).messages).toHaveLength(1);
  // No compaction result came before the end of the turn, so the announcement has to go with it.
  expect(after(compacting, { type: 'complete' }).messages).toEqual([]);
});
