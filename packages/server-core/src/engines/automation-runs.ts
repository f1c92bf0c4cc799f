import type { Said } from '@velto/core/said';
import { feedsFrame } from '@velto/shared/air/spec';
import type { PendingAirGroupRun, PendingFlowInvocation, TakenWords } from '@velto/shared/automations/events';
import { createAirHistoryEntry, createFlowHistoryEntry } from '@velto/shared/automations/history/entries';
import { INTERRUPTED, openRun } from '@velto/shared/automations/history/open-runs';
import { readAutomationHistory, recordHistory } from '@velto/shared/automations/history/store';
import { newFlowRunId } from '@velto/shared/flows/run-storage';
import type { SessionTrigger } from '@velto/shared/protocol/sessions';
import { type EngineText, reasonOf, say, tell } from '@velto/shared/i18n/say';
import { runAirGroupById } from '../air/runs/group-runs.ts';
import { getWorkspaceOrThrow } from '../domain/workspaces.ts';
import { AutomationDepthError, type PromptSessions } from '../sessions/automations/prompt-runs.ts';
import { sessionLogger } from '../sessions/runtime-hooks.ts';
import type { AutomationPlace } from '../sessions/signals.ts';
import type { AirEngine } from './air-engine.ts';
import type { WorkspaceRuns } from './workspace-runs.ts';

/** The flows and the frames of a canvas that automations start, and what the history says of them. */

interface Engine {
  prompts: PromptSessions;
  runs: WorkspaceRuns;
  air: AirEngine;
}

interface AutomationFlowCall {
  slug: string;
  params?: Record<string, string | number | boolean>;
  wait: boolean;
  timeoutSeconds?: number;
  invokedBy: { kind: 'automation' | 'ui'; id?: string; name?: string };
  taken?: TakenWords;
  runId?: string;
  /** The session whose event set it off; flows that start flows are counted through it. */
  callerSessionId?: string;
}

interface AutomationFlowOutcome {
  ok: boolean;
  runId?: string;
  status?: string;
  error?: string;
  said?: Said;
  isNested?: true;
}

export function invokeAutomationFlow(
  { runs }: Engine,
  workspaceId: string,
  call: AutomationFlowCall,
): Promise<AutomationFlowOutcome> {
  return runs.invokeFlow(workspaceId, { ...call, timeoutSeconds: call.timeoutSeconds || undefined });
}

/** The groups of one automation stand in the order that its author wants. */
function mustFollow(
  { air }: Engine,
  { workspaceId }: AutomationPlace,
  earlier: PendingAirGroupRun,
  { canvas: canvasId, group, matcherId }: PendingAirGroupRun,
): boolean {
  if (earlier.matcherId === matcherId) return true;
  if (earlier.canvas !== canvasId) return false;
  try {
    const canvas = air.canvases.load({ workspace: getWorkspaceOrThrow(workspaceId), canvasId });
    return feedsFrame(canvas, earlier.group, group);
  } catch {
    // The canvas can't be read, which each of the runs is going to say.
    return true;
  }
}

export async function runFlow(
  engine: Engine,
  { workspaceId, workspaceRootPath: root }: AutomationPlace,
  pending: PendingFlowInvocation,
): Promise<void> {
  const { matcherId, automationName, flow, params, wait = false, timeoutSeconds, taken, sourceSessionId } = pending;
  // The entry of a run that a quit cuts off names it, too: it can be resumed.
  const runId = newFlowRunId();
  const cutOff = { ok: false, flow, runId, status: 'interrupted' };
  const close = matcherId && wait ? openRun(root, createFlowHistoryEntry({ ...cutOff, matcherId })) : undefined;
  const outcome = await invokeAutomationFlow(engine, workspaceId, {
    slug: flow,
    runId,
    params,
    wait,
    timeoutSeconds,
    taken,
    invokedBy: { kind: 'automation', id: matcherId, name: automationName },
    callerSessionId: sourceSessionId,
  }).catch((error: unknown): AutomationFlowOutcome => ({ ok: false, ...tell({ error: reasonOf(error) }) }));
  await close?.();
  // An automation on "Stop" hears the steps of its own flow stop, too.
  if (outcome.isNested) return sessionLogger().info(`[Automations] ${outcome.error}`);
  if (outcome.ok) sessionLogger().info(`[Automations] Started flow ${flow}: run ${outcome.runId}`);
  else sessionLogger().error(`[Automations] Flow ${flow} failed:`, outcome.error);
  if (matcherId) await recordHistory(root, createFlowHistoryEntry({ ...outcome, matcherId, flow }));
}

export const BUSY = say('engine.air.frameBusy');

type Frame = Pick<PendingAirGroupRun, 'canvas' | 'group'>;

