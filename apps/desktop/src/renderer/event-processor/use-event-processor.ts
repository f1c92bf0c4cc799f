/*
 * Wraps the pure event processing with the memory it needs between calls: the streamed text of
 * each session, held in a map. For each event the stored text goes in with the caller's session,
 * and the new text is stored or removed according to the result. The caller has to keep the
 * returned session, pass it in with the next event and carry out the effects.
 */
import { useState } from 'react';
import type { Session } from '../../shared/types.ts';
import { reportError } from '../lib/error-reporter.ts';
import { createEmptySession } from './helpers.ts';
import { processEvent } from './process-event.ts';
import type { AgentEvent, Effect, StreamingState } from './types.ts';

export interface UseEventProcessorResult {
  processAgentEvent: (
    event: AgentEvent,
    session: Session | null | undefined,
    workspaceId: string,
  ) => { session: Session; effects: Effect[] };
  clearStreamingState: (sessionId: string) => void;
  getStreamingState: (sessionId: string) => StreamingState | undefined;
}

/** Details and the original error stay here: they can hold the user's content or file paths. */
function captureAgentError(event: AgentEvent): void {
  if (event.type === 'error') {
    reportError(new Error(event.error), { tags: { errorSource: 'agent' }, extra: { sessionId: event.sessionId } });
  }
  if (event.type === 'typed_error') {
    const { title, message, code, canRetry } = event.error;
    reportError(new Error(`${title ?? 'Agent Error'}: ${message}`), {
      tags: { errorSource: 'agent', errorCode: code ?? 'unknown' },
      extra: { sessionId: event.sessionId, canRetry },
    });
  }
}

/**
 * The three functions share one map through this closure, so a second processor knows nothing of
 * the first one's streams.
 */
export function createEventProcessor(): UseEventProcessorResult {
  const streamingStates = new Map<string, StreamingState>();
  return {
    processAgentEvent(event, known, workspaceId) {
      const { sessionId } = event;
      const session = known ?? createEmptySession(sessionId, workspaceId);
      // The map changes only after this call has returned; if it throws, the text collected so far
      // stays as it was.
      const { state, effects } = processEvent({ session, streaming: streamingStates.get(sessionId) ?? null }, event);
      captureAgentError(event);
      // A state without a stream removes the entry, so the map holds no sessions whose text is
      // finished.
      if (state.streaming) streamingStates.set(sessionId, state.streaming);
      else streamingStates.delete(sessionId);
      return { session: state.session, effects };
    },
    clearStreamingState: (sessionId) => void streamingStates.delete(sessionId),
    getStreamingState: (sessionId) => streamingStates.get(sessionId),
  };
}

/** Keeps the streamed text of each session beside the store: it changes with every delta and is never drawn itself. */
export function useEventProcessor(): UseEventProcessorResult {
  // The function is passed, not called, so React makes the processor on mount and keeps it. A new
  // one on each render would lose the text between deltas.
  const [processor] = useState(createEventProcessor);
  return processor;
}
