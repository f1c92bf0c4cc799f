/*
 * Holds the live runs of a workspace in a map keyed by slug and run id, and sends each request
 * either to the held run or to the files on disk. A run enters the map by being started, or by
 * being rebuilt from its log when it is resumed or an approval is answered after a restart. Ended
 * runs stay in the map until detach, so looking for an active one has to check its state as well.
 * One orchestrator session may serve only one active run at a time, which both ways in check
 * first.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { resolveParams } from '@velto/shared/flows/values';
import type { TaskRunRequest, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { Values } from '@velto/shared/tasks/refs';
import { hasEnded, loggedRunStatus, type ApprovalAnswer } from '@velto/shared/tasks/run-log';
import type { TaskSpec } from '@velto/shared/tasks/spec';
import { listTaskSlugs, loadTaskSpec, readRunSpecSnapshot, taskFolders } from '@velto/shared/tasks/storage';
import { knownSession } from '../runs/own-sessions.ts';
import { inBackground, type RunDeps } from '../runs/run-deps.ts';
import { StoredRuns } from './stored-runs.ts';
import { ActiveRun } from './task-run.ts';

function paramsOrThrow(spec: TaskSpec, given?: Values): Values {
  const resolved = resolveParams(spec, given, 'task');
  if (!resolved.ok) throw new Error(resolved.error);
  return resolved.params;
}

/** The task runs of one workspace. */
export class TaskRunner {
  readonly root: string;
  readonly #deps: RunDeps;
  readonly #runs = new Map<string, ActiveRun>();
  readonly #stored: StoredRuns;

  constructor(deps: RunDeps) {
    this.root = deps.workspaceRoot;
    this.#deps = deps;
    this.#stored = new StoredRuns(deps.host, deps.workspaceRoot);
  }

  get(slug: string, runId: string): ActiveRun | undefined {
    return this.#runs.get(`${slug}:${runId}`);
  }

  /**
   * The held run must come first: the stored reading calls whatever has not ended "interrupted",
   * even a run at work.
   */
  snapshotOf(slug: string, runId: string): TaskRunSnapshotDto {
    return this.get(slug, runId)?.snapshot() ?? this.#stored.read(slug, runId);
  }

  /** The last run of each task that has run. */
  async latestRuns(): Promise<TaskRunSnapshotDto[]> {
    const runs: TaskRunSnapshotDto[] = [];
    for (const slug of listTaskSlugs(this.root)) {
      const runId = taskFolders.listRunIds(this.root, slug).at(-1);
      if (!runId) continue;
      runs.push(this.snapshotOf(slug, runId));
      // Each reads files, and everybody else would wait for a thousand of them.
      await nextTurn();
    }
    return runs;
  }

