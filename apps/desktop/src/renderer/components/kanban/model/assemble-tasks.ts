/*
 * Turns the flat list of sessions into the tasks that the board and the table show. Sessions are
 * grouped by parent once, and each one that counts as a tile is joined with its children, the
 * nodes of its spec and the last run of its slug. What the run says of a step comes before what a
 * child session suggests. The joined rows then go through mergeSubtaskRows, which leaves one for
 * each node and appends the rest.
 */
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { isSameJson } from '@velto/shared/utils/same';
import { stepsOf } from '../../../atoms/board.ts';
import type { SessionMeta } from '../../../atoms/sessions/session-meta.ts';
import { getSessionStatus } from '../../../lib/sessions/display/session-state.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import type { KanbanTask, SubtaskRunState } from '../types.ts';
import { statusToColumn } from './placement.ts';
import { mergeSubtaskRows, type SpecNodeSummary } from './subtask-rows.ts';

/** The sessions by that which made them. */
type Family = ReadonlyMap<string | undefined, readonly SessionMeta[]>;
type Statuses = readonly { id: string; category: string }[];

interface BoardSources {
  statuses: Statuses;
  specNodesBySlug: ReadonlyMap<string, SpecNodeSummary[]>;
  /** The last run of each task. What that knows, no session is asked for. */
  runs: Readonly<Record<string, TaskRunSnapshotDto>>;
  /** The sessions that wait for a permission. */
  waiting: { has: (sessionId: string) => boolean };
  /** The one that it runs on, whoever chose it. */
  modelOf: (meta: SessionMeta) => string;
}

/**
 * A session that is no tile still counts in the family of its parent: an archived child keeps its
 * row and its costs.
 */
export const isTile = (meta: SessionMeta): boolean =>
  !(meta.parentSessionId || meta.isArchived || meta.hidden || meta.taskDraft);

export const childrenOf = (metas: ReadonlyMap<string, SessionMeta>, taskId: string): SessionMeta[] =>
  [...metas.values()].filter(({ parentSessionId }) => parentSessionId === taskId);

/** Of a subtask that no run drives. */
export function runStateOf(child: SessionMeta, statuses: Statuses): SubtaskRunState {
  // The order of these checks decides. A closed status wins even over a session that is still
  // processing, and processing wins over a last message that was an error, since a new attempt is
  // then under way.
  if (statuses.find(({ id }) => id === child.sessionStatus)?.category === 'closed') return 'done';
  if (child.sessionStatus === 'needs-review') return 'failed';
  if (child.isProcessing) return 'running';
  if (child.lastMessageRole === 'error') return 'failed';
  // No messages, or an unknown count, means that it has not begun.
  return child.messageCount ? 'done' : 'pending';
}

/** The node of a replica as in "review#0". */
const nodeIdOf = (id: string) => id.split('#')[0]!;

function openRunOf(run: TaskRunSnapshotDto | undefined): string | undefined {
  if (!run || hasEnded(run.status)) return undefined;
  // One step that awaits approval makes the whole run "waiting", whatever its own status says.
  return stepsOf(run).some(({ awaitingApproval }) => awaitingApproval) ? 'waiting' : run.status;
}

