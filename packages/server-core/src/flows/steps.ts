/*
 * Turns the settings of a step into session options, reads the end of a session as an output or a
 * classed failure, and works out whether and when a failed step is tried again. Nothing is kept
 * between calls. The class given to a failure is what the retry rule of the step is later compared
 * with.
 */
import { readOutputContract } from '@velto/shared/flows/replies';
import type { FailureClass } from '@velto/shared/flows/run-log';
import type { FlowStep } from '@velto/shared/flows/spec';
import type { CreateSessionOptions, SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import type { NodeOutput } from '@velto/shared/tasks/refs';
import { nodeTitle } from '@velto/shared/tasks/spec';
import { capDelay } from '@velto/shared/utils/timers';
import { say } from '@velto/shared/i18n/say';
import { answerOf, failureOf } from '../runs/ask-session.ts';
import { behaviourFor } from '../runs/behaviour.ts';
import { permissionModeOf } from '../runs/run-deps.ts';
import type { FlowRunState, StepFailure, StepState } from './run-state.ts';

/**
 * Specs count in seconds, timers in milliseconds: 90 becomes 90000 before the cap.
 */
export const toDelay = (seconds: number): number => capDelay(seconds * 1000);

/** The sessions of the closing passes only read, and get nothing that belongs to a step. */
export function closingSessionOptions({ spec, cwd }: FlowRunState, label: string): CreateSessionOptions {
  const { model, llmConnection } = spec.defaults ?? {};
  return {
    hidden: true,
    name: `${spec.title} · ${label}`,
    model,
    llmConnection,
    permissionMode: 'safe',
    workingDirectory: cwd,
  };
}

/**
 * The closing options are spread first, so that the step's own values replace them; placed last,
 * their `safe` mode would win.
 */
export function stepSessionOptions(run: FlowRunState, step: FlowStep): CreateSessionOptions {
  const { defaults, sources, project } = run.spec;
  return {
    ...closingSessionOptions(run, nodeTitle(step)),
    model: step.model ?? defaults?.model,
    llmConnection: step.llmConnection ?? defaults?.llmConnection,
    permissionMode: permissionModeOf(run.spec, step),
    labels: step.labels?.length ? step.labels : undefined,
    // A step's empty list means none; the flow's means that it names none.
    enabledSourceSlugs: step.sources ?? (sources?.length ? sources : undefined),
    projectId: project,
  };
}

/** Of a turn that nobody interrupted. */
export function readStepEnd({ kind, outputs = [] }: FlowStep, event: SessionCompleteEvent): NodeOutput | StepFailure {
  const { reason } = event;
  if (reason !== 'complete') {
    return { reason: failureOf(event), failureClass: reason === 'timeout' ? 'timeout' : 'error' };
  }
  const text = answerOf(event);
  // A blank answer fails only a step that declares outputs; for others it goes on to the checks
  // below.
  if (outputs.length > 0 && !text.trim()) return { reason: say('engine.runs.noOutput'), failureClass: 'empty' };
  // The check that belongs to the step's kind comes before the contract, so its reason is the one
  // reported when both would fail.
  const rejection = behaviourFor(kind)?.read?.(text);
  if (rejection) return { reason: rejection, failureClass: 'invalid' };
  const contract = readOutputContract(text, outputs);
  if (!contract.ok) return { reason: contract.failure, failureClass: 'invalid' };
  return Object.keys(contract.params).length > 0 ? { text, params: contract.params } : { text };
}

/** Undefined when the step is not tried again. */
export function retryDelay({ spec: { retry }, attempt }: StepState, failureClass: FailureClass): number | undefined {
  // Attempts count from 1, so a limit of 2 allows three: failures of attempts 1 and 2 are retried,
  // that of attempt 3 is final.
  if (!retry || attempt > retry.limit) return undefined;
  // Without `when` the class is compared with itself, so every failure qualifies. `error` covers
  // time-outs too, but not `empty` or `invalid`.
  const { when = failureClass, backoff } = retry;
  if (when !== failureClass && !(when === 'error' && failureClass === 'timeout')) return undefined;
  if (!backoff) return 0;
  const { base = 1, factor = 2, max = Infinity } = backoff;
  // With the defaults the waits are 1, 2 and 4 seconds after attempts 1, 2 and 3; a `max` of 3
  // cuts the third to 3.
  return toDelay(Math.min(base * factor ** (attempt - 1), max));
}
