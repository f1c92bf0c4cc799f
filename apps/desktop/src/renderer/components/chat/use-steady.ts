import { useCallback, useState } from 'react';
import { isSameList } from '@velto/shared/utils/same';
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

/** Every message moves these, and the input shows none of them. */
const BOOKKEEPING = new Set<keyof Session>([
  'messages',
  'messageCount',
  'lastMessageAt',
  'lastMessageRole',
  'lastFinalMessageId',
]);

/** Of the conversation the input knows only whether it has begun, and the calls that a request may be about. */
export function isSameForInput(before: Session, after: Session): boolean {
  const fields = Object.keys({ ...before, ...after }) as (keyof Session)[];
  if (!fields.every((field) => BOOKKEEPING.has(field) || before[field] === after[field])) return false;
  if (before.messages.length === 0 || after.messages.length === 0) return false;
  const callsOf = ({ messages }: Session) => messages.filter(({ role }) => role === 'tool');
  return isSameList(callsOf(before), callsOf(after));
}

/** For what stands around the conversation: redrawn for every word, it would cost more than the word. */
export function useSteadySession(session: Session, isSame = hasOnlyStreamed): Session {
  const [steady, setSteady] = useState(session);
  if (steady === session || isSame(steady, session)) return steady;
  setSteady(session);
  return session;
}

/** One function for all renders, which calls that of the last. */
export function useSteadyCallback<Args extends unknown[]>(callback: (...args: Args) => void) {
  const latest = useLatest(callback);
  return useCallback((...args: Args) => latest()(...args), [latest]);
}
