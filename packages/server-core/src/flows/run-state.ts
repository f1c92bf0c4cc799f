/*
 * Holds in memory what one run knows of its steps: their states, outputs, dependencies and usage.
 * The step objects are shared and changed in place from outside, while the class derives from them
 * which step may start, why the run failed and what a snapshot shows. References in prompts and
 * guards are resolved against the same object, so they see the outputs stored up to that moment.
 * For a run that is taken up again, hydrate rebuilds the steps from the log.
 */
import { interpolateFlowRefs, type FlowRefContext } from '@velto/shared/flows/refs';
import {
  replayFlowRunLog,
  type FailureClass,
  type FlowRunLogEntry,
  type FlowRunStepRecord,
  type InvokedBy,
} from '@velto/shared/flows/run-log';
import { materializeStepDeps, type FlowSpec, type FlowStep } from '@velto/shared/flows/spec';
import type { FlowStepSnapshotDto } from '@velto/shared/protocol/flows';
import type { SessionTrigger } from '@velto/shared/protocol/sessions';
import type { Edges } from '@velto/shared/tasks/graph';
import type { NodeOutput, Values } from '@velto/shared/tasks/refs';
import { nodeTitle } from '@velto/shared/tasks/spec';
import { evaluateTrigger, type NodeRunState } from '@velto/shared/tasks/triggers';
import { evaluateWhen, parseWhen } from '@velto/shared/tasks/when';
import { EngineText, say } from '@velto/shared/i18n/say';
import { cutOffNotice, failureNotice } from '../runs/prompt-parts.ts';
import { RunUsage } from '../runs/usage.ts';

export interface FlowRunOptions {
  params: Values;
  input?: string;
  invokedBy?: InvokedBy;
  callerCwd?: string;
  runId?: string;
  /** The flows that led to this run, the outermost first. */
  ancestry?: readonly string[];
  /** Of the caller. Without its depth, chats of automations that run flows could set off automations without end. */
  triggeredBy?: SessionTrigger;
}

export interface StepState extends Omit<FlowRunStepRecord, 'reason'> {
  readonly spec: FlowStep;
  /** Once it has failed for good. */
  failure?: string;
  /** What its next attempt is told first. */
  lastFailure?: string;
  /** The step waits for the time of its next attempt. */
  isBackingOff?: boolean;
}

/**
 * Spread over a step to forget its session and usage. The keys must be there with undefined, or
 * Object.assign would leave the old values.
 */
export const NO_SESSION = { sessionId: undefined, tokens: undefined, costUsd: undefined };

export interface StepFailure {
  reason: EngineText;
  failureClass: FailureClass;
}

/**
 * `wait` stands for open dependencies and also for a step that is no longer pending; a skip
 * carries its reason.
 */
export type Readiness = 'run' | 'wait' | { skip: string };

/** The steps of one run and what they produced. Touches no disk and no session. */
export class FlowRunState implements FlowRefContext {
  readonly spec: FlowSpec;
  readonly params: Values;
  readonly input?: string;
  readonly cwd?: string;
  /**
   * Leads from a step's id to the ids it depends on.
   */
  readonly edges: Edges;
  readonly steps: ReadonlyMap<string, StepState>;
  /**
   * Has no prototype, so a step with an id like `constructor` does not find an inherited value.
   */
  readonly stepOutputs: Record<string, NodeOutput> = Object.create(null);
  readonly usage = new RunUsage();

  constructor(spec: FlowSpec, options: FlowRunOptions) {
    this.spec = spec;
    this.params = options.params;
    // Input of white space alone counts as none.
    this.input = options.input?.trim() || undefined;
    // The flow's own directory wins over the caller's, and an empty string counts as unset.
    this.cwd = spec.cwd || options.callerCwd || undefined;
    this.edges = materializeStepDeps(spec);
    // The map keeps the order of the spec, which inState and stepSnapshots pass on.
    this.steps = new Map(spec.steps.map((step) => [step.id, { spec: step, state: 'pending', attempt: 0 }]));
  }

