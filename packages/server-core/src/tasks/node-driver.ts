/*
 * Takes nodes through their attempts: start chooses between fanning out, joining, settling at once
 * and asking a session, and complete judges the reply when the session ends. From there a node
 * succeeds, fails, is retried or begins another iteration of its loop. The state lives on the
 * nodes and in the graph's nodeOutputs, and what happens is logged so that hydrate can rebuild it.
 * Work that awaits something checks afterwards whether its attempt is still the current one, and
 * settles nodes through the owner's advance. The synchronous methods leave it to their caller to
 * start what became possible.
 */
import { createHash } from 'node:crypto';
import type { CreateSessionOptions, SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import { parseRoute } from '@velto/shared/tasks/replies';
import type { TaskRunEvent } from '@velto/shared/tasks/run-log';
import { fansOut, isJoinKind, nodeTitle } from '@velto/shared/tasks/spec';
import { writeNodeOutput, type TaskRunFolder } from '@velto/shared/tasks/storage';
import { isTerminalDepState, type NodeRunState } from '@velto/shared/tasks/triggers';
import { evaluateWhen, parseWhen } from '@velto/shared/tasks/when';
import { openPath } from '@velto/shared/workspaces/inside';
import { type EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import { answerOf, failureOf } from '../runs/ask-session.ts';
import { aggregatePreamble, behaviourFor } from '../runs/behaviour.ts';
import { failureNotice, fillTemplate } from '../runs/prompt-parts.ts';
import { permissionModeOf, type RunDeps } from '../runs/run-deps.ts';
import { REVIEW_STATUS, RUNNING_STATUS, type Board } from './board.ts';
import { aggregationMessage, buildCore, nodeMessage } from './prompts.ts';
import type { RunGraph, RuntimeNode } from './run-graph.ts';
import { tellWrittenBefore } from './written-before.ts';

export const MAX_REPLICAS = 24;
const SEPARATOR = '\n\n---\n\n';

/**
 * Keys of the texts for an attempt that throws, depending on whether the node's own work or the
 * combining of results was being started.
 */
type AttemptFailure = 'engine.runs.notStarted' | 'engine.runs.aggregate';

export interface NodeOwner {
  readonly slug: string;
  readonly runId: string;
  readonly orchestratorSessionId?: string;
  readonly graph: RunGraph;
  readonly folder: TaskRunFolder;
  readonly board: Board;
  /** Aborted when the run has ended or was let go. */
  readonly signal: AbortSignal;
  log(event: TaskRunEvent): void;
  /** Makes the change, then starts what can start. */
  advance(change?: () => void): void;
}

/** Takes each attempt of a node from its start to its end. */
export class NodeDriver {
  readonly #run: NodeOwner;
  readonly #graph: RunGraph;
  readonly #deps: RunDeps;
  /** Attempts are numbered anew in each iteration of a loop, so their number doesn't tell them apart. */
  readonly #attempts = new WeakMap<RuntimeNode, object>();

  constructor(run: NodeOwner, deps: RunDeps) {
    this.#run = run;
    this.#graph = run.graph;
    this.#deps = deps;
  }

  /** What needs no session is settled before this returns. */
  start(node: RuntimeNode): void {
    const { rid, spec } = node;
    // Attempts count from 1 once started. The session is cleared so that a failure before the next
    // one exists is not put down to the session of the attempt before.
    Object.assign(node, { state: 'running', attempt: node.attempt + 1, sessionId: undefined });
    this.#run.log({ kind: 'node-scheduled', nodeId: rid });
    // Fanning out is checked first, so it takes precedence over the node's kind. Without the check
    // for replica, a replica whose spec fans out would expand again. An approval without a prompt
    // has no work to do and gives the text "approved".
    if (fansOut(spec) && !node.replica) this.#expand(node);
    else if (isJoinKind(spec.kind)) this.#combine(node, this.#graph.outputsOf(this.#graph.edges.get(rid) ?? []));
    else if (spec.kind === 'approval' && !spec.prompt?.trim()) this.#succeed(node, 'approved');
    else this.#attempt(node, 'engine.runs.notStarted', (isCurrent) => this.#dispatch(node, isCurrent));
  }

  /** The node's session works on, and tells the end as ever. */
  acceptPlan(node: RuntimeNode): void {
    // Begins a new attempt for isCurrent but leaves the attempt number alone, so accepting a plan
    // uses up no retry. A late failure from sending the original message no longer counts. The
    // node must be running and have a session.
    this.#attempt(node, 'engine.runs.notStarted', () => this.#deps.host.acceptPlan(node.sessionId!));
  }

  /**
   * A node that fanned out stays running while its replicas work, and this is what ends it.
   * isJoined guards against a second join while the first one is still combining the results in a
   * session.
   */
  joinFinishedFanOuts(): void {
    for (const node of this.#graph.inState('running')) {
      const { children } = node;
      if (!children || node.isJoined || !children.every(({ state }) => isTerminalDepState(state))) continue;
      node.isJoined = true;
      // One failed or cancelled replica fails the whole node: with 1 of 5 failed, the other four
      // results are not combined.
      const failed = children.filter(({ state }) => state === 'failed' || state === 'cancelled');
      const done = children.filter(({ state }) => state === 'done').map(({ rid }) => rid);
      if (failed.length > 0)
        this.fail(node, say('engine.runs.replicas', { failed: failed.length, total: children.length }));
      else this.#combine(node, this.#graph.outputsOf(done));
    }
  }

  /** Asked before anything starts, so that a choice also holds after a restart and after a repair. */
  applyRoutes(): void {
    for (const node of this.#graph.inState('done')) {
      if (!node.route) continue;
      for (const { id } of this.#graph.branchesOf(node)) {
        const branch = this.#graph.nodes.get(id)!;
        // Branches that have left pending are not touched, so asking again changes nothing. With
        // the route "fix" and the branches "fix" and "ship", "ship" is skipped.
        if (id !== node.route && branch.state === 'pending') this.skip(branch, `route chose "${node.route}"`);
      }
    }
  }

  skip(node: RuntimeNode, reason: string): void {
    // What it gave before a repair no longer holds.
    delete this.#graph.nodeOutputs[node.rid];
    // Cleared before settling, so that the log entry does not name the session of an earlier
    // attempt.
    node.sessionId = undefined;
    this.#settle(node, 'skipped', reason);
  }

  /**
   * Settles the node at once; unlike a failure, a cancellation does not look at the retry setting.
   */
  cancel(node: RuntimeNode, reason: string): void {
    this.#run.board.showStopped(node.sessionId);
    this.#settle(node, 'cancelled', reason);
  }

  fail(node: RuntimeNode, reason: EngineText): void {
    const { rid, spec, attempt, sessionId } = node;
    const { limit = -1, when = 'error' } = spec.retry ?? {};
    // With a limit of 2, attempts 1 and 2 are followed by another and attempt 3 settles as failed;
    // without a retry setting the limit of -1 makes the first failure final. A node with replicas
    // is not retried as a whole, and a rejected approval is not asked for again.
    if (attempt > limit || when !== 'error' || node.children || node.approval === 'rejected') {
      this.#settle(node, 'failed', reason);
      return this.#run.board.setStatus(sessionId, REVIEW_STATUS);
    }
    Object.assign(node, { state: 'pending', lastFailure: failureNotice(reason.words) });
    this.#run.board.showStopped(sessionId);
    // Logs the bare reason and not the notice made from it, because hydrate wraps the reason in
    // failureNotice itself.
    this.#run.log({ kind: 'node-retry', nodeId: rid, attempt, reason: reason.words });
  }

  complete(node: RuntimeNode, event: SessionCompleteEvent): void {
    if (event.reason === 'interrupted') return this.cancel(node, event.reason);
    if (event.reason !== 'complete') return this.fail(node, failureOf(event));
    const reply = answerOf(event);
    // The reply is checked before the loop looks at it, so a rejected reply takes the retry path
    // and does not use up an iteration.
    const rejection = this.#reject(node, reply);
    if (rejection) return this.fail(node, rejection);
    if (this.#maybeLoop(node, reply)) return;
    if (node.spec.kind === 'route') node.route = parseRoute(reply);
    this.#succeed(node, reply);
    this.#run.board.showDone(node.sessionId);
  }

  #settle(node: RuntimeNode, state: NodeRunState, reason?: string | EngineText): void {
    node.state = state;
    const { rid: nodeId, sessionId = '' } = node;
    // Only a done node logs its hash. A hash kept for another end could later pass for that of a
    // valid result.
    const inputsHash = state === 'done' ? node.inputsHash : undefined;
    this.#run.log({ kind: 'node-finished', nodeId, sessionId, state, inputsHash, ...tell({ reason }) });
  }

  #succeed(node: RuntimeNode, text: string, reason?: string): void {
    // Written before the entry that says done, so that a replay which finds the node done also
    // finds its output. If the run is cut off in between, the node counts as running and is done
    // again.
    writeNodeOutput(this.#run.folder, node.rid, { text });
    this.#graph.nodeOutputs[node.rid] = { text };
    // pendingHash belongs to the attempt that has just succeeded; until now inputsHash still
    // described the output before it.
    Object.assign(node, { mustRerun: false, inputsHash: node.pendingHash });
    this.#settle(node, 'done', reason);
  }

  #reject(node: RuntimeNode, reply: string): EngineText | undefined {
    const { kind, outputs } = node.spec;
    // An empty reply is refused here only when the spec declares outputs; other nodes may still
    // have it refused by the check of their kind.
    if (outputs?.length && !reply.trim()) return say('engine.runs.noOutput');
    if (kind !== 'route') return behaviourFor(kind)?.read?.(reply);
    const choice = parseRoute(reply);
    if (!choice) return say('engine.runs.noBranch');
    const ids = this.#graph.branchesOf(node).map(({ id }) => id);
    // The choice has to be one of the node's own branches. If it is "deploy" while the branches
    // are "fix" and "ship", the reason lists both, and a retry shows that to the agent.
    return ids.includes(choice) ? undefined : say('engine.runs.wrongBranch', { id: choice, ids: ids.join(', ') });
  }

  /** False when the reply is the node's last. */
  #maybeLoop(node: RuntimeNode, reply: string): boolean {
    const {
      rid,
      spec: { loop },
      iteration = 1,
    } = node;
    if (!loop) return false;
    // Kept in memory only: an intermediate reply does not get into the run's folder, as the file
    // is written when the node succeeds.
    this.#graph.nodeOutputs[rid] = { text: reply };
    const resolve = (text: string) => fillTemplate(text, { output: reply }, this.#graph.interpolate);
    const until = parseWhen(loop.until);
    // A condition that cannot be parsed ends the loop as if it were met, and the reply is
    // accepted.
    if ('error' in until || evaluateWhen(until, resolve)) return false;
    // With a max of 3, iterations 1 and 2 can lead to another and an unmet condition in the third
    // is a failure. If fail allows a retry, the iteration is kept, so the third one is repeated.
    // Both ways return true, since the node is dealt with.
    if (iteration >= loop.max) {
      this.fail(node, say('engine.runs.loopEnded', { max: loop.max, until: loop.until }));
      return true;
    }
    const carry = loop.carry === undefined ? reply : resolve(loop.carry);
    // Each iteration gets its full number of retries. Emptying sessionIds keeps the next message
    // from taking in what was written in sessions of the iteration before.
    Object.assign(node, {
      state: 'pending',
      iteration: iteration + 1,
      attempt: 0,
      carry,
      lastFailure: undefined,
      sessionIds: [],
      inputsHash: undefined,
    });
    this.#run.board.showStopped(node.sessionId);
    // hydrate recognises the entry by the "loop:" at the start of the reason and takes attempt as
    // the iteration to come, so the two places must agree on both.
    this.#run.log({
      kind: 'node-retry',
      nodeId: rid,
      attempt: iteration + 1,
      reason: `loop: ${loop.until} not satisfied yet`,
      carry,
    });
    return true;
  }

  #expand(node: RuntimeNode): void {
    const { items, total } = this.#graph.fanOutItems(node, MAX_REPLICAS);
    // No items is a success with an empty text, so nodes that depend on this one can go on.
    if (items.length === 0) return this.#succeed(node, '', 'nothing to fan out over');
    this.#graph.addReplicas(node, items);
    // A repair has to reach those who do the work.
    for (const replica of node.children!) replica.lastFailure ??= node.lastFailure;
    // The node gets no session and stays running; joinFinishedFanOuts ends it once its replicas
    // have ended.
    this.#run.log({ kind: 'node-fanned-out', nodeId: node.rid, count: items.length, total });
  }

  #combine(node: RuntimeNode, parts: string[]): void {
    const preamble = aggregatePreamble(node.spec.aggregate);
    // Without a preamble no agent is needed: the parts are joined with a separator and the node is
    // done at once.
    if (!preamble) return this.#succeed(node, parts.join(SEPARATOR));
    const message = aggregationMessage(this.#graph, node, preamble, parts);
    this.#attempt(node, 'engine.runs.aggregate', (isCurrent) => this.#spawn(node, isCurrent, message));
  }

  /** Sending settles with the turn, so its failure can come long after the node has moved on. */
  #attempt(node: RuntimeNode, failure: AttemptFailure, work: (isCurrent: () => boolean) => Promise<void>): void {
    // An empty object serves as identity. isCurrent turns false when the run ends, the node leaves
    // the running state or a newer attempt replaces this object, so work has to ask it again after
    // an await before changing the node.
    const attempt = {};
    this.#attempts.set(node, attempt);
    const isCurrent = () =>
      !this.#run.signal.aborted && node.state === 'running' && this.#attempts.get(node) === attempt;
    work(isCurrent).catch((error: unknown) => {
      // An error from an attempt that was overtaken is dropped; it would otherwise fail the
      // attempt that followed.
      if (isCurrent()) this.#run.advance(() => this.fail(node, say(failure, { reason: reasonOf(error) })));
    });
  }

  async #dispatch(node: RuntimeNode, isCurrent: () => boolean): Promise<void> {
    if (node.spec.cache === 'pure') {
      // Of the inputs as they are: two summaries of one text differ.
      const core = await buildCore(this.#graph, node);
      if (!isCurrent()) return;
      // Held apart from inputsHash until the node succeeds, so a failed attempt does not make an
      // old output look as if it came from the new inputs.
      node.pendingHash = createHash('sha256').update(`${node.rid}\n${core}`).digest('hex');
      const output = this.#graph.nodeOutputs[node.rid];
      // A hit needs a stored output, the same filled-in prompt and no demand to rerun. It settles
      // through advance because an await lies behind it and dependents may now start.
      if (output && !node.mustRerun && node.inputsHash === node.pendingHash) {
        return this.#run.advance(() => this.#succeed(node, output.text, 'cache hit'));
      }
    }
    const { llmConnection } = this.#sessionOptions(node);
    // Being overtaken during the summaries is noticed in #spawn, before it creates a session.
    const core = await buildCore(this.#graph, node, (text) => this.#deps.summarize(text, llmConnection));
    await this.#spawn(node, isCurrent, nodeMessage(this.#graph, node, core));
  }

  /** The message is ready before its chat is there: the answer to what a user writes first would count as the result. */
  async #spawn(node: RuntimeNode, isCurrent: () => boolean, task: string): Promise<void> {
    const { host, workspaceId } = this.#deps;
    const earlier = node.sessionIds ?? [];
    const message = task + (await tellWrittenBefore(host, earlier));
    if (!isCurrent()) return;
    const { id: sessionId } = await host.createSession(workspaceId, this.#sessionOptions(node));
    // The attempt was overtaken while the session was being created. Neither the node nor the log
    // knows the session yet, so this is the one place that can remove it.
    if (!isCurrent()) return host.deleteSession(sessionId);
    Object.assign(node, { sessionId, sessionIds: [...earlier, sessionId] });
    // Logged before the message is sent, so that a restart during the turn finds the session that
    // belongs to the node.
    this.#run.log({ kind: 'node-spawned', nodeId: node.rid, sessionId, item: node.item });
    await host.setKanbanColumn(sessionId, 'in-progress');
    // Moving the tile took time in which the node may have been cancelled, so the attempt is
    // checked once more before the agent is set to work.
    if (isCurrent()) await host.askForRun(sessionId, message);
  }

  #sessionOptions({ rid, spec, replica }: RuntimeNode): CreateSessionOptions {
    const { slug, runId, orchestratorSessionId: parentSessionId, board } = this.#run;
    const { defaults, sources, project, cwd } = this.#graph.spec;
    const { workspaceRoot } = this.#deps;
    // The node's own model and connection come before the task's defaults. With a parent session
    // its project is used even when it has none, while the working directory falls back to the
    // task's cwd. Replicas are numbered from 1 in their names, so index 0 becomes "Solve each 1".
    return {
      parentSessionId,
      taskSlug: slug,
      taskRunId: runId,
      taskNodeId: rid,
      name: replica ? `${nodeTitle(spec)} ${replica.index + 1}` : nodeTitle(spec),
      model: spec.model ?? defaults?.model,
      llmConnection: spec.llmConnection ?? defaults?.llmConnection,
      permissionMode: permissionModeOf(this.#graph.spec, spec),
      labels: spec.labels,
      applyTaskLabel: true,
      enabledSourceSlugs: sources?.length ? sources : undefined,
      // The task may have been moved since, or its project deleted.
      projectId: parentSessionId ? this.#deps.host.getSessionProjectId(parentSessionId) : project,
      workingDirectory:
        (parentSessionId && this.#deps.host.getSessionWorkingDirectory(parentSessionId)) ||
        (cwd && openPath(workspaceRoot, cwd)),
      sessionStatus: board.known(RUNNING_STATUS),
    };
  }
}