/** Begun anew beside its last run, a frame would do the first steps again, and pay for them, at every tick. */
export function isFrameOpen({ air }: Pick<Engine, 'air'>, workspaceId: string, run: Frame): boolean {
  try {
    const place = { workspace: getWorkspaceOrThrow(workspaceId), canvasId: run.canvas };
    const frame = air.canvases.load(place).frames?.find(({ id }) => id === run.group);
    return frame !== undefined && air.openFrames.has(place, frame);
  } catch {
    // The canvas can't be read, which the run is going to say.
    return false;
  }
}

/**
 * One that an earlier one feeds waits for it. The others don't: it may ask its user something, who is away for days.
 */
export async function runAirGroups(engine: Engine, place: AutomationPlace, runs: PendingAirGroupRun[]): Promise<void> {
  const started: { run: PendingAirGroupRun; ended: Promise<void> }[] = [];
  const skipped = new Set(
    runs.filter((run) => run.event === 'SchedulerTick' && isFrameOpen(engine, place.workspaceId, run)),
  );
  for (const { matcherId, canvas, group } of skipped) {
    sessionLogger().info(`[Automations] Air group ${group}: ${BUSY}`);
    const entry = { ok: false, state: 'skipped', canvas, group, ...tell({ error: BUSY }) } as const;
    const root = place.workspaceRootPath;
    if (matcherId && !isListedAsSkipped(root, matcherId, group))
      void recordHistory(root, createAirHistoryEntry({ ...entry, matcherId }));
  }
  for (const run of runs) {
    if (skipped.has(run)) continue;
    const ahead = started.filter((earlier) => mustFollow(engine, place, earlier.run, run)).map(({ ended }) => ended);
    started.push({ run, ended: runAirGroup(engine, place, run, ahead) });
  }
  await Promise.all(started.map(({ ended }) => ended));
}

/** The ticks of a frame that waits for hours would push all other runs out of the history. */
function isListedAsSkipped(root: string, matcherId: string, group: string): boolean {
  const last = readAutomationHistory(root).findLast(({ id, air }) => id === matcherId && air?.group === group);
  return last?.state === 'skipped';
}

function runAirGroup(
  engine: Engine,
  place: AutomationPlace,
  { automationName, event, sourceSessionId, ...frame }: PendingAirGroupRun,
  ahead: Promise<void>[],
): Promise<void> {
  return runFrame(engine, place, frame, async () => {
    await Promise.all(ahead);
    const depth = engine.prompts.requireDepth({ sourceSessionId, maxDepth: place.maxDepth });
    return { automationName, timestamp: Date.now(), event, depth, sourceSessionId };
  });
}

/** Writes down what becomes of it. `onRefusal` is told at once why it could not even begin. */
export async function runFrame(
  { air }: Pick<Engine, 'air'>,
  { workspaceId, workspaceRootPath: root }: Pick<AutomationPlace, 'workspaceId' | 'workspaceRootPath'>,
  { canvas: canvasId, group, matcherId }: Frame & Pick<PendingAirGroupRun, 'matcherId'>,
  prepare: () => Promise<SessionTrigger | undefined>,
  onRefusal?: (reason: unknown) => void,
): Promise<void> {
  let error: EngineText | undefined;
  const of = { canvas: canvasId, group };
  const cutOff = { ok: false, state: 'interrupted', ...of, ...tell({ error: INTERRUPTED }) } as const;
  const close = matcherId ? openRun(root, createAirHistoryEntry({ ...cutOff, matcherId })) : undefined;
  try {
    const place = { workspace: getWorkspaceOrThrow(workspaceId), canvasId };
    const run = async () => runAirGroupById(air, place, group, await prepare());
    const { ran, failed, isStopped } = await air.openFrames.during(place, { frameId: group, blockIds: [] }, run);
    sessionLogger().info(`[Automations] Air group ${group} ran ${ran} blocks, and failed at ${failed.length}:`, failed);
    // Nobody knows a frame or a block by its id.
    if (failed.length > 0) error = say('engine.air.frameFailed');
    else if (isStopped) error = INTERRUPTED;
  } catch (failure) {
    if (failure instanceof AutomationDepthError) return sessionLogger().info(`[Automations] ${failure.message}`);
    onRefusal?.(failure);
    error = say('engine.air.frameNotRun', { reason: reasonOf(failure) });
  } finally {
    await close?.();
  }
  if (error) sessionLogger().error(`[Automations] ${error}`);
  const state = error === INTERRUPTED ? 'stopped' : undefined;
  const entry = { ok: !error, state, ...of, ...tell({ error }) } as const;
  if (matcherId) await recordHistory(root, createAirHistoryEntry({ ...entry, matcherId }));
}
