/**
 * Decides from the states of a node's dependencies whether that node runs, waits or is skipped. A
 * missing rule counts as all_success, and nothing is stored between calls.
 */
export const TRIGGER_RULES = ['all_success', 'none_failed_min_one_success', 'one_success', 'all_done'] as const;

type TriggerRule = (typeof TRIGGER_RULES)[number];
export type TriggerOutcome = 'run' | 'wait' | 'skip';
export type NodeRunState = 'pending' | 'running' | 'done' | 'failed' | 'cancelled' | 'skipped';

export const isTerminalDepState = (state: NodeRunState | undefined): boolean =>
  state !== undefined && state !== 'pending' && state !== 'running';

/** What waits on a failure waits for ever; its run fails once nothing else can move. */
export function evaluateTrigger(
  rule: TriggerRule | undefined,
  states: readonly (NodeRunState | undefined)[],
): TriggerOutcome {
  // True for an empty list too: without dependencies, all_success and all_done give run, while the
  // other two rules give skip because no state is done.
  const isSettled = states.every(isTerminalDepState);
  switch (rule ?? 'all_success') {
    case 'all_success':
      if (states.includes('skipped')) return 'skip';
      return states.every((state) => state === 'done') ? 'run' : 'wait';
    case 'one_success':
      if (states.includes('done')) return 'run';
      // For example, skipped with cancelled gives skip, but skipped with failed gives wait.
      return isSettled && !states.includes('failed') ? 'skip' : 'wait';
    case 'none_failed_min_one_success':
      if (!isSettled || states.includes('failed')) return 'wait';
      return states.includes('done') ? 'run' : 'skip';
    case 'all_done':
      return isSettled ? 'run' : 'wait';
  }
}