  /**
   * All checks come before start(), which is what writes the snapshot and the first log entry, so
   * a refused request records no run.
   */
  run({ slug, runId = this.#newRunId(slug), orchestratorSessionId, params }: TaskRunRequest): ActiveRun {
    const { spec, errors = [] } = loadTaskSpec(this.root, slug) ?? {};
    if (!spec) throw new Error(`Task "${slug}" not found or has no valid task.yaml`);
    if (errors.length > 0) {
      throw new Error(`Refusing to run invalid task "${slug}": ${errors.map(({ message }) => message).join('; ')}`);
    }
    this.#assertFree(slug, orchestratorSessionId);
    const run = new ActiveRun(
      spec,
      slug,
      runId,
      { orchestratorSessionId, params: paramsOrThrow(spec, params) },
      this.#deps,
    );
    // A caller may pass its own run id, and a log under that id means it is taken.
    if (run.folder.readLog().length > 0) throw new Error(`Task "${slug}" already has a run ${runId}`);
    // Has to happen before start(), or the last run on disk could be the new one instead of the
    // one that was cut off.
    if (orchestratorSessionId) this.#passOverCutOff(slug, orchestratorSessionId);
    run.start();
    // Registered only after start() returns, so an exception from it leaves no entry behind.
    this.#runs.set(`${slug}:${runId}`, run);
    return run;
  }

  /**
   * A held run goes on only if it is paused; in any other state its resume() does nothing. One
   * that is not held is rebuilt with the task's current spec, not the snapshot.
   */
  resume(slug: string, runId: string): void {
    const held = this.get(slug, runId);
    if (held) held.resume();
    else this.#rehydrate(slug, runId);
  }

  /** Also after a restart; an old question wakes no run that has ended or had its answer. */
  decideApproval(slug: string, runId: string, nodeId: string, answer: ApprovalAnswer): boolean {
    const { decision } = answer;
    if (decision !== 'approved' && decision !== 'rejected') throw new Error(`Unknown decision "${String(decision)}"`);
    const held = this.get(slug, runId);
    if (held) return held.decideApproval(nodeId, answer);
    const folder = taskFolders.run(this.root, slug, runId);
    const log = folder.readLog();
    // Only what was logged about this node matters, and some kinds of entry carry no nodeId.
    const entries = log.filter((entry) => 'nodeId' in entry && entry.nodeId === nodeId);
    const last = entries.at(-1)?.kind;
    const session = entries.findLast((entry) => entry.kind === 'node-spawned')?.sessionId;
    // Two things can wait: a gate, when the request is the node's last entry, or a plan, when the
    // latest spawned session awaits an answer and the node has not finished. A gate whose last
    // entry is approval-decided is no longer waiting.
    const isWaiting =
      last === 'approval-requested' ||
      (last !== 'node-finished' && session !== undefined && this.#deps.host.isAwaitingPlan(session));
    if (hasEnded(loggedRunStatus(log)) || !isWaiting) return false;
    // The task may have been changed since, and the user has read the step as this run knows it.
    return this.#rehydrate(slug, runId, readRunSpecSnapshot(folder)).decideApproval(nodeId, answer);
  }

  /** Answers whether there was one. */
  stopRunOf(orchestratorSessionId: string): boolean {
    const run = this.#activeRunOf(orchestratorSessionId);
    run?.stop();
    return run !== undefined;
  }

  detach(): void {
    // Nothing is logged for these runs, so they can be rebuilt from their logs later.
    for (const run of this.#runs.values()) run.detach();
    this.#runs.clear();
  }

  /**
   * Two starts within one millisecond would share an id: if run-1000 is held, the next is
   * run-1001. Only held runs are looked at here; run() checks the disk.
   */
  #newRunId(slug: string): string {
    let time = Date.now();
    while (this.get(slug, `run-${time}`)) time++;
    return `run-${time}`;
  }

  /** Two runs would take each other's verdicts. */
  #assertFree(slug: string, orchestrator: string | undefined): void {
    // Without an orchestrator there are no verdicts to mix up, so such runs are never refused.
    const other = orchestrator && this.#activeRunOf(orchestrator);
    if (!other) return;
    throw new Error(
      `Task "${slug}" already has an active run (${other.runId}) on this orchestrator; stop it before starting another.`,
    );
  }

  /** The new run does all anew, so what one that a quit has cut off has asked would wait for ever. */
  #passOverCutOff(slug: string, orchestrator: string): void {
    const runId = taskFolders.listRunIds(this.root, slug).at(-1);
    // A held run is passed over by way of an empty log, which makes isOwn false.
    const log = runId && !this.get(slug, runId) ? taskFolders.run(this.root, slug, runId).readLog() : [];
    const isOwn = log.some((entry) => entry.kind === 'run-started' && entry.orchestratorSessionId === orchestrator);
    const status = loggedRunStatus(log);
    if (!isOwn || hasEnded(status)) return;
    // Ends up with the latest session of each unfinished node. Spawning a in s1, then a in s2,
    // then b in s3, and finishing b leaves only s2.
    const atWork = new Map<string, string>();
    for (const entry of log) {
      if (entry.kind === 'node-spawned') atWork.set(entry.nodeId, entry.sessionId);
      if (entry.kind === 'node-finished') atWork.delete(entry.nodeId);
    }
    // During verification the orchestrator's own session may be the one that has asked.
    const asking = [...atWork.values(), ...(status === 'verifying' ? [orchestrator] : [])];
    for (const sessionId of asking) inBackground(this.#deps.host.cancelOpenRequests(sessionId));
  }

  #activeRunOf(orchestrator: string): ActiveRun | undefined {
    return [...this.#runs.values()].find((run) => run.orchestratorSessionId === orchestrator && !run.isTerminal());
  }

  /**
   * Stricter than a check for a spec alone, since loading can return a spec along with errors.
   */
  #validSpec(slug: string): TaskSpec | undefined {
    const { spec, valid } = loadTaskSpec(this.root, slug) ?? {};
    return valid ? spec : undefined;
  }

  /**
   * An undefined spec, as when a run has no snapshot, falls back to the task's current one by the
   * default here.
   */
  #rehydrate(slug: string, runId: string, spec = this.#validSpec(slug)): ActiveRun {
    if (!spec) throw new Error(`Cannot resume "${slug}:${runId}": task.yaml is missing or invalid`);
    const log = taskFolders.run(this.root, slug, runId).readLog();
    if (log.length === 0) throw new Error(`Cannot resume "${slug}:${runId}": no run-log found`);
    const started = log.find((entry) => entry.kind === 'run-started');
    // The logged params win, so the run goes on with the values it began with even if the task's
    // defaults have changed.
    const params = started?.params ?? paramsOrThrow(spec);
    // If the session is no longer known, the run continues without an orchestrator and is not
    // verified.
    const orchestratorSessionId = knownSession(this.#deps.host, started?.orchestratorSessionId);
    this.#assertFree(slug, orchestratorSessionId);
    const run = new ActiveRun(spec, slug, runId, { orchestratorSessionId, params }, this.#deps);
    run.continueFrom(log);
    this.#runs.set(`${slug}:${runId}`, run);
    return run;
  }
}
