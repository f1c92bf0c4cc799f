import { flowFolders, listFlowSlugs } from '@velto/shared/flows/folders';
import { replayFlowRunLog } from '@velto/shared/flows/run-log';
import {
  newFlowRunId,
  readRunParams,
  readRunSpec,
  sessionIdsOfRun,
  sweepFlowRuns,
  type SweptRun,
} from '@velto/shared/flows/run-storage';
import type { FlowSpec } from '@velto/shared/flows/spec';
import { deleteFlow, loadFlowSpec } from '@velto/shared/flows/storage';
import { resolveParams } from '@velto/shared/flows/values';
import type { FlowRerunResult, FlowRunRequest, FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { engineError } from '@velto/shared/i18n/say';
import { inBackground } from '../runs/run-deps.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { ActiveFlowRun, type FlowRunDeps, type FlowStepSite } from './flow-run.ts';
import type { FlowRunOptions } from './run-state.ts';
import { FlowViews } from './views.ts';

export const MAX_CONCURRENT_FLOW_RUNS = 8;
export const DEFAULT_FLOW_RETENTION = 20;

/** The flow runs of one workspace. */
export class FlowRunner {
  readonly root: string;
  readonly views: FlowViews;
  readonly #deps: FlowRunDeps;
  readonly #runs = new Set<ActiveFlowRun>();
  /** Kept after a run's end: an automation may hear of a step's last event only then. */
  readonly #sites = new Map<string, FlowStepSite>();

  constructor(deps: Omit<FlowRunDeps, 'onStepSession'>) {
    this.root = deps.workspaceRoot;
    this.#deps = { ...deps, onStepSession: (sessionId, site) => this.#sites.set(sessionId, site) };
    this.views = new FlowViews(deps, (slug, runId) => this.get(slug, runId));
  }

  get(slug: string, runId: string): ActiveFlowRun | undefined {
    return [...this.#runs].find((run) => run.slug === slug && run.runId === runId);
  }

  activeSnapshots(): FlowRunSnapshotDto[] {
    return [...this.#runs].filter((run) => !run.isTerminal()).map((run) => run.snapshot());
  }

  siteOfSession(sessionId: string | undefined): FlowStepSite | undefined {
    return this.#sites.get(sessionId ?? '');
  }

  /** Whether the session was a run's, and its part in that run is over. */
  hasRetired(sessionId: string): boolean {
    const site = this.siteOfSession(sessionId);
    if (!site) return false;
    const running = this.get(site.slug, site.runId)?.state.inState('running') ?? [];
    return !running.some((step) => step.sessionId === sessionId);
  }

  /**
   * With the hidden sessions of its runs; a run that is at work goes on, and loses them at its end. False when there is
   * no such flow.
   */
  deleteFlow(slug: string): boolean {
    this.#forgetTerminated();
    const ended = flowFolders.listRunIds(this.root, slug).filter((runId) => !this.get(slug, runId));
    const runs = ended.map((runId) => ({
      runId,
      sessionIds: sessionIdsOfRun(flowFolders.run(this.root, slug, runId)),
    }));
    if (!deleteFlow(this.root, slug)) return false;
    this.#deleteSessionsOf(runs);
    for (const run of this.#runs) if (run.slug === slug) inBackground(this.#deleteSessionsAtEnd(run));
    return true;
  }

  /** A refused start throws, and leaves nothing on the disk. */
  run(spec: FlowSpec, slug: string, options: FlowRunOptions): ActiveFlowRun {
    this.#forgetTerminated();
    const other = [...this.#runs].find((run) => run.slug === slug);
    if (spec.concurrency === 'single' && other) {
      throw engineError('engine.flow.single', { flow: slug, run: other.runId });
    }
    if (this.#runs.size >= MAX_CONCURRENT_FLOW_RUNS) {
      throw engineError('engine.flow.tooMany', { limit: MAX_CONCURRENT_FLOW_RUNS });
    }
    const run = new ActiveFlowRun(spec, slug, options.runId ?? newFlowRunId(), options, this.#deps);
    if (run.folder.readLog().length > 0) throw new Error(`Flow "${slug}" already has a run ${run.runId}`);
    this.#sweepRetention(spec, slug);
    run.start();
    this.#runs.add(run);
    return run;
  }

  runFromWindow({ slug, params, input, runId }: FlowRunRequest): FlowRunSnapshotDto {
    const spec = this.#specOrThrow(slug);
    const resolved = resolveParams(spec, params);
    if (!resolved.ok) throw new Error(resolved.error);
    return this.run(spec, slug, { params: resolved.params, input, runId, invokedBy: { kind: 'ui' } }).snapshot();
  }

  /** With the params, the input and the caller's folder of an earlier run, and the flow as it is now. */
  rerun(slug: string, earlierId: string): FlowRerunResult {
    const earlier = flowFolders.run(this.root, slug, earlierId);
    const params = readRunParams(earlier);
    if (!params) throw new Error(`Run "${earlierId}" has no recorded params to repeat`);
    const spec = this.#specOrThrow(slug);
    const { revision: previousRevision, cwd: ownCwd } = readRunSpec(earlier) ?? {};
    const { input, cwd } = replayFlowRunLog(earlier.readLog()) ?? {};
    const callerCwd = ownCwd ? undefined : cwd;
    const { runId } = this.run(spec, slug, { params, input, callerCwd, invokedBy: { kind: 'ui' } });
    const warnedRevisionChanged = previousRevision !== undefined && previousRevision !== spec.revision;
    return { slug, runId, revision: spec.revision, warnedRevisionChanged, previousRevision };
  }

  /** A run that is no longer at work is rebuilt from its log. */
  resume(slug: string, runId: string): void {
    const held = this.get(slug, runId);
    if (held) return held.resume();
    const log = flowFolders.run(this.root, slug, runId).readLog();
    const record = replayFlowRunLog(log);
    if (!record) throw new Error(`Cannot resume "${slug}:${runId}": no run log`);
    const { params = {}, input, invokedBy, cwd: callerCwd, triggeredBy, ancestry } = record;
    const options = { params, input, invokedBy, callerCwd, triggeredBy, ancestry };
    const run = new ActiveFlowRun(this.#specOrThrow(slug), slug, runId, options, this.#deps);
    run.continueFrom(log);
    this.#runs.add(run);
    sessionLogger().info(`Resumed interrupted run ${slug}:${runId} from its log`);
  }

  detach(): void {
    for (const run of this.#runs) run.detach();
    this.#runs.clear();
  }

  #specOrThrow(slug: string): FlowSpec {
    const loaded = loadFlowSpec(this.root, slug);
    if (!loaded) throw new Error(`Flow "${slug}" not found`);
    if (loaded.valid && loaded.spec) return loaded.spec;
    throw engineError('engine.flow.refused', {
      flow: slug,
      problems: loaded.errors.map(({ message }) => message).join('; '),
    });
  }

  #forgetTerminated(): void {
    for (const run of this.#runs) if (run.isTerminal()) this.#runs.delete(run);
  }

  #sweepRetention({ retention = DEFAULT_FLOW_RETENTION }: FlowSpec, slug: string): void {
    const protect = new Set([...this.#runs].map(({ runId }) => runId));
    this.#deleteSessionsOf(sweepFlowRuns(this.root, slug, retention, { protect }));
  }

  /** The run's log went with its flow, so only the sites still name all of them. */
  async #deleteSessionsAtEnd(run: ActiveFlowRun): Promise<void> {
    if (!(await run.waitUntilSettled()).settled) return;
    const sites = [...this.#sites].filter(([, site]) => site.slug === run.slug && site.runId === run.runId);
    this.#deleteSessions(sites.filter(([, { stepId }]) => stepId).map(([sessionId]) => sessionId));
  }

  /** Of a flow whose folder somebody copied, the runs are those of the other as well. */
  #deleteSessionsOf(runs: readonly SweptRun[]): void {
    if (runs.length === 0) return;
    const others = listFlowSlugs(this.root).flatMap((slug) => flowFolders.listRunIds(this.root, slug));
    this.#deleteSessions(runs.flatMap(({ runId, sessionIds }) => (others.includes(runId) ? [] : sessionIds)));
  }

  /** The sessions of steps are in no list, so nothing else would ever delete them. */
  #deleteSessions(ids: readonly string[]): void {
    for (const id of ids) inBackground(this.#deps.host.deleteSession(id));
  }
}
