import type { SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { Values } from '@velto/shared/tasks/refs';
import {
  hasEnded,
  type ApprovalAnswer,
  type TaskRunEvent,
  type TaskRunLogEntry,
  type TaskRunStatus,
} from '@velto/shared/tasks/run-log';
import type { TaskSpec } from '@velto/shared/tasks/spec';
import {
  loadTaskSpec,
  readNodeOutput,
  taskFolders,
  writeRunSpecSnapshot,
  type TaskRunFolder,
} from '@velto/shared/tasks/storage';
import { say } from '@velto/shared/i18n/say';
import { isPause } from '../runs/ask-session.ts';
import { cutOffNotice } from '../runs/prompt-parts.ts';
import { DEFAULT_MAX_PARALLEL, inBackground, now, type RunDeps } from '../runs/run-deps.ts';
import { RunUsage } from '../runs/usage.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { Board, REVIEW_STATUS } from './board.ts';
import { hydrate } from './hydrate.ts';
import { NodeDriver, type NodeOwner } from './node-driver.ts';
import { hasOpenPlan } from './plans.ts';
import { awaitsApproval, RunGraph, type NodeRecord, type RuntimeNode } from './run-graph.ts';
import { Verification } from './verification.ts';

export interface TaskRunOptions {
  params: Values;
  /** Without one the run is never verified. */
  orchestratorSessionId?: string;
}

/** One run of a task: decides what starts, and when and how the run ends. */
export class ActiveRun implements NodeOwner {
  readonly slug: string;
  readonly runId: string;
  readonly orchestratorSessionId?: string;
  readonly graph: RunGraph;
  readonly folder: TaskRunFolder;
  readonly board: Board;
  readonly #deps: RunDeps;
  readonly #life = new AbortController();
  readonly signal = this.#life.signal;
  readonly #usage = new RunUsage();
  readonly #driver: NodeDriver;
  readonly #verification: Verification;
  #status: TaskRunStatus = 'running';
  #isPublishing = false;

  constructor(spec: TaskSpec, slug: string, runId: string, options: TaskRunOptions, deps: RunDeps) {
    this.slug = slug;
    this.runId = runId;
    this.orchestratorSessionId = options.orchestratorSessionId;
    this.graph = new RunGraph(spec, options.params);
    this.folder = taskFolders.run(deps.workspaceRoot, slug, runId);
    this.board = new Board(deps);
    this.#deps = deps;
    this.#driver = new NodeDriver(this, deps);
    this.#verification = new Verification(this, deps.host, this.#usage);
  }

  isTerminal(): boolean {
    return hasEnded(this.#status);
  }

  start(): void {
    const { orchestratorSessionId, runId } = this;
    const { spec, params } = this.graph;
    this.folder.begin(() => {
      writeRunSpecSnapshot(this.folder, spec);
      this.log({ kind: 'run-started', taskId: spec.id, runId, orchestratorSessionId, params });
    });
    if (orchestratorSessionId) inBackground(this.#deps.host.setTaskNodeCount(orchestratorSessionId, spec.nodes.length));
    this.#begin();
  }

  /** Goes on from a log, whatever that says of the run's end. */
  continueFrom(log: readonly TaskRunLogEntry[]): void {
    const { graph, folder } = this;
    const { host, workspaceId } = this.#deps;
    hydrate(
      graph,
      log,
      (rid) => readNodeOutput(folder, rid),
      // In this order: a plan before a command is only known once the messages are loaded.
      (rid, sessionId = '') =>
        host.getWorkAfterPause(sessionId) !== undefined || hasOpenPlan(host, graph.spec, rid, sessionId),
    );
    this.#verification.hydrate(log);
    writeRunSpecSnapshot(folder, graph.spec);
    this.log({ kind: 'run-resumed' });
    // What was cut off goes on in new sessions; the old tiles would read "in progress" for ever.
    for (const record of [...this.graph.nodes.values(), ...this.graph.restored.values()]) {
      if (record.state !== 'pending') continue;
      this.#endAttempts(record);
      this.board.showStopped(record.sessionId);
    }
    this.#begin();
    // What was accepted or answered in its chat before the run went on may be done by now.
    for (const { sessionId = '' } of graph.inState('running')) {
      const finalText = host.getWorkAfterPause(sessionId)?.answer;
      if (finalText === undefined) continue;
      this.#onSessionComplete({ sessionId, workspaceId, reason: 'complete', finalText, isNewReply: true });
    }
  }

  /** Nodes at work go on; no other starts. */
  pause(): void {
    if (this.#status !== 'running') return;
    this.log({ kind: 'run-paused' });
    this.#status = 'paused';
  }

  resume(): void {
    if (this.#status !== 'paused') return;
    this.log({ kind: 'run-resumed' });
    this.#status = 'running';
    // Whoever has raised the budget in the task since it was used up wants this run to go on.
    const { valid, spec } = loadTaskSpec(this.#deps.workspaceRoot, this.slug) ?? {};
    if (valid) this.graph.spec.token_budget = spec?.token_budget;
    for (const node of this.graph.inState('cancelled')) {
      if (node.sessionId) node.lastFailure = cutOffNotice(node.lastFailure);
      this.#endAttempts(node);
      this.graph.returnToPending(node);
    }
    this.board.showRunning(this.orchestratorSessionId);
    this.advance();
  }

  /** The user may have written on in their chats, whose agents would do the work beside that of the next attempt. */
  #endAttempts({ sessionIds = [], earlierChildren = [] }: NodeRecord): void {
    const { host } = this.#deps;
    for (const replica of earlierChildren) this.#endAttempts(replica);
    for (const id of sessionIds) {
      host.passOnWaiting(id);
      inBackground(host.cancelOpenRequests(id));
      inBackground(host.cancelProcessing(id));
    }
  }

  stop(): void {
    const { orchestratorSessionId: orchestrator } = this;
    if (this.#status === 'verifying' && orchestrator) inBackground(this.#verification.stop(orchestrator));
    this.#finish('stopped');
  }

  /** Lets go without a trace in the log, so that the run can be resumed. */
  detach(): void {
    this.#life.abort();
  }

  /** Of a node before it starts, or of the plan it made. A second click or a stale window can't overturn it. */
  decideApproval(nodeId: string, { decision, reason, planId }: ApprovalAnswer): boolean {
    const node = this.graph.nodes.get(nodeId);
    if (this.signal.aborted || !node) return false;
    const hasPlan = this.#hasPlan(node);
    const plan = hasPlan ? this.#deps.host.getLastPlan(node.sessionId!) : undefined;
    // A window shows a new plan a moment late, and the click was for the one before.
    if (decision === 'approved' && planId !== plan?.id) return false;
    if (!hasPlan && (node.state !== 'pending' || !awaitsApproval(node))) return false;
    this.log({ kind: 'approval-decided', nodeId, decision, reason: reason || undefined });
    node.approval = decision;
    this.advance(() => {
      if (decision === 'rejected')
        this.#driver.fail(node, reason ? say('engine.runs.rejectedFor', { reason }) : say('engine.runs.rejected'));
      else if (hasPlan) this.#driver.acceptPlan(node);
      // Only the gates pause a run by themselves.
      if (!hasPlan) this.resume();
    });
    return true;
  }

  #hasPlan({ rid, state, sessionId }: RuntimeNode): boolean {
    return state === 'running' && hasOpenPlan(this.#deps.host, this.graph.spec, rid, sessionId);
  }

  async waitUntilSettled(): Promise<TaskRunSnapshotDto> {
    if (!this.signal.aborted) await new Promise((resolve) => this.signal.addEventListener('abort', resolve));
    return this.snapshot();
  }

  snapshot(): TaskRunSnapshotDto {
    const { slug, runId, orchestratorSessionId, graph } = this;
    const describe = (node: RuntimeNode) => {
      const { rid: id, state, sessionId, attempt, approvalRequested, approval } = node;
      const isWaiting = (approvalRequested && !approval) || this.#hasPlan(node);
      const awaitingApproval = (isWaiting && !this.isTerminal()) || undefined;
      return { id, state, sessionId, attempt, awaitingApproval };
    };
    return {
      slug,
      runId,
      taskId: graph.spec.id,
      status: this.#status,
      orchestratorSessionId,
      tokensUsed: this.#usage.tokens,
      tokenBudget: graph.spec.token_budget,
      nodes: graph.spec.nodes.map(({ id }) => describe(graph.nodes.get(id)!)),
      replicas: [...graph.nodes.values()].filter(({ replica }) => replica).map(describe),
    };
  }

  log(event: TaskRunEvent): void {
    this.#publish();
    this.folder.append({ ...event, t: now() });
  }

  /** Once for all that happens in a turn: a run writes many lines when it starts or ends. */
  #publish(): void {
    if (this.#isPublishing) return;
    this.#isPublishing = true;
    setImmediate(() => {
      this.#isPublishing = false;
      // One that was let go is at work nowhere, and would read "running" for ever.
      if (!this.signal.aborted || this.isTerminal()) this.#deps.onTaskRunUpdate?.(this.snapshot());
    });
  }

  /** A run whose files can't be written fails, rather than hang or do work that nobody would know of. */
  advance(change?: () => void): void {
    if (this.signal.aborted) return;
    try {
      change?.();
      this.#driver.applyRoutes();
      if (this.#status === 'running') this.#scheduleReady();
    } catch (error) {
      this.#abort(error);
    }
  }

  #begin(): void {
    const stopListening = this.#deps.host.onSessionComplete((event) => this.#onSessionComplete(event));
    this.signal.addEventListener('abort', stopListening);
    this.board.showRunning(this.orchestratorSessionId);
    this.advance();
  }

  #onSessionComplete(event: SessionCompleteEvent): void {
    const { host } = this.#deps;
    const node = this.graph.inState('running').find(({ sessionId }) => sessionId === event.sessionId);
    if (!node) return;
    this.#usage.add(event);
    // It may have made a plan, or used up the budget.
    this.#publish();
    if (isPause(host, event.sessionId, true) || this.#hasPlan(node)) return;
    host.restSession(event.sessionId);
    this.advance(() => this.#driver.complete(node, event));
  }

  #scheduleReady(): void {
    const { graph } = this;
    const { max_parallel: slots = DEFAULT_MAX_PARALLEL, token_budget: budget } = graph.spec;
    const gated = new Set<RuntimeNode>();
    for (let hasMoved = true; hasMoved;) {
      hasMoved = false;
      this.#driver.joinFinishedFanOuts();
      for (const node of graph.inState('pending')) {
        const readiness = graph.readiness(node);
        if (readiness === 'wait') continue;
        if (graph.inFlight >= slots) break;
        if (readiness === 'run' && awaitsApproval(node)) {
          gated.add(node);
          continue;
        }
        const breach = readiness === 'run' && this.#usage.breachOf(budget);
        if (breach) {
          this.log(breach);
          return this.pause();
        }
        if (readiness === 'run') this.#driver.start(node);
        else this.#driver.skip(node, readiness.skip);
        hasMoved = true;
      }
    }
    if (gated.size > 0) this.#requestApproval(gated);
    else if (graph.inFlight === 0) this.#conclude();
  }

  #requestApproval(gated: Iterable<RuntimeNode>): void {
    for (const node of gated) {
      if (!node.approvalRequested) this.log({ kind: 'approval-requested', nodeId: node.rid });
      node.approvalRequested = true;
    }
    this.pause();
    this.board.setStatus(this.orchestratorSessionId, REVIEW_STATUS);
  }

  #conclude(): void {
    if (this.graph.inState('pending', 'running', 'failed', 'cancelled').length > 0) return this.#finish('failed');
    if (!this.orchestratorSessionId) return this.#finish('completed');
    this.log({ kind: 'run-verifying' });
    this.#status = 'verifying';
    this.#verification.judge(this.orchestratorSessionId).then(
      (outcome) => {
        if (outcome === 'repair') this.advance(() => (this.#status = 'running'));
        else if (outcome) this.#finish(outcome);
      },
      (error: unknown) => this.#abort(error),
    );
  }

  #abort(error: unknown): void {
    sessionLogger().error(`Task run ${this.slug}:${this.runId} cannot go on:`, error);
    this.#finish('failed');
  }

  #finish(status: 'completed' | 'failed' | 'stopped'): void {
    if (this.signal.aborted) return;
    this.#status = status;
    this.#life.abort();
    const { host } = this.#deps;
    const running = this.graph.inState('running');
    for (const node of running) {
      if (node.sessionId) {
        inBackground(host.cancelOpenRequests(node.sessionId));
        inBackground(host.cancelProcessing(node.sessionId, true));
      }
      // Also where the log refuses it, or its tile would read "running" for ever.
      node.state = 'cancelled';
    }
    try {
      if (status === 'completed') this.board.showDone(this.orchestratorSessionId);
      if (status === 'failed') this.board.setStatus(this.orchestratorSessionId, REVIEW_STATUS);
      if (status === 'stopped') this.board.showStopped(this.orchestratorSessionId);
      this.log({ kind: `run-${status}` });
      for (const node of running) this.#driver.cancel(node, 'stopped');
    } catch (error) {
      sessionLogger().error(`The end of ${this.slug}:${this.runId} could not be recorded:`, error);
    }
  }
}
