/*
 * Takes the attempts of steps through their sessions: a start creates a session and puts the
 * instruction to it, then a completion event from the host or a time-out brings the end. An end is
 * stored, logged and published; a failure is either final or puts the step back to pending. The
 * step objects are shared with the run, and changes that can free other steps go through the
 * owner's advance. Listening must begin before a session can complete, or its end goes unheard.
 */
import type { FlowRunEvent } from '@velto/shared/flows/run-log';
import { writeStepOutput, type FlowRunFolder } from '@velto/shared/flows/run-storage';
import type { CreateSessionOptions, SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import { reasonOf, say, tell } from '@velto/shared/i18n/say';
import { isPause, needsPlanApproval } from '../runs/ask-session.ts';
import { failureNotice } from '../runs/prompt-parts.ts';
import { inBackground, now, permissionModeOf, type RunDeps } from '../runs/run-deps.ts';
import { buildInstruction, buildPreamble } from './prompts.ts';
import { NO_SESSION, type FlowRunState, type StepFailure, type StepState } from './run-state.ts';
import { readStepEnd, retryDelay, stepSessionOptions, toDelay } from './steps.ts';

const NOBODY_ANSWERS = say('engine.runs.nobodyAnswers');
const NOBODY_APPROVES = say('engine.runs.nobodyApproves');

export interface StepOwner {
  readonly state: FlowRunState;
  readonly folder: FlowRunFolder;
  /** Aborted when the run has ended or was let go. */
  readonly signal: AbortSignal;
  createSession(options: CreateSessionOptions, stepId: string): Promise<string>;
  log(event: FlowRunEvent): void;
  publish(): void;
  /** Makes the change, then starts what can start. */
  advance(change?: () => void): void;
}

/**
 * The fields left out are filled in by #logEnd from the step itself.
 */
type StepEnd = Omit<Extract<FlowRunEvent, { kind: 'step-finished' }>, 'kind' | 'stepId' | 'sessionId' | 'step'>;

/** Takes each attempt of a step from its start to its end. */
export class StepDriver {
  readonly #run: StepOwner;
  readonly #deps: RunDeps;
  /** Each step's time-out, or its wait for a retry. */
  readonly #timers = new Map<StepState, NodeJS.Timeout>();

  constructor(run: StepOwner, deps: RunDeps) {
    this.#run = run;
    this.#deps = deps;
  }

  /**
   * The subscription and the timers last until the run's signal aborts.
   */
  listen(): void {
    const stopListening = this.#deps.host.onSessionComplete((event) => {
      // Looks only among running steps, so a late report from a session that was timed out,
      // cancelled or replaced finds no step.
      const step = this.#run.state.inState('running').find(({ sessionId }) => sessionId === event.sessionId);
      if (step && !isPause(this.#deps.host, event.sessionId, false))
        this.#run.advance(() => this.#complete(step, event));
    });
    this.#run.signal.addEventListener('abort', () => {
      stopListening();
      for (const timer of this.#timers.values()) clearTimeout(timer);
    });
  }

  /**
   * Sets the step to running before anything is awaited, so readiness does not offer it again
   * while its session is being created.
   */
  start(step: StepState): void {
    clearTimeout(this.#timers.get(step));
    // What the session of an earlier attempt still reports must not settle this one.
    Object.assign(step, { state: 'running', attempt: step.attempt + 1, ...NO_SESSION });
    this.#run.log({ kind: 'step-scheduled', stepId: step.spec.id });
    const { attempt } = step;
    // The captured attempt number exposes a stale call even when a retry has set the step to
    // running again.
    const isCurrent = () => !this.#run.signal.aborted && step.state === 'running' && step.attempt === attempt;
    this.#dispatch(step, isCurrent).catch((error: unknown) => {
      const failure: StepFailure = {
        reason: say('engine.runs.notStarted', { reason: reasonOf(error) }),
        failureClass: 'error',
      };
      if (isCurrent()) this.#run.advance(() => this.#fail(step, failure));
    });
  }

  /**
   * Does not publish, so the caller has to do that, as #complete does.
   */
  markCancelled(step: StepState): void {
    this.#settle(step, 'cancelled');
    this.#logEnd(step, { state: 'cancelled' });
  }

  async #dispatch(step: StepState, isCurrent: () => boolean): Promise<void> {
    const { host, summarize } = this.#deps;
    const { id: stepId, timeout } = step.spec;
    // Built before the first await, so it holds the last failure and the outputs as they stood at
    // the start.
    const preamble = buildPreamble(this.#run.state, step);
    const options = stepSessionOptions(this.#run.state, step.spec);
    const sessionId = await this.#run.createSession(options, stepId);
    // The run may have ended or the step may have been cancelled meanwhile; this session then
    // belongs to no attempt.
    if (!isCurrent()) return host.deleteSession(sessionId);
    // Clears the settling time that a failed earlier attempt has left.
    Object.assign(step, { sessionId, startedAt: now(), settledAt: undefined });
    this.#run.log({ kind: 'step-spawned', stepId, sessionId, attempt: step.attempt });
    this.#run.publish();
    // Counted from the spawn, so the time for building the instruction and its summaries is part
    // of it.
    if (timeout) {
      this.#after(step, toDelay(timeout), () => {
        // Failing comes before cancelling. The step is then no longer running with this session,
        // and the report of the cancelled session cannot settle it a second time.
        this.#fail(step, { reason: say('engine.runs.timedOut', { seconds: timeout }), failureClass: 'timeout' });
        inBackground(host.cancelProcessing(sessionId, true));
      });
    }
    const instruction = await buildInstruction(this.#run.state, step.spec, (text) =>
      summarize(text, options.llmConnection),
    );
    // Asked again, because the time-out may have struck while the instruction was being built.
    if (isCurrent()) await host.askForRun(sessionId, preamble + instruction);
  }

  /**
   * Replacing the map's entry does not stop an older timer, so a step's timer must be cleared
   * first, as start and #settle do.
   */
  #after(step: StepState, delay: number, change?: () => void): void {
    this.#timers.set(
      step,
      setTimeout(() => this.#run.advance(change), delay),
    );
  }

  /**
   * Shared by every end of an attempt, also by a failure that will be retried.
   */
  #settle(step: StepState, state: StepState['state']): void {
    clearTimeout(this.#timers.get(step));
    Object.assign(step, { state, settledAt: now() });
    if (step.sessionId) this.#deps.host.restSession(step.sessionId);
  }

  #logEnd({ spec, sessionId, tokens, costUsd }: StepState, end: StepEnd): void {
    this.#run.log({ kind: 'step-finished', stepId: spec.id, sessionId, ...end, step: { tokens, costUsd } });
  }

  #complete(step: StepState, event: SessionCompleteEvent): void {
    const { state, folder } = this.#run;
    // Usage is added before the outcome is looked at, so interrupted and failed attempts count as
    // well.
    const { tokens, costUsd } = state.usage.add(event) ?? {};
    Object.assign(step, { tokens, costUsd: costUsd || undefined });
    if (event.reason === 'interrupted') {
      this.markCancelled(step);
      return this.#run.publish();
    }
    const { host } = this.#deps;
    // The step's turn ended before its work was done, and nobody sees the session.
    if (host.isAwaitingAnswer(event.sessionId) || host.isAwaitingAuth(event.sessionId)) {
      return this.#fail(step, { reason: NOBODY_ANSWERS, failureClass: 'error' });
    }
    if (needsPlanApproval(host, event.sessionId, permissionModeOf(state.spec, step.spec))) {
      return this.#fail(step, { reason: NOBODY_APPROVES, failureClass: 'error' });
    }
    const end = readStepEnd(step.spec, event);
    // Only a failure has a `reason`; an output has `text`.
    if ('reason' in end) return this.#fail(step, end);
    const stepId = step.spec.id;
    // The output is written before the log says done. In the other order, a stop in between would
    // leave a done step without output, which hydrate runs again.
    writeStepOutput(folder, stepId, end);
    state.stepOutputs[stepId] = end;
    this.#settle(step, 'done');
    this.#logEnd(step, { state: 'done' });
    this.#run.publish();
  }

  #fail(step: StepState, failure: StepFailure): void {
    const { reason, said, failureClass } = tell(failure);
    const stepId = step.spec.id;
    // Undefined and 0 differ: undefined makes the failure final, while 0 leaves the step pending
    // and free to start at once.
    const delay = retryDelay(step, failureClass);
    this.#settle(step, delay === undefined ? 'failed' : 'pending');
    if (delay === undefined) {
      Object.assign(step, { failure: reason, said, failureClass });
      this.#logEnd(step, { state: 'failed', reason, said, failureClass });
    } else {
      Object.assign(step, { lastFailure: failureNotice(reason), isBackingOff: delay > 0 });
      this.#run.log({ kind: 'step-retry', stepId, attempt: step.attempt + 1, reason, said });
      // Without a delay no timer is needed, because the advance that carries this change starts
      // what can start afterwards.
      if (delay > 0) this.#after(step, delay, () => (step.isBackingOff = false));
    }
    this.#run.publish();
  }
}
