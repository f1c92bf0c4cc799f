/*
 * Rebuilds the state of a task run by replaying its log into a graph. changesOf turns an entry
 * into a partial record, which is assigned to the node or replica it names; the entries must come
 * in log order, as later ones overwrite earlier ones. A second pass compares the records with the
 * stored outputs and the paused sessions, and sets back to pending what has to run again. The last
 * pass drops replicas whose items may change. The graph is changed in place and nothing is started
 * here.
 */
import type { NodeOutput } from '@velto/shared/tasks/refs';
import { parseRoute } from '@velto/shared/tasks/replies';
import type { TaskRunLogEntry } from '@velto/shared/tasks/run-log';
import { cutOffNotice, failureNotice } from '../runs/prompt-parts.ts';
import { rejectionNotice } from './prompts.ts';
import type { NodeRecord, RunGraph } from './run-graph.ts';

/**
 * This prefix is how a replay tells a repair from a plain retry. If it changed, repairs in logs
 * written before would be read as ordinary failures and would keep their old approval.
 */
export const REPAIR_PREFIX = 'verdict-fail: ';

/** Who approved a node has read what it was given then; now it may send or delete something else. */
export const repairChanges = (reason: string): Partial<NodeRecord> => ({
  lastFailure: rejectionNotice(reason),
  iteration: undefined,
  carry: undefined,
  approval: undefined,
  approvalRequested: undefined,
});

function retryChanges({
  attempt,
  reason,
  carry,
}: Extract<TaskRunLogEntry, { kind: 'node-retry' }>): Partial<NodeRecord> {
  // For a loop the driver logs the coming iteration as the attempt, so attempt 2 restores
  // iteration 2. Attempts and sessions start afresh with it.
  if (reason.startsWith('loop:'))
    return { iteration: attempt, carry, attempt: 0, lastFailure: undefined, sessionIds: [] };
  if (!reason.startsWith(REPAIR_PREFIX)) return { lastFailure: failureNotice(reason) };
  return repairChanges(reason.slice(REPAIR_PREFIX.length));
}

function changesOf(record: NodeRecord, entry: TaskRunLogEntry): Partial<NodeRecord> {
  switch (entry.kind) {
    case 'node-scheduled':
      // The entry has no attempt number, so the entries are counted: scheduled, retried after a
      // failure and scheduled again gives 2. An undefined value is assigned too, which clears the
      // session of the attempt before.
      return { state: 'running', attempt: record.attempt + 1, sessionId: undefined };
    case 'node-spawned':
      return {
        sessionId: entry.sessionId,
        sessionIds: [...(record.sessionIds ?? []), entry.sessionId],
        item: entry.item,
      };
    case 'approval-requested':
      return { approvalRequested: true };
    case 'approval-decided':
      return { approval: entry.decision };
    case 'node-retry':
      return { state: 'pending', ...retryChanges(entry) };
    case 'node-finished':
      return { state: entry.state, inputsHash: entry.inputsHash };
    default:
      return {};
  }
}

/** The node of these replicas will fan out afresh. */
function dropReplicas({ nodes, restored }: RunGraph, parentId: string): void {
  // The "#" in the prefix keeps node "a" from claiming "ab#0". Dropped records move to the
  // parent's earlierChildren, so they are not lost with the entry.
  const parent = nodes.get(parentId);
  for (const [rid, record] of restored) {
    if (!rid.startsWith(`${parentId}#`)) continue;
    restored.delete(rid);
    if (parent) parent.earlierChildren = [...(parent.earlierChildren ?? []), record];
  }
}

/**
 * Brings a new graph to where its log ends. What was cut off runs again, and so does a node whose output is gone; a
 * session that stopped for its user goes on with its node.
 */
export function hydrate(
  graph: RunGraph,
  log: readonly TaskRunLogEntry[],
  loadOutput: (rid: string) => NodeOutput | undefined,
  hasPaused: (rid: string, sessionId?: string) => boolean,
): void {
  const { nodes, restored } = graph;
  for (const entry of log) {
    if (!('nodeId' in entry)) continue;
    const { nodeId } = entry;
    // A replica has no node in the new graph yet, so the first entry that names one, such as
    // "solve#0", creates its record.
    if (nodeId.includes('#') && !restored.has(nodeId)) restored.set(nodeId, { state: 'pending', attempt: 0 });
    const record = nodes.get(nodeId) ?? restored.get(nodeId);
    if (record) Object.assign(record, changesOf(record, entry));
    if (entry.kind === 'node-finished') dropReplicas(graph, nodeId);
  }
  for (const [rid, record] of [...nodes, ...restored]) {
    const output = record.state === 'done' ? loadOutput(rid) : undefined;
    // A done node without output, a running one without a paused session and a cancelled one all
    // become pending. Failed and skipped ones stay as they are.
    if (output) graph.nodeOutputs[rid] = output;
    else if (record.state === 'running' && hasPaused(rid, record.sessionId)) continue;
    else if (record.state !== 'failed' && record.state !== 'skipped') {
      const wasAtWork = record.sessionId && (record.state === 'running' || record.state === 'cancelled');
      if (wasAtWork) record.lastFailure = cutOffNotice(record.lastFailure);
      record.state = 'pending';
    }
    // The log does not hold the chosen branch, so it is read again from the output.
    if (output && nodes.get(rid)?.spec.kind === 'route') record.route = parseRoute(output.text);
    // Has to come after the cases above, which would leave a rejected node pending and let it run.
    if (record.approval === 'rejected') record.state = 'failed';
  }
  // What runs again may give other items.
  for (const [rid, dependencies] of graph.edges) {
    if ([...dependencies].some((id) => nodes.get(id)?.state === 'pending')) dropReplicas(graph, rid);
  }
}
