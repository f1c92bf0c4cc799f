import { isRefusal } from '@velto/core/refusal';
import type { ActivityItem } from './turns.ts';

/** Why a call came to nothing. What the user, the mode or another check said no to did not fail. */
export type Setback = 'denied' | 'blocked' | 'refused' | 'failed';

const DENIED = /: (?:User denied permission|Permission denied by user)/;
/** The lines with which the permission gate ends each refusal. */
const BLOCKED_BY_MODE = /^Effective mode: .+\nLast mode change: /m;

export function setbackOf({ status, error = '' }: Pick<ActivityItem, 'status' | 'error'>): Setback | undefined {
  if (status !== 'error') return undefined;
  // First of all: a command that ran can print any of the other words.
  if (!isRefusal(error)) return 'failed';
  if (BLOCKED_BY_MODE.test(error)) return 'blocked';
  return DENIED.test(error) ? 'denied' : 'refused';
}
