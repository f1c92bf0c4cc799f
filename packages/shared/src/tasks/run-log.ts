import type { Said } from '@velto/core/said';
import type { Values } from './refs.ts';
import type { Verdict } from './replies.ts';
import type { NodeRunState } from './triggers.ts';

/** "interrupted" is a run that nobody works on and that never ended. */
export type TaskRunStatus = 'running' | 'paused' | 'verifying' | 'interrupted' | 'completed' | 'failed' | 'stopped';
export type ApprovalDecision = 'approved' | 'rejected';

export interface ApprovalAnswer {
  decision: ApprovalDecision;
  reason?: string;
  /** The message of the plan that was read, when it is about one. */
  planId?: string;
}

/** A `nodeId` is that of a node, or of a replica as in "review#0". */
export type TaskRunEvent =
  | { kind: 'run-started'; taskId: string; runId: string; orchestratorSessionId?: string; params?: Values }
  | { kind: 'run-paused' | 'run-resumed' | 'run-stopped' | 'run-verifying' | 'run-completed' | 'run-failed' }
  | { kind: 'node-scheduled' | 'approval-requested'; nodeId: string }
  /** The item is that of a replica. */
  | { kind: 'node-spawned'; nodeId: string; sessionId: string; item?: string }
  | { kind: 'node-fanned-out'; nodeId: string; count: number; total: number }
  | {
      kind: 'node-finished';
      nodeId: string;
      sessionId: string;
      state: NodeRunState;
      reason?: string;
      said?: Said;
      inputsHash?: string;
    }
  /** The reason begins with "loop:" for another iteration, and with "verdict-fail:" for a repair. */
  | { kind: 'node-retry'; nodeId: string; attempt: number; reason: string; carry?: string }
  | { kind: 'approval-decided'; nodeId: string; decision: ApprovalDecision; reason?: string }
  | ({ kind: 'verdict' } & Verdict)
  | { kind: 'budget-breach'; metric: 'tokens' | 'iterations'; value: number; limit: number };

export type TaskRunLogEntry = TaskRunEvent & { t: string };

export const hasEnded = (status: string | undefined): boolean =>
  status === 'completed' || status === 'failed' || status === 'stopped';

const STATUS_AFTER: Partial<Record<TaskRunEvent['kind'], TaskRunStatus>> = {
  'run-resumed': 'running',
  'run-verifying': 'verifying',
  'run-completed': 'completed',
  'run-failed': 'failed',
  'run-stopped': 'stopped',
};

/** Undefined while the nodes of the run are at work or wait. */
export function loggedRunStatus(log: readonly TaskRunLogEntry[]): TaskRunStatus | undefined {
  const status = log.map(({ kind }) => STATUS_AFTER[kind]).findLast(Boolean);
  return status === 'running' ? undefined : status;
}

/** What a log tells of a node or a replica. */
export interface LoggedNode {
  state: NodeRunState;
  attempt: number;
  sessionId?: string;
  /** Why it failed for good. */
  failure?: string;
  said?: Said;
}

/** In the order of their first mention. One that was at work when its log ends has yet to be done. */
export function replayNodes(log: readonly TaskRunLogEntry[]): { nodes: Map<string, LoggedNode>; gates: Set<string> } {
  const nodes = new Map<string, LoggedNode>();
  const gates = new Set<string>();
  for (const entry of log) {
    if (!('nodeId' in entry)) continue;
    const { kind, nodeId } = entry;
    if (kind === 'approval-requested') gates.add(nodeId);
    else if (kind === 'approval-decided') gates.delete(nodeId);
    else {
      const { attempt = 0, sessionId: before } = nodes.get(nodeId) ?? {};
      const end = kind === 'node-finished' ? entry : undefined;
      nodes.set(nodeId, {
        state: end?.state ?? 'pending',
        attempt: kind === 'node-scheduled' ? attempt + 1 : attempt,
        sessionId: ('sessionId' in entry && entry.sessionId) || before,
        ...(end?.state === 'failed' && { failure: end.reason, said: end.said }),
      });
    }
  }
  return { nodes, gates };
}
