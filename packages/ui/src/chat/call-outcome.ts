import type { ActivityItem } from './turns.ts';

/** Why a call came to nothing. What the user, the mode or another check said no to did not fail. */
export type Setback = 'denied' | 'blocked' | 'refused' | 'failed';

const DENIED = /User denied permission|^Call refused: Permission denied by user/;
/** The lines with which the permission gate ends each refusal. */
const BLOCKED_BY_MODE = /^Effective mode: .+\nLast mode change: /m;
/** How the backends word every other no of the gate: an automation's rule, a guide to read first, faulty settings. */
const REFUSED_BY_CHECK = /^(?:PreToolUse:\S+ hook error|Call refused): /;

export function setbackOf({ status, error = '' }: Pick<ActivityItem, 'status' | 'error'>): Setback | undefined {
  if (status !== 'error') return undefined;
  if (BLOCKED_BY_MODE.test(error)) return 'blocked';
  if (DENIED.test(error)) return 'denied';
  return REFUSED_BY_CHECK.test(error) ? 'refused' : 'failed';
}
