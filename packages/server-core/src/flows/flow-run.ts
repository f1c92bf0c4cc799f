/*
 * Carries one flow run from its first log entry to its written result. After construction, either
 * start or continueFrom sets it going; from then on advance applies each change and starts what
 * has become ready, while the StepDriver works on the steps. When nothing is at work any more, the
 * outputs are resolved, up to two closing passes ask a session for a result text and an acceptance
 * check, and #finish records the end. The abort signal is shared by all of this: once it fires,
 * later changes are dropped.
 */
import { flowFolders } from '@velto/shared/flows/folders';
import { parseAcceptance } from '@velto/shared/flows/replies';
import {
  replayFlowRunLog,
  type FlowRunEvent,
  type FlowRunLogEntry,
  type FlowRunUsage,
} from '@velto/shared/flows/run-log';
import {
  readStepOutput,
  removeRunResult,
  writeRunParams,
  writeRunResult,
  writeRunSpec,
  type FlowRunFolder,
} from '@velto/shared/flows/run-storage';
import type { FlowSpec } from '@velto/shared/flows/spec';
import { loadFlowSpec } from '@velto/shared/flows/storage';
import { resolveOutputs } from '@velto/shared/flows/values';
import type { FlowRunSnapshotDto, FlowRunStatus } from '@velto/shared/protocol/flows';
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { openPath } from '@velto/shared/workspaces/inside';
import { type EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import { askSession } from '../runs/ask-session.ts';
import { DEFAULT_MAX_PARALLEL, inBackground, now, type RunDeps } from '../runs/run-deps.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import { acceptancePrompt, resultPrompt } from './prompts.ts';
import { FlowRunState, type FlowRunOptions } from './run-state.ts';
import { StepDriver, type StepOwner } from './step-driver.ts';
import { closingSessionOptions } from './steps.ts';

/** Where a session of a run stands. A closing pass has no step. */
export interface FlowStepSite {
  slug: string;
  runId: string;
  stepId?: string;
  /** The flows that led to it, its own last. */
  ancestry: readonly string[];
}

export interface FlowRunDeps extends RunDeps {
  onStepSession?(sessionId: string, site: FlowStepSite): void;
  onRunUpdate?(snapshot: FlowRunSnapshotDto): void;
  /** A run began, paused, went on or ended. */
  onStatusChange?(slug: string): void;
}

/**
 * What the run itself adds to a snapshot as it goes; the rest is taken from its state and options.
 */
type Outcome = Pick<
  FlowRunSnapshotDto,
  'outputs' | 'failure' | 'said' | 'settledAt' | 'acceptance' | 'resultText' | 'closing'
>;

/** One run of a flow: decides what starts, and when and how the run ends. */
export class ActiveFlowRun implements StepOwner {
  readonly slug: string;
  readonly runId: string;
  readonly state: FlowRunState;
  readonly folder: FlowRunFolder;
  readonly #options: FlowRunOptions;
  readonly #deps: FlowRunDeps;
  readonly #driver: StepDriver;
  readonly #life = new AbortController();
  /**
   * Fires at the run's end or at detach, and never resets. #finish tests it first, so of several
   * ends only the first counts.
   */
  readonly signal = this.#life.signal;
  readonly #settled = Promise.withResolvers<void>();
  readonly #outcome: Outcome = {};
  #startedAt = now();
  /** Before a restart. The token budget begins anew then, but what the run has cost is the whole of it. */
  #usedBefore: FlowRunUsage = {};
  #status: FlowRunStatus = 'running';
  /**
   * The status stays 'running' during the closing passes, so this is what keeps advance from
   * scheduling again then. Without it, recording the result text would lead to #conclude once
   * more, and to a second round of passes.
   */
  #isClosing = false;

  constructor(spec: FlowSpec, slug: string, runId: string, options: FlowRunOptions, deps: FlowRunDeps) {
    this.slug = slug;
    this.runId = runId;
    const cwd = spec.cwd && openPath(deps.workspaceRoot, spec.cwd);
    // The spec is copied because resume writes a new token_budget into the state's one; the
    // caller's object must not change with it.
    this.state = new FlowRunState({ ...spec, cwd }, options);
    this.folder = flowFolders.run(deps.workspaceRoot, slug, runId);
    this.#options = options;
    this.#deps = deps;
    this.#driver = new StepDriver(this, deps);
  }

  get status(): FlowRunStatus {
    return this.#status;
  }

  isTerminal(): boolean {
    return hasEnded(this.#status);
  }

  start(): void {
    const { spec, params, input, cwd } = this.state;
    const { invokedBy, triggeredBy, ancestry } = this.#options;
    const { id: flowId, revision } = spec;
    // Goes into the first log entry because FlowRunner.resume has nothing but the log to rebuild
    // the run's options from; cwd comes back there as callerCwd.
    const origin = { invokedBy, cwd, triggeredBy, ancestry };
    // An error in here leaves start before the driver listens, and FlowRunner.run then doesn't add
    // the run to those it holds.
    this.folder.begin(() => {
      writeRunSpec(this.folder, spec);
      writeRunParams(this.folder, params);
      this.log({ kind: 'run-started', flowId, runId: this.runId, revision, params, input, ...origin });
    });
    this.#driver.listen();
    this.advance();
  }

  /** Goes on from a log, whatever that says of the run's end. */
  continueFrom(log: readonly FlowRunLogEntry[]): void {
    this.state.hydrate(log, (stepId) => readStepOutput(this.folder, stepId));
    const { resultText, acceptance, startedAt = this.#startedAt, tokensUsed, costUsd } = replayFlowRunLog(log) ?? {};
    Object.assign(this.#outcome, { resultText, acceptance });
    this.#usedBefore = { tokensUsed, costUsd };
    this.#startedAt = startedAt;
    // A result left by an earlier end would contradict a run that is at work again.
    removeRunResult(this.folder);
    this.log({ kind: 'run-resumed' });
    this.#driver.listen();
    this.advance();
  }

  /** Steps at work go on; no other starts. */
  pause(): void {
    if (this.#status !== 'running') return;
    this.log({ kind: 'run-paused' });
    this.#status = 'paused';
    this.publish();
  }

  resume(): void {
    if (this.#status !== 'paused') return;
    this.log({ kind: 'run-resumed' });
    this.#status = 'running';
    this.#outcome.failure = undefined;
    // Whoever has raised the budget in the flow since it was used up wants this run to go on.
    const { valid, spec } = loadFlowSpec(this.#deps.workspaceRoot, this.slug) ?? {};
    // Only the budget is taken over; other edits to the flow don't reach this run. A flow that is
    // gone or invalid leaves the old budget in place. Usage is not reset here, so with 52,000
    // tokens used and a limit still at 50,000, the next step that is ready to run pauses the run
    // again.
    if (valid) this.state.spec.token_budget = spec?.token_budget;
    this.publish();
    this.advance();
  }

  async stop(): Promise<void> {
    await this.#finish('stopped');
  }

  /** Lets go without a trace in the log, so that the run reads as interrupted. */
  detach(): void {
    // An ended run keeps its status. For one still at work, the abort makes advance and #finish
    // return at once, so a late answer from a step can't add an end to the log, and whoever waits
    // for the run is let go.
    if (!this.isTerminal()) this.#status = 'interrupted';
    this.#life.abort();
    this.#settled.resolve();
  }

  async waitUntilSettled(timeoutMs?: number): Promise<{ settled: boolean; snapshot: FlowRunSnapshotDto }> {
    const timeUp = Promise.withResolvers<void>();
    const timer = timeoutMs === undefined ? undefined : setTimeout(timeUp.resolve, timeoutMs);
    // Without a timeout the second promise never resolves, and the wait lasts until the run ends
    // or is detached. The answer goes by the status, not by which promise won: a timeout of 0 on a
    // running flow soon gives settled false with the snapshot of that moment.
    await Promise.race([this.#settled.promise, timeUp.promise]);
    clearTimeout(timer);
    return { settled: this.isTerminal(), snapshot: this.snapshot() };
  }

  noteNestedRefusal(stepId: string, flow: string, reason: string): void {
    const step = this.state.steps.get(stepId);
    if (!step) return;
    // Going through advance drops a refusal that comes after the end, and turns a failed write
    // into a failed run.
    this.advance(() => {
      step.refusals = [...(step.refusals ?? []), { flow, reason }];
      this.log({ kind: 'nested-flow-refused', stepId, sessionId: step.sessionId, flow, reason });
      this.publish();
    });
  }

  snapshot(): FlowRunSnapshotDto {
    const { spec, input } = this.state;
    return {
      slug: this.slug,
      title: spec.title,
      runId: this.runId,
      flowId: spec.id,
      revision: spec.revision,
      status: this.#status,
      steps: this.state.stepSnapshots(),
      ...this.#used(),
      startedAt: this.#startedAt,
      input,
      invokedBy: this.#options.invokedBy,
      ...this.#outcome,
    };
  }

  /**
   * Adds what the log had counted before a restart to what the state has counted since: 12,000 and
   * 3,000 tokens show as 15,000, while the budget is checked against the 3,000. A cost of zero
   * becomes undefined, as the sum is formed before the || applies.
   */
  #used() {
    const { tokensUsed = 0, costUsd = 0 } = this.#usedBefore;
    const { usage } = this.state;
    return { tokensUsed: tokensUsed + usage.tokens, costUsd: costUsd + usage.costUsd || undefined };
  }

  async createSession(options: CreateSessionOptions, stepId?: string): Promise<string> {
    const { host, workspaceId, onStepSession } = this.#deps;
    const { triggeredBy, ancestry = [] } = this.#options;
    const { id } = await host.createSession(workspaceId, { ...options, triggeredBy }, { emitCreatedEvent: false });
    // Reported before the id is returned, so the site is known before the caller can send the
    // session anything. A run of "b" called from "a" passes on ["a", "b"].
    onStepSession?.(id, { slug: this.slug, runId: this.runId, stepId, ancestry: [...ancestry, this.slug] });
    return id;
  }

  log(event: FlowRunEvent): void {
    const used = this.#used();
    // The totals go into the entry only once tokens have been used. continueFrom takes them back
    // from the log as the usage before the restart.
    this.folder.append({ t: now(), ...event, ...(used.tokensUsed > 0 && used) });
    if (event.kind.startsWith('run-')) this.#deps.onStatusChange?.(this.slug);
  }

  publish(): void {
    this.#deps.onRunUpdate?.(this.snapshot());
  }

  /** A run whose files can't be written fails, rather than hang or do work that nobody would know of. */
  advance(change?: () => void): void {
    // After the end not even the change is applied. In a paused run it is, since steps at work
    // still report, but nothing new is scheduled.
    if (this.signal.aborted) return;
    try {
      change?.();
      if (this.#status === 'running' && !this.#isClosing) this.#scheduleReady();
    } catch (error) {
      void this.#finish('failed', say('engine.runs.unrecorded', { reason: reasonOf(error) }));
    }
  }

  #scheduleReady(): void {
    const { state } = this;
    const { max_parallel: slots = DEFAULT_MAX_PARALLEL, token_budget: budget } = state.spec;
    for (const step of state.steps.values()) {
      // Counted anew for each step, as the one before may just have been started. Returning is
      // enough when the slots are full: there is work under way, so the run can't be over.
      if (state.inState('running').length >= slots) return;
      const readiness = state.readiness(step);
      if (readiness === 'wait' || step.isBackingOff) continue;
      if (readiness !== 'run') {
        step.state = 'skipped';
        this.log({ kind: 'step-skipped', stepId: step.spec.id, reason: readiness.skip });
        this.publish();
        // A skip can decide steps that come earlier in the order and were passed over as waiting,
        // so the walk begins again from the first. Otherwise, with nothing at work, the run would
        // conclude with those undecided.
        return this.#scheduleReady();
      }
      // Checked just before a step starts, so steps already at work may carry the usage past the
      // limit, and skips are made without regard to it.
      const breach = state.usage.breachOf(budget);
      if (breach) {
        this.log(breach);
        const failure = say('engine.runs.tokenBudget', { used: breach.value, limit: breach.limit });
        // Must come before the pause, which publishes the snapshot that shows the reason. The run
        // has not failed: resume clears this again.
        Object.assign(this.#outcome, tell({ failure }));
        return this.pause();
      }
      this.#driver.start(step);
    }
    // A step that is backing off is not running, yet it counts as work; without that the run would
    // conclude before its next try.
    const isAtWork = [...state.steps.values()].some((step) => step.state === 'running' || step.isBackingOff);
    if (!isAtWork) this.#conclude();
  }

  #conclude(): void {
    // Failed steps come before the outputs, which are resolved only for a run without a failure.
    // An error thrown while logging them goes up to advance, which ends the run as failed.
    const failure = this.state.describeFailure();
    if (failure) return void this.#finish('failed', failure);
    const resolved = resolveOutputs(this.state.spec.outputs ?? [], this.state);
    if (!resolved.ok) return void this.#finish('failed', resolved.failure);
    this.#outcome.outputs = resolved.outputs;
    this.log({ kind: 'outputs', outputs: resolved.outputs });
    this.#isClosing = true;
    void this.#close();
  }

  /** A pass that fails, or a criterion that is not met, doesn't fail the run. */
  async #close(): Promise<void> {
    const { result, acceptance: criteria = [] } = this.state.spec;
    const instruction = result?.trim();
    // The passes go one after the other. A blank instruction skips this one, and a pass that
    // failed gives an empty text, which is not recorded.
    const text = instruction && (await this.#ask('result', resultPrompt(this.state, instruction))).trim();
    if (text) this.#record({ resultText: text }, { kind: 'flow-result', text });
    if (criteria.length > 0) {
      const results = parseAcceptance(await this.#ask('acceptance', acceptancePrompt(this.state, criteria)), criteria);
      if (results) this.#record({ acceptance: results }, { kind: 'acceptance-checked', results });
    }
    // Does nothing if the run was stopped or failed during the passes.
    await this.#finish('completed');
  }

  #record(outcome: Outcome, event: FlowRunEvent): void {
    this.advance(() => {
      Object.assign(this.#outcome, outcome);
      this.log(event);
      this.publish();
    });
  }

  async #ask(pass: 'result' | 'acceptance', prompt: string): Promise<string> {
    // Keeps the acceptance pass from creating a session when the run ended during the result pass.
    if (this.signal.aborted) return '';
    const { host } = this.#deps;
    this.#outcome.closing = pass;
    this.publish();
    let sessionId: string | undefined;
    try {
      sessionId = await this.createSession(closingSessionOptions(this.state, pass));
      return await askSession(host, sessionId, prompt, { isAttended: false, signal: this.signal });
    } catch (error) {
      sessionLogger().warn(`The ${pass} pass of ${this.slug}:${this.runId} failed:`, error);
      return '';
    } finally {
      // No log names it, so nothing would delete it later.
      if (sessionId) inBackground(host.deleteSession(sessionId));
    }
  }

  /** Ends the run at once; settles when the sessions that were at work are told. */
  async #finish(status: 'completed' | 'failed' | 'stopped', reason?: EngineText): Promise<void> {
    if (this.signal.aborted) return;
    // Comes before the steps are marked and the log is written, so that any call of advance these
    // set off returns at once.
    this.#life.abort();
    this.#status = status;
    const settledAt = now();
    if (reason) Object.assign(this.#outcome, tell({ failure: reason }));
    Object.assign(this.#outcome, { settledAt, closing: undefined });
    const { failure, said } = this.#outcome;
    // Listed before markCancelled changes the steps, because the same list is needed below to
    // cancel their sessions.
    const running = this.state.inState('running');
    try {
      for (const step of running) this.#driver.markCancelled(step);
      this.log(status === 'failed' ? { kind: 'run-failed', reason: failure, said } : { kind: `run-${status}` });
      // Taken after the outcome and status are set, so the written result agrees with the last
      // snapshot.
      const { flowId, runId, revision, outputs = {}, startedAt, tokensUsed, costUsd } = this.snapshot();
      writeRunResult(this.folder, {
        flowId,
        runId,
        revision,
        status,
        outputs,
        startedAt,
        settledAt,
        tokensUsed,
        costUsd,
        failure,
        said,
      });
    } catch (error) {
      // The end stands even if the disk refuses it: windows are still told and waiters still
      // released.
      sessionLogger().error(`The end of ${this.slug}:${this.runId} could not be recorded:`, error);
    }
    this.publish();
    this.#settled.resolve();
    // Waiters were released above and don't wait for this; a caller of stop does. One session that
    // can't be cancelled doesn't keep the others from being waited for.
    await Promise.allSettled(
      running.map(({ sessionId }) => sessionId && this.#deps.host.cancelProcessing(sessionId, true)),
    );
  }
}
