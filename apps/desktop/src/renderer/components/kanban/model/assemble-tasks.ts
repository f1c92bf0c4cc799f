import { isSameJson } from '@velto/shared/utils/same';
import type { SessionMeta } from '../../../atoms/sessions/session-meta.ts';
import { getSessionStatus } from '../../../lib/sessions/display/session-state.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import type { KanbanTask, SubtaskRunState } from '../types.ts';
import { statusToColumn } from './placement.ts';
import { mergeSubtaskRows, type SpecNodeSummary } from './subtask-rows.ts';

type Statuses = readonly { id: string; category: string }[];

interface BoardSources {
  statuses: Statuses;
  specNodesBySlug: ReadonlyMap<string, SpecNodeSummary[]>;
  /** The sessions that wait for a permission, or an approval. */
  waiting: { has: (sessionId: string) => boolean };
  /** The one that it runs on, whoever chose it. */
  modelOf: (meta: SessionMeta) => string;
}

export const isTile = (meta: SessionMeta): boolean =>
  !(meta.parentSessionId || meta.isArchived || meta.hidden || meta.taskDraft);

export const childrenOf = (metas: ReadonlyMap<string, SessionMeta>, taskId: string): SessionMeta[] =>
  [...metas.values()].filter(({ parentSessionId }) => parentSessionId === taskId);

export function runStateOf(child: SessionMeta, statuses: Statuses): SubtaskRunState {
  if (statuses.find(({ id }) => id === child.sessionStatus)?.category === 'closed') return 'done';
  // There is no failed status: a run marks a failed node with this one.
  if (child.sessionStatus === 'needs-review') return 'failed';
  if (child.isProcessing) return 'running';
  if (child.lastMessageRole === 'error') return 'failed';
  // A run moves its finished nodes there; any other was stopped or cut off, and has yet to be done.
  if (child.taskRunId && child.kanbanColumn !== 'done') return 'pending';
  return child.messageCount ? 'done' : 'pending';
}

/** A run's step that made a plan rests until somebody approves it. */
const hasOpenPlan = ({ taskRunId, kanbanColumn, lastMessageRole, isProcessing }: SessionMeta): boolean =>
  Boolean(taskRunId) && kanbanColumn === 'in-progress' && lastMessageRole === 'plan' && !isProcessing;

function toTask(meta: SessionMeta, children: SessionMeta[], sources: BoardSources): KanbanTask {
  const { statuses, specNodesBySlug, waiting, modelOf } = sources;
  const isWaiting = (session: SessionMeta) =>
    waiting.has(session.id) || session.awaitsUser === true || hasOpenPlan(session);
  const { id, projectId, taskSlug, isFlagged, isProcessing, createdAt, lastMessageAt, messageCount } = meta;
  const statusId = getSessionStatus(meta);
  const nodes = taskSlug ? specNodesBySlug.get(taskSlug) : undefined;
  const rows = children.map((child) => ({
    id: child.id,
    title: getSessionTitle(child),
    runState: runStateOf(child, statuses),
    model: modelOf(child),
    taskNodeId: child.taskNodeId,
    createdAt: child.createdAt,
    hasPendingPrompt: isWaiting(child),
  }));
  return {
    id,
    projectId,
    taskSlug,
    isFlagged,
    isProcessing,
    createdAt,
    lastMessageAt,
    messageCount,
    statusId,
    title: getSessionTitle(meta),
    column: meta.kanbanColumn ?? statusToColumn(statusId),
    model: modelOf(meta),
    subtasks: mergeSubtaskRows(nodes, rows, modelOf(meta)),
    subtaskTotal: nodes?.length ? undefined : meta.taskNodeCount,
    hasPendingPrompt: isWaiting(meta) || rows.some((row) => row.hasPendingPrompt),
    costUsd: meta.tokenUsage?.costUsd || undefined,
  };
}

const recency = (meta: SessionMeta) => meta.createdAt ?? meta.lastMessageAt ?? 0;

/** Newest first, in every view. */
export function assembleTasks(metas: readonly SessionMeta[], sources: BoardSources): KanbanTask[] {
  const children = Map.groupBy(metas, (meta) => meta.parentSessionId);
  const tiles = metas.filter(isTile).toSorted((a, b) => recency(b) - recency(a));
  return tiles.map((meta) => toTask(meta, children.get(meta.id) ?? [], sources));
}

/** For `memo`: every change of one session assembles all tasks anew. */
export function areTaskPropsEqual<Props extends { task: KanbanTask }>(before: Props, after: Props): boolean {
  const names = Object.keys({ ...before, ...after }) as (keyof Props)[];
  return names.every((name) => (name === 'task' ? isSameJson(before.task, after.task) : before[name] === after[name]));
}
