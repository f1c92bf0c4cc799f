/*
 * Rebuilds one run of a task from its folder and the stored sessions, without a live run. The log
 * is replayed into nodes and gates, the spec snapshot supplies titles and limits, and the output
 * files supply texts. Those outputs and the logged params then fill a throwaway RunGraph, which is
 * how a gate can show the prompt of a step that has not started. Plans awaiting an answer come
 * from the sessions instead, and both kinds end up in one list of approvals.
 */
import type { SessionHost } from '@velto/shared/protocol/sessions';
import type { TaskApprovalDto, TaskNodeResultDto, TaskResultsDto } from '@velto/shared/protocol/tasks';
import type { NodeOutput, RefContext, Values } from '@velto/shared/tasks/refs';
import type { Verdict } from '@velto/shared/tasks/replies';
import { hasEnded, loggedRunStatus, replayNodes } from '@velto/shared/tasks/run-log';
import { maxRepairsOf, nodeTitle, type TaskSpec } from '@velto/shared/tasks/spec';
import { readNodeOutput, readRunSpecSnapshot, taskFolders } from '@velto/shared/tasks/storage';
import { knownSession } from '../runs/own-sessions.ts';
import { MAX_REPLICAS } from './node-driver.ts';
import { hasOpenPlan } from './plans.ts';
import { buildCore } from './prompts.ts';
import { RunGraph, type RuntimeNode } from './run-graph.ts';

/**
 * Replica ids count from 0 and titles from 1, so "review#0" becomes the title of "review" followed
 * by 1. The index is still a string when tested, so "0" counts as present. Without a spec or a
 * matching node the id itself is the title.
 */
function titleOf(spec: TaskSpec | undefined, rid: string): string {
  const [id, index] = rid.split('#');
  const node = spec?.nodes.find((declared) => declared.id === id);
  if (!node) return rid;
  return index ? `${nodeTitle(node)} ${Number(index) + 1}` : nodeTitle(node);
}

/** As it will be when it starts. A replica's item is in no log before that. */
function findNode(graph: RunGraph, rid: string): RuntimeNode | undefined {
  // Only a replica id differs from its parent's rid, so a plain node never fans out here. The
  // check on children lets several gates of one parent share the first fan-out.
  const parent = graph.nodes.get(rid.split('#')[0]!);
  if (parent && parent.rid !== rid && !parent.children) {
    graph.addReplicas(parent, graph.fanOutItems(parent, MAX_REPLICAS).items);
  }
  return graph.nodes.get(rid);
}

/** Who approves a step reads what it will be given, not the names of that. */
async function openGates(
  spec: TaskSpec | undefined,
  nodeIds: Iterable<string>,
  { nodeOutputs, params = {} }: RefContext,
): Promise<TaskApprovalDto[]> {
  // With no snapshot there is nothing to compose a prompt from, so the ids stand in as titles.
  if (!spec) return Array.from(nodeIds, (nodeId) => ({ nodeId, title: nodeId }));
  const graph = new RunGraph(spec, params);
  // Must precede findNode, because a for_each expression may refer to earlier outputs, and so may
  // the prompts.
  Object.assign(graph.nodeOutputs, nodeOutputs);
  const gates = Array.from(nodeIds, async (nodeId) => {
    const node = findNode(graph, nodeId);
    return { nodeId, title: titleOf(spec, nodeId), prompt: node && (await buildCore(graph, node)) };
  });
  return Promise.all(gates);
}

function openPlans(host: SessionHost, spec: TaskSpec | undefined, nodes: Iterable<TaskNodeResultDto>) {
  const approvals: TaskApprovalDto[] = [];
  for (const { id: nodeId, title, state, sessionId } of nodes) {
    // A plan is looked for only where the replayed state is pending and yet a session exists,
    // which means an attempt had begun.
    if (!spec || !sessionId || state !== 'pending' || !hasOpenPlan(host, spec, nodeId, sessionId)) continue;
    const plan = host.getLastPlan(sessionId);
    if (plan) approvals.push({ nodeId, title, plan: { id: plan.id, text: plan.content, sessionId } });
  }
  return approvals;
}

/** From the disk and the stored sessions, so that it works after a restart. Of the last run when none is named. */
export async function readTaskResults(
  host: SessionHost,
  root: string,
  slug: string,
  wanted?: string | null,
): Promise<TaskResultsDto> {
  const runIds = taskFolders.listRunIds(root, slug);
  // Both null and undefined select the last id in the list. If the task has no runs, the early
  // return below gives an empty result.
  const runId = wanted ?? runIds.at(-1);
  if (!runId) return { slug, runId: null, runIds, nodes: [] };
  const folder = taskFolders.run(root, slug, runId);
  const log = folder.readLog();
  const spec = readRunSpecSnapshot(folder);
  const { nodes: logged, gates } = replayNodes(log);
  const nodes = [...logged].map(([id, { attempt: _attempt, ...node }]) => ({ id, title: titleOf(spec, id), ...node }));
  const verdicts: Verdict[] = [];
  let params: Values | undefined;
  for (const entry of log) {
    if (entry.kind === 'run-started') params = entry.params;
    else if (entry.kind === 'verdict')
      verdicts.push({ result: entry.result, reason: entry.reason, nodes: entry.nodes });
  }
  // After a failed verdict the log still says "verifying" while nodes are redone. With
  // run-verifying at 10 and node-retry at 12, 12 > 10 means a repair is under way, and the status
  // is left undefined below. With neither entry, -1 > -1 is false.
  const isRepairing =
    log.findLastIndex(({ kind }) => kind === 'node-retry') > log.findLastIndex(({ kind }) => kind === 'run-verifying');
  const status = loggedRunStatus(log);
  const runStatus = status === 'verifying' && isRepairing ? undefined : status;
  // Without a prototype, a node called "constructor" finds no inherited value.
  const nodeOutputs: Record<string, NodeOutput> = Object.create(null);
  for (const { id } of nodes) {
    const output = readNodeOutput(folder, id);
    if (output) nodeOutputs[id] = output;
  }
  const approvals = hasEnded(runStatus)
    ? []
    : [...(await openGates(spec, gates, { nodeOutputs, params })), ...openPlans(host, spec, nodes)];
  // Each failed verdict counts as one repair used: fail, fail, pass gives used 2, with pass as the
  // current verdict.
  return {
    slug,
    runId,
    runIds,
    verdict: verdicts.at(-1),
    verdicts,
    repair: { used: verdicts.filter(({ result }) => result === 'fail').length, max: maxRepairsOf(spec) },
    runStatus,
    acceptanceCriteria: spec?.acceptance_criteria,
    pendingApprovals: approvals.length > 0 ? approvals : undefined,
    nodes: nodes.map((node) => ({
      ...node,
      sessionId: knownSession(host, node.sessionId),
      output: nodeOutputs[node.id]?.text || undefined,
    })),
  };
}
