import { CALL_INTERRUPTED } from '@velto/core/message-rules';
import { isRefusal, type Setback } from '@velto/core/refusal';
import type { ActivityItem } from './turns.ts';

export type Mishap = Setback | 'failed' | 'interrupted';

const DENIED = /: (?:User denied permission|Permission denied by user)/;
/** The lines with which the permission gate ends each refusal. */
const BLOCKED_BY_MODE = /^Effective mode: .+\nLast mode change: /m;

/** Older files tell it by the words that the model was given. */
function readSetback(error: string): Setback {
  if (BLOCKED_BY_MODE.test(error)) return 'blocked';
  return DENIED.test(error) ? 'denied' : 'refused';
}

/** Why a call came to nothing. What was cut off, or what the user, the mode or a check said no to, did not fail. */
export function setbackOf(call: Pick<ActivityItem, 'status' | 'error' | 'setback'>): Mishap | undefined {
  const { status, error = '', setback } = call;
  if (status !== 'error') return undefined;
  if (error === CALL_INTERRUPTED) return 'interrupted';
  // What was noted goes first: a command that ran can print any of the other words.
  return setback ?? (isRefusal(error) ? readSetback(error) : 'failed');
}
