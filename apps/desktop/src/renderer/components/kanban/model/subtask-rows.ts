import type { KanbanSubtask, SubtaskRunState } from '../types.ts';

export interface SpecNodeSummary {
  id: string;
  title: string;
  model?: string;
  /** In the task's last run. Not every node has a session that could tell. */
  runState?: SubtaskRunState;
  hasPendingPrompt?: boolean;
}

export interface SubtaskChildRow extends Omit<KanbanSubtask, 'sessionId'> {
  taskNodeId?: string;
  createdAt?: number;
}

const QUICK_ADD_NODE_PREFIX = 'qa-';

/** A subtask that was added on the tile is tied to its node by this id alone. */
export const quickAddNodeId = (sessionId: string): string => QUICK_ADD_NODE_PREFIX + sessionId;
export const quickAddSessionId = (nodeId: string): string | undefined =>
  nodeId.startsWith(QUICK_ADD_NODE_PREFIX) ? nodeId.slice(QUICK_ADD_NODE_PREFIX.length) : undefined;

const toRow = ({ id, title, runState, model, hasPendingPrompt }: SubtaskChildRow): KanbanSubtask => ({
  id,
  sessionId: id,
  title,
  runState,
  model,
  hasPendingPrompt,
});

/** One row for each node, showing its newest attempt, then the children that stand for no node. */
export function mergeSubtaskRows(
  specNodes: readonly SpecNodeSummary[] | undefined,
  children: readonly SubtaskChildRow[],
  fallbackModel: string,
): KanbanSubtask[] {
  const sorted = children.toSorted((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0));
  const loose = new Set(sorted);
  const rows = (specNodes ?? []).map(({ id, title, model, runState, hasPendingPrompt }): KanbanSubtask => {
    const adopted = sorted.filter((child) => child.id === quickAddSessionId(id));
    const attempts = [...adopted, ...sorted.filter((child) => child.taskNodeId === id)];
    for (const attempt of attempts) loose.delete(attempt);
    const latest = attempts.at(-1);
    const row = latest
      ? toRow(latest)
      : { id: `node:${id}`, title, runState: 'pending' as const, model: model || fallbackModel };
    return {
      ...row,
      ...(runState && { runState }),
      ...(hasPendingPrompt && { hasPendingPrompt }),
    };
  });
  return [...rows, ...[...loose].map(toRow)];
}
