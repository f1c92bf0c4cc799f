/*
 * Starts a flow for a caller and answers with a plain result object, whether the call was refused,
 * the run goes on or it has ended. A call first passes a chain of checks on the spec, the input,
 * the params, the words of agents and the nesting; only then does the runner get it. The run is
 * either waited for within bounds or left to itself, and in the second case a message can follow
 * once it settles. Both ways turn the run's snapshot into the same result shape, which is rendered
 * as text for that message.
 */
import type { Said } from '@velto/core/said';
import type { FlowRequest } from '@velto/session-tools-core/engine-services';
import type { TakenWords } from '@velto/shared/automations/events';
import { loadFlowSpec } from '@velto/shared/flows/storage';
import { resolveParams } from '@velto/shared/flows/values';
import { defuseSkillMentions } from '@velto/shared/mentions/index';
import type { FlowRunSnapshotDto, FlowRunStatus, FlowRunSummary } from '@velto/shared/protocol/flows';
import { isFreer } from '@velto/shared/permissions/reach';
import { EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import { inBackground, permissionModeOf } from '../runs/run-deps.ts';
import type { ActiveFlowRun } from './flow-run.ts';
import type { FlowRunner } from './flow-runner.ts';
import type { FlowRunOptions } from './run-state.ts';

/**
 * Compared with the number of flows above the call: none or one above lets it pass, two are
 * refused as level 3.
 */
export const MAX_FLOW_DEPTH = 2;
const FLOW_SYNC_DEFAULT_WAIT_MS = 2 * 60_000;
const FLOW_SYNC_MAX_WAIT_MS = 10 * 60_000;
const MIN_WAIT_MS = 1000;
const MAX_MESSAGE_LENGTH = 4000;

export interface FlowCallRequest
  extends FlowRequest, Pick<FlowRunOptions, 'invokedBy' | 'callerCwd' | 'triggeredBy' | 'runId'> {
  /** Words of agents among the params, which the user has not seen. */
  taken?: TakenWords;
  /** The checks of nesting start from it. */
  callerSessionId?: string;
  /** Gets a message when a run that was not waited for ends. */
  notifySessionId?: string;
}

export interface FlowCallDeps {
  runner: FlowRunner;
  /**
   * Without it, invokeFlow sends no message when a run ends.
   */
  notify?(sessionId: string, text: string): Promise<void>;
}

/** Without a `runId` it is a refusal. */
export interface FlowCallResult extends Partial<
  Pick<FlowRunSummary, 'outputs' | 'resultText' | 'steps' | 'tokensUsed'>
> {
  /**
   * True for a completed run, and also for one that has only started or has outlasted the wait;
   * `status` tells these apart.
   */
  ok: boolean;
  slug: string;
  runId?: string;
  status?: FlowRunStatus;
  error?: string;
  said?: Said;
  hint?: string;
  /**
   * Set when the wait ran out while the run went on, so `ok` is still true beside it.
   */
  timedOut?: true;
  /** Refused for the chain of flows that led to the call. */
  isNested?: true;
}

/**
 * Told apart from a run by the key `error` alone, so every refusal must carry it and ActiveFlowRun
 * must not have a property of that name.
 */
interface Refusal {
  error: string;
  said?: Said;
  hint?: string;
  isNested?: true;
}

/**
 * Depth is checked before cycles. Below [a, b] every call is refused for its depth, even one to a;
 * below [a] a call to a is refused as a cycle, while a call to b passes.
 */
function refuseNesting(slug: string, ancestry: readonly string[]): Refusal | undefined {
  if (ancestry.length >= MAX_FLOW_DEPTH) {
    return {
      error: `A flow may nest ${MAX_FLOW_DEPTH} level deep; this call would be level ${ancestry.length + 1}.`,
      hint: 'Run this flow separately, or fold its steps into the current one.',
    };
  }
  if (!ancestry.includes(slug)) return undefined;
  return {
    error: `Flow "${slug}" is already running further up this chain (${ancestry.join(' → ')}).`,
    hint: 'A flow cannot invoke itself, directly or indirectly.',
  };
}

/**
 * The first check that fails decides the answer, and nothing has run by then. It may also throw,
 * which invokeFlow turns into a refusal.
 */
function start(runner: FlowRunner, request: FlowCallRequest): ActiveFlowRun | Refusal {
  const { slug, runId, input, invokedBy, callerCwd, triggeredBy } = request;
  const loaded = loadFlowSpec(runner.root, slug);
  if (!loaded)
    return {
      ...tell({ error: say('engine.flow.missing', { flow: slug }) }),
      hint: 'Call list_flows to see what is available.',
    };
  const { spec, valid, errors } = loaded;
  if (!valid || !spec)
    return {
      ...tell({
        error: say('engine.flow.invalid', {
          flow: slug,
          problems: errors.map(({ message, said }) => new EngineText(message, said)),
        }),
      }),
    };
  if (spec.ask && !input?.trim()) {
    return {
      ...tell({ error: say('engine.flow.asks', { flow: slug }) }),
      hint: 'Ask the user what this run should work on — a link, a name, a period — and pass it as `input`.',
    };
  }
  const resolved = resolveParams(spec, request.params);
  if (!resolved.ok)
    return { error: resolved.error, hint: 'Call list_flows to see this flow’s params and their types.' };
  const { taken } = request;
  // One such step is enough to refuse the whole call, even if the others would be allowed.
  if (taken && spec.steps.some((step) => isFreer(permissionModeOf(spec, step), taken.reach))) {
    return tell({ error: say('engine.flow.agentWords', { flow: slug, names: taken.variables.join(', ') }) });
  }
  // A call without a site counts as having no flows above it, so it passes the nesting check.
  const site = runner.siteOfSession(request.callerSessionId);
  const refusal = refuseNesting(slug, site?.ancestry ?? []);
  // What an automation tried on hearing a step is not that step's doing.
  if (refusal && site?.stepId && invokedBy?.kind !== 'automation') {
    // When the runner has no such run, the refusal is only returned to the caller.
    runner.get(site.slug, site.runId)?.noteNestedRefusal(site.stepId, slug, refusal.error);
  }
  const options = {
    runId,
    params: resolved.params,
    input,
    invokedBy,
    callerCwd,
    triggeredBy,
    ancestry: site?.ancestry,
  };
  return refusal ? { ...refusal, isNested: true } : runner.run(spec, slug, options);
}

/**
 * Only `completed` counts as ok. The run's failure moves to `error`, so that a caller finds
 * refusals and failed runs in the same field.
 */
function toSettled(snapshot: FlowRunSnapshotDto): FlowCallResult {
  const { slug, runId, status, outputs, resultText, tokensUsed, failure: error, said } = snapshot;
  const steps = snapshot.steps.map(({ id, state, attempt, failure }) => ({ id, state, attempt, failure }));
  return { ok: status === 'completed', slug, runId, status, outputs, resultText, steps, tokensUsed, error, said };
}

/** Never rejects: a refusal is an answer. */
export async function invokeFlow({ runner, notify }: FlowCallDeps, request: FlowCallRequest): Promise<FlowCallResult> {
  const { slug, wait, timeoutSeconds = FLOW_SYNC_DEFAULT_WAIT_MS / 1000, notifySessionId } = request;
  let run: ActiveFlowRun | Refusal;
  try {
    run = start(runner, request);
  } catch (error) {
    run = tell({ error: reasonOf(error) });
  }
  if ('error' in run) return { ok: false, slug, ...run };

  // Held between 1 second and 10 minutes: a time-out of 0 becomes 1000 ms, one of 3600 becomes
  // 600000 ms.
  const waitMs = Math.min(Math.max(timeoutSeconds * 1000, MIN_WAIT_MS), FLOW_SYNC_MAX_WAIT_MS);
  if (wait) {
    const { settled, snapshot } = await run.waitUntilSettled(waitMs);
    // An aborted run is answered from its snapshot as well, and no message is arranged for it.
    if (settled || run.signal.aborted) return toSettled(snapshot);
  }
  // Reached when nobody waited or the wait ran out, so a caller who already holds the result does
  // not get it a second time.
  if (notify && notifySessionId) {
    inBackground(
      run.waitUntilSettled().then(async ({ settled, snapshot }) => {
        // The message would set a step to work again that no run watches, counts or can stop any more.
        if (!settled || runner.hasRetired(notifySessionId)) return;
        await notify(notifySessionId, summarizeForCaller(toSettled(snapshot)));
      }),
    );
  }
  const started = { ok: true, slug, runId: run.runId, status: run.status };
  if (!wait)
    return {
      ...started,
      hint: 'Started. You will receive a message when it finishes; get_flow_run reads its state meanwhile.',
    };
  const hint = `Still running after ${Math.round(waitMs / 1000)}s. It has not been stopped — you will receive a message when it finishes.`;
  return { ...started, timedOut: true, hint };
}

/**
 * Takes a refusal too, for which the status and the run id read "unknown".
 */
export function summarizeForCaller(result: Omit<FlowCallResult, 'ok'>): string {
  const { slug, status = 'unknown', runId = 'unknown', error, resultText, outputs = {}, steps = [] } = result;
  const failed = steps
    .filter(({ state }) => state === 'failed')
    .map(({ id, failure }) => `${id} (${failure ?? 'no reason recorded'})`);
  const lines = [`Flow "${slug}" finished: ${status}.`];
  if (error) lines.push(`Reason: ${error}`);
  if (resultText) lines.push('', resultText);
  if (Object.keys(outputs).length > 0) lines.push('Result:', '```json', JSON.stringify(outputs, null, 2), '```');
  if (failed.length > 0) lines.push(`Failed steps: ${failed.join('; ')}`);
  // Applied to the joined text, so that it covers the reason, the result, the outputs and the
  // failed steps alike.
  const text = defuseSkillMentions([...lines, `Run id: ${runId}.`].join('\n'));
  // A text of 4100 characters keeps its first 4000, and the marker comes on top of them.
  return text.length > MAX_MESSAGE_LENGTH ? `${text.slice(0, MAX_MESSAGE_LENGTH)}\n…(truncated)` : text;
}
