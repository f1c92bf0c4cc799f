/*
 * Checks that the processor of a window remembers streamed text from one call to the next, and
 * what it reports of agent errors. The error sink is replaced by a mock before each case and put
 * back afterwards, so reports can be read here and don't reach the real sink.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { setErrorSink, type ErrorContext } from '../lib/error-reporter.ts';
import { createEventProcessor } from './use-event-processor.ts';

const report = vi.fn<(error: unknown, context: ErrorContext) => void>();
let restore: () => void;
beforeEach(() => {
  report.mockClear();
  restore = setErrorSink(report);
});
afterEach(() => restore());

describe('the event processor of a window', () => {
  it('keeps the streamed text of a session between its events', () => {
    const processor = createEventProcessor();
    const delta = { type: 'text_delta', sessionId: 's', delta: 'a', turnId: 'T' } as const;
    // No session is known yet, so one is made from the event's session id and the given workspace
    // id.
    const first = processor.processAgentEvent(delta, null, 'w');
    expect(first.session).toMatchObject({ id: 's', workspaceId: 'w', workspaceName: '', isProcessing: true });
    const second = processor.processAgentEvent(delta, first.session, 'w');
    // The caller passes back just the session, so the first `a` can only have come from the
    // processor's own memory.
    expect(processor.getStreamingState('s')?.content).toBe('aa');
    processor.processAgentEvent(
      { type: 'text_complete', sessionId: 's', text: 'aa', turnId: 'T', messageId: 'm', timestamp: 1 },
      second.session,
      'w',
    );
    expect(processor.getStreamingState('s')).toBeUndefined();
  });

  it('reports agent errors without what may hold the user’s content', () => {
    // Both private fields contain the same word, so one search of the context covers them. Title
    // and code are left out to bring up the fallbacks `Agent Error` and `unknown`.
    const error = { message: 'refused', details: ['/home/ada/secret'], originalError: 'secret' } as never;
    createEventProcessor().processAgentEvent({ type: 'typed_error', sessionId: 's', error }, null, 'w');
    const [reported, context] = report.mock.calls[0]!;
    expect((reported as Error).message).toBe('Agent Error: refused');
    expect(context.tags).toEqual({ errorSource: 'agent', errorCode: 'unknown' });
    expect(JSON.stringify(context)).not.toContain('secret');
  });
});
