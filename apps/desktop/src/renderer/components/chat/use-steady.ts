import { useCallback, useState } from 'react';
import type { Session } from '../../../shared/types.ts';
import { useLatest } from '../../lib/use-latest.ts';

/** Nothing happened but that a streamed text grew. */
export function hasOnlyStreamed(before: Session, after: Session): boolean {
  const fields = Object.keys({ ...before, ...after }) as (keyof Session)[];
  return (
    fields.every((field) => field === 'messages' || before[field] === after[field]) &&
    before.messages.length === after.messages.length &&
    after.messages.every((message, index) => {
      const earlier = before.messages[index]!;
      return message === earlier || (message.isStreaming && earlier.isStreaming);
    })
  );
}

/** For what stands around the conversation: redrawn for every word, it would cost more than the word. */
export function useSteadySession(session: Session): Session {
  const [steady, setSteady] = useState(session);
  if (steady === session || hasOnlyStreamed(steady, session)) return steady;
  setSteady(session);
  return session;
}

/** One function for all renders, which calls that of the last. */
export function useSteadyCallback<Args extends unknown[]>(callback: (...args: Args) => void) {
  const latest = useLatest(callback);
  return useCallback((...args: Args) => latest()(...args), [latest]);
}