function toTask(meta: SessionMeta, family: Family, sources: BoardSources): KanbanTask {
  const { statuses, specNodesBySlug, runs, waiting, modelOf } = sources;
  const { id, projectId, taskSlug = '', isFlagged, createdAt, messageCount } = meta;
  const statusId = getSessionStatus(meta);
  const run = runs[taskSlug];
  const steps = run ? stepsOf(run) : [];
  // Those of earlier runs would pile up beside the last one's.
  const children = (family.get(id) ?? []).filter(({ taskRunId }) => !run || !taskRunId || taskRunId === run.runId);
  const isWaiting = (session: SessionMeta) => waiting.has(session.id) || session.awaitsUser === true;
  // The state is taken from the step with the node's exact id, but a prompt is also looked for in
  // replicas: "review#1" awaiting approval marks the node "review".
  const nodes = specNodesBySlug.get(taskSlug)?.map((node) => ({
    ...node,
    runState: steps.find((step) => step.id === node.id)?.state,
    hasPendingPrompt:
      steps.some((step) => step.awaitingApproval && nodeIdOf(step.id) === node.id) ||
      children.some((child) => nodeIdOf(child.taskNodeId ?? '') === node.id && isWaiting(child)),
  }));
  const rows = children.map((child) => {
    const step = steps.find((one) => one.id === child.taskNodeId);
    // Undefined for a child whose node is not in the spec. It then keeps its own taskNodeId,
    // matches no node in the merge and ends up among the loose rows.
    const node = nodes?.find((one) => one.id === nodeIdOf(child.taskNodeId ?? ''));
    // A replica takes the node's title, because "a#0" differs from "a"; a child that runs the node
    // itself shows its session title. Giving replicas the node's plain id lets the merge gather
    // them in one row.
    return {
      id: child.id,
      title: node && node.id !== child.taskNodeId ? node.title : getSessionTitle(child),
      runState: step?.state ?? runStateOf(child, statuses),
      model: modelOf(child),
      taskNodeId: node?.id ?? child.taskNodeId,
      createdAt: child.createdAt,
      hasPendingPrompt: isWaiting(child) || step?.awaitingApproval,
    };
  });
  return {
    id,
    projectId,
    taskSlug,
    isFlagged,
    openRun: openRunOf(run),
    isProcessing: meta.isProcessing || run?.status === 'running' || run?.status === 'verifying',
    createdAt,
    // Its own chat is silent while its steps work.
    lastMessageAt: Math.max(...[meta, ...children].map((session) => session.lastMessageAt ?? 0)) || undefined,
    messageCount,
    statusId,
    title: getSessionTitle(meta),
    column: meta.kanbanColumn ?? statusToColumn(statusId),
    model: modelOf(meta),
    subtasks: mergeSubtaskRows(nodes, rows, modelOf(meta)),
    subtaskTotal: nodes?.length ? undefined : meta.taskNodeCount,
    hasPendingPrompt:
      isWaiting(meta) || rows.some((row) => row.hasPendingPrompt) || steps.some((step) => step.awaitingApproval),
    costUsd: costOf(meta, family) || undefined,
  };
}

/** With all that it had others do. */
const costOf = ({ id, tokenUsage }: SessionMeta, family: Family): number =>
  (family.get(id) ?? []).reduce((sum, child) => sum + costOf(child, family), tokenUsage?.costUsd ?? 0);

/**
 * Sessions without any date count as 0 and come last.
 */
const recency = (meta: SessionMeta) => meta.createdAt ?? meta.lastMessageAt ?? 0;

/** Newest first, in every view. */
export function assembleTasks(metas: readonly SessionMeta[], sources: BoardSources): KanbanTask[] {
  // Grouped before tiles are picked, so that children, and their children in turn, can be found
  // for rows and costs.
  const family = Map.groupBy(metas, (meta) => meta.parentSessionId);
  const tiles = metas.filter(isTile).toSorted((a, b) => recency(b) - recency(a));
  return tiles.map((meta) => toTask(meta, family, sources));
}

/** For `memo`: every change of one session assembles all tasks anew. */
export function areTaskPropsEqual<Props extends { task: KanbanTask }>(before: Props, after: Props): boolean {
  // Names from both sides are needed, or a prop that was added or removed could go unnoticed. The
  // task is compared by content, as it is a new object each time; other props by identity, so a
  // callback made anew on each render defeats the memo.
  const names = Object.keys({ ...before, ...after }) as (keyof Props)[];
  return names.every((name) => (name === 'task' ? isSameJson(before.task, after.task) : before[name] === after[name]));
}
