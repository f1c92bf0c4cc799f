/*
 * Defines the events that a flow run leaves in its log, and folds them back into a record of the
 * run. The replay takes its base from the `run-started` entry and then goes through the entries in
 * order, laying the changes of each over the run and over the step it names. Later entries
 * overwrite earlier ones, so the order of the log decides the result.
 */
import type { Said } from '@velto/core/said';
import type { SessionTrigger } from '../sessions/types.ts';
import type { Values } from '../tasks/refs.ts';
import type { NodeRunState } from '../tasks/triggers.ts';

/** "interrupted" is a run that nobody works on and that never ended. */
export type FlowRunStatus = 'running' | 'paused' | 'interrupted' | 'completed' | 'failed' | 'stopped';
export type FailureClass = 'error' | 'timeout' | 'empty' | 'invalid';

export interface InvokedBy {
  kind: 'ui' | 'automation' | 'session';
  id?: string;
  name?: string;
}

export interface AcceptanceResult {
  criterion: string;
  met: boolean;
  /** From 1 to 100. */
  score?: number;
  note?: string;
}

interface RunStart {
  flowId: string;
  runId: string;
  revision: number;
  params: Values;
  input?: string;
  invokedBy?: InvokedBy;
  cwd?: string;
  triggeredBy?: SessionTrigger;
  /** The flows that led to this run, the outermost first. */
  ancestry?: readonly string[];
}

export type FlowRunEvent =
  | ({ kind: 'run-started' } & RunStart)
  | { kind: 'step-scheduled'; stepId: string }
  | { kind: 'step-spawned'; stepId: string; sessionId: string; attempt: number }
  | { kind: 'step-skipped'; stepId: string; reason: string }
  /** `attempt` is the one to come. */
  | { kind: 'step-retry'; stepId: string; attempt: number; reason: string; said?: Said }
  | {
      kind: 'step-finished';
      stepId: string;
      sessionId?: string;
      state: NodeRunState;
      reason?: string;
      said?: Said;
      failureClass?: FailureClass;
      step?: StepUsage;
    }
  | { kind: 'nested-flow-refused'; stepId: string; sessionId?: string; flow: string; reason: string }
  | { kind: 'outputs'; outputs: Values }
  | { kind: 'flow-result'; text: string }
  | { kind: 'acceptance-checked'; results: AcceptanceResult[] }
  | { kind: 'budget-breach'; metric: 'tokens'; value: number; limit: number }
  | { kind: 'run-paused' | 'run-resumed' | 'run-completed' | 'run-stopped' }
  | { kind: 'run-failed'; reason?: string; said?: Said };

/** Of the session of its last attempt. */
export interface StepUsage {
  tokens?: number;
  costUsd?: number;
}

/** Of the run so far. */
export interface FlowRunUsage {
  tokensUsed?: number;
  costUsd?: number;
}

export type FlowRunLogEntry = { t: string } & FlowRunUsage & FlowRunEvent;

export interface FlowRunStepRecord extends StepUsage {
  state: NodeRunState;
  attempt: number;
  sessionId?: string;
  startedAt?: string;
  settledAt?: string;
  /** Of its last skip, retry or failure. */
  reason?: string;
  said?: Said;
  failureClass?: FailureClass;
  refusals?: { flow: string; reason: string }[];
}

export interface FlowRunRecord extends RunStart, FlowRunUsage {
  status: FlowRunStatus;
  startedAt: string;
  settledAt?: string;
  /** In the order of their first mention, which an object would not keep for ids made of digits. */
  steps: Map<string, FlowRunStepRecord>;
  resultText?: string;
  acceptance?: AcceptanceResult[];
  outputs?: Values;
}

export interface FlowRunResultRecord {
  flowId: string;
  runId: string;
  revision: number;
  status: FlowRunStatus;
  outputs: Values;
  startedAt: string;
  settledAt: string;
  tokensUsed: number;
  costUsd?: number;
  failure?: string;
  said?: Said;
}

/**
 * Gives just the fields that an entry changes, for the caller to lay over the step. A field named
 * with undefined clears the old value, while one left out keeps it.
 */