  /**
   * An arrow function, because it is handed on without its object, as in buildInstruction, and
   * must keep `this`.
   */
  interpolate = (text: string): string => interpolateFlowRefs(text, this);

  inState(...states: NodeRunState[]): StepState[] {
    return [...this.steps.values()].filter(({ state }) => states.includes(state));
  }

  /**
   * The trigger decides first. The guard is read only once the trigger says `run`, so a step still
   * waiting is not skipped over references that have no output yet.
   */
  readiness({ spec, state }: StepState): Readiness {
    if (state !== 'pending') return 'wait';
    // Relies on an entry in the edges for every step, also for one without dependencies; spreading
    // undefined would throw.
    const dependencies = [...this.edges.get(spec.id)!].map((id) => this.steps.get(id)?.state);
    const outcome = evaluateTrigger(spec.trigger, dependencies);
    if (outcome === 'skip') return { skip: 'a dependency did not succeed' };
    if (outcome === 'wait' || !spec.when) return outcome;
    const guard = parseWhen(spec.when);
    // A guard that does not parse into `anyOf` counts as not holding, so its step is skipped and
    // not run.
    return 'anyOf' in guard && evaluateWhen(guard, this.interpolate) ? 'run' : { skip: 'guard did not hold' };
  }

  /** Once nothing can move; undefined when every step is done or skipped. */
  describeFailure(): EngineText | undefined {
    // Failed steps take precedence: pending or cancelled ones are mentioned only when none has
    // failed.
    const failed = this.inState('failed');
    if (failed.length === 0)
      return this.inState('pending', 'cancelled').length > 0 ? say('engine.runs.incomplete') : undefined;
    const steps = failed.map(({ spec, failure = 'no reason recorded', said }) =>
      say('engine.runs.step', { step: spec.id, reason: new EngineText(failure, said) }),
    );
    return failed.length > 1
      ? say('engine.runs.stepsFailed', { number: failed.length, steps })
      : say('engine.runs.stepFailed', { steps });
  }

  /** What was cut off runs again, and so does a step whose output is gone. */
  hydrate(log: readonly FlowRunLogEntry[], loadOutput: (stepId: string) => NodeOutput | undefined): void {
    for (const [id, { reason, ...record }] of replayFlowRunLog(log)?.steps ?? []) {
      const step = this.steps.get(id);
      // The log may name a step that the spec does not have.
      if (!step) continue;
      // The record calls it `reason`, a step calls it `failure`, and it is kept only for failed
      // steps.
      Object.assign(step, record, { failure: record.state === 'failed' ? reason : undefined });
      const output = step.state === 'done' ? loadOutput(id) : undefined;
      // Done with an output stays done, and failed and skipped stay as they are. All else goes
      // back to pending without its session.
      if (output) this.stepOutputs[id] = output;
      else if (step.state !== 'failed' && step.state !== 'skipped')
        Object.assign(step, { state: 'pending', ...NO_SESSION });
    }
    // A step is in the set from its spawn until a retry or an end other than cancelled, so what
    // remains was cut off midway.
    const cutOff = new Set<StepState>();
    for (const entry of log) {
      const step = 'stepId' in entry && this.steps.get(entry.stepId);
      if (!step) continue;
      if (entry.kind === 'step-spawned') {
        step.attempt = entry.attempt;
        cutOff.add(step);
      } else if (entry.kind === 'step-retry') {
        // The entry names the attempt to come, and starting adds one: an entry with 2 leaves 1
        // here, and the next start makes it 2 again.
        step.attempt = entry.attempt - 1;
        step.lastFailure = failureNotice(entry.reason);
        cutOff.delete(step);
      } else if (entry.kind === 'step-finished' && entry.state !== 'cancelled') cutOff.delete(step);
    }
    for (const step of cutOff) step.lastFailure = cutOffNotice(step.lastFailure);
  }

  stepSnapshots(): FlowStepSnapshotDto[] {
    return [...this.steps.values()].map(({ spec, lastFailure: _notice, isBackingOff: _waits, ...step }) => ({
      id: spec.id,
      title: nodeTitle(spec),
      ...step,
    }));
  }
}
