import type { ActivityItem } from './turns.ts';

/** Why a call came to nothing. What the user or the mode said no to did not fail. */
export type Setback = 'denied' | 'blocked' | 'failed';

const DENIED = /User denied permission/;
/** The lines with which the permission gate ends each refusal. */
const BLOCKED_BY_MODE = /^Effective mode: .+\nLast mode change: /m;

export function setbackOf({ status, error = '' }: Pick<ActivityItem, 'status' | 'error'>): Setback | undefined {
  if (status !== 'error') return undefined;
  if (BLOCKED_BY_MODE.test(error)) return 'blocked';
  return DENIED.test(error) ? 'denied' : 'failed';
}