function stepChanges(step: FlowRunStepRecord, entry: FlowRunLogEntry): Partial<FlowRunStepRecord> {
  switch (entry.kind) {
    case 'step-scheduled':
      return { state: 'pending' };
    case 'step-skipped':
      return { state: 'skipped', reason: entry.reason };
    case 'step-spawned':
      // The end and the usage belong to the attempt before and are cleared. Its `reason` stays, so
      // a running step still shows why it was tried again.
      return {
        state: 'running',
        sessionId: entry.sessionId,
        attempt: entry.attempt,
        startedAt: entry.t,
        settledAt: undefined,
        tokens: undefined,
        costUsd: undefined,
      };
    case 'step-retry':
      // `said` is set even if the entry has none, or an older text would stand beside the new
      // reason. The session of the failed attempt stays until the next one is spawned.
      return { state: 'pending', attempt: entry.attempt, reason: entry.reason, said: entry.said };
    case 'step-finished': {
      // What the entry leaves out stays as it was: a step retried for "timeout" that then finishes
      // without a reason still carries "timeout".
      const { state, sessionId = step.sessionId, reason = step.reason, failureClass = step.failureClass } = entry;
      const said = entry.said ?? step.said;
      return { state, sessionId, reason, said, failureClass, settledAt: entry.t, ...entry.step };
    }
    case 'nested-flow-refused':
      // Refusals add up over all attempts, since no other entry clears them.
      return { refusals: [...(step.refusals ?? []), { flow: entry.flow, reason: entry.reason }] };
    default:
      return {};
  }
}

/**
 * The counterpart for the run itself. Entries about a single step change nothing here.
 */
function runChanges(entry: FlowRunLogEntry): Partial<FlowRunRecord> {
  switch (entry.kind) {
    case 'flow-result':
      return { resultText: entry.text };
    case 'acceptance-checked':
      return { acceptance: entry.results };
    case 'outputs':
      return { outputs: entry.outputs };
    case 'run-paused':
      return { status: 'paused' };
    // Whether it still runs, only its runner knows.
    case 'run-resumed':
      // A run that goes on after its end loses its end time, until another closing entry sets a
      // new one.
      return { status: 'interrupted', settledAt: undefined };
    case 'run-completed':
      return { status: 'completed', settledAt: entry.t };
    case 'run-failed':
      return { status: 'failed', settledAt: entry.t };
    case 'run-stopped':
      return { status: 'stopped', settledAt: entry.t };
    default:
      return {};
  }
}

/**
 * Undefined without a `run-started` entry. If there are several, the first one gives the fields of
 * the run.
 */
export function replayFlowRunLog(entries: readonly FlowRunLogEntry[]): FlowRunRecord | undefined {
  const start = entries.find((entry) => entry.kind === 'run-started');
  if (!start) return undefined;
  const { t: startedAt, kind: _kind, ...fields } = start;
  // Starts as interrupted and keeps that status unless an entry says otherwise. The replay never
  // sets "running", because a log can't show whether anybody still works on the run.
  const run: FlowRunRecord = { ...fields, startedAt, status: 'interrupted', steps: new Map() };
  for (const entry of entries) {
    const { tokensUsed, costUsd } = entry;
    // Tokens and cost are taken over together, so both come from the same entry: one with tokens
    // but no cost clears the earlier cost. An entry with no tokens, or 0, leaves both alone.
    Object.assign(run, runChanges(entry), tokensUsed && { tokensUsed, costUsd });
    if (!('stepId' in entry)) continue;
    // Any entry can be the first to mention a step, which then starts at attempt 0. Setting a key
    // that the map already has keeps its place in the order.
    const step = run.steps.get(entry.stepId) ?? { state: 'pending', attempt: 0 };
    run.steps.set(entry.stepId, { ...step, ...stepChanges(step, entry) });
  }
  // Has to wait for the last entry, which may still change the status. Nobody works on an
  // interrupted run, so a step caught in the middle goes back to pending; in a paused or ended run
  // it keeps its state.
  if (run.status === 'interrupted') {
    for (const step of run.steps.values()) if (step.state === 'running') step.state = 'pending';
  }
  return run;
}
