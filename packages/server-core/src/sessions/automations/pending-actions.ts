import type { PendingAirGroupRun, PendingFlowInvocation, PendingPrompt } from '@velto/shared/automations/events';
import { createFlowHistoryEntry, createPromptHistoryEntry } from '@velto/shared/automations/history/entries';
import { INTERRUPTED, openRun } from '@velto/shared/automations/history/open-runs';
import { recordHistory } from '@velto/shared/automations/history/store';
import { messageOf } from '@velto/shared/utils/message-of';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import { answeredWithout } from '../sources/session-sources.ts';
import { AutomationDepthError, type PromptAutomationInput } from './prompt-sessions.ts';
import { type AutomationFlowOutcome, invokeAutomationFlow, mustFollow, runAutomationAirGroup } from './runners.ts';

/** Runs what a workspace's automations hand over, and writes down what became of it. None of these fails. */

export interface ActionPlace {
  engine: SessionEngine;
  workspaceId: string;
  workspaceRootPath: string;
}

const ASKED = 'The agent asked you something. Its chat waits for your answer.';

/** With `onStarted` the history shows the run from its start on. Answers the failure. */
export async function runPrompt(
  place: ActionPlace,
  pending: Partial<PendingPrompt> & Pick<PendingPrompt, 'prompt'>,
  maxDepth?: number,
  onStarted?: (sessionId: string) => void,
): Promise<string | undefined> {
  const { engine, ...workspace } = place;
  const { workspaceRootPath: root } = workspace;
  const { matcherId, prompt, automationName } = pending;
  let sessionId: string | undefined;
  let error: string | undefined;
  let close: (() => Promise<void>) | undefined;
  let recorded: { error?: string } | undefined;
  /** Does nothing where the history says so already: it keeps few entries, and a run can ask its user many times. */
  const record = async (failure?: string) => {
    if (!matcherId || (recorded && recorded.error === failure)) return;
    recorded = { error: failure };
    const entry = { ok: !failure, sessionId, prompt, error: failure };
    await recordHistory(root, createPromptHistoryEntry({ ...entry, matcherId }));
  };
  const onCreated = (id: string) => {
    sessionId = id;
    if (onStarted) void record().then(() => onStarted(id));
    if (!matcherId) return;
    close = openRun(root, createPromptHistoryEntry({ matcherId, ok: false, sessionId, prompt, error: INTERRUPTED }));
  };
  // A call that waits for a permission keeps its turn open, for days if nobody looks.
  const stopWaiting = engine.requests.onNeedsUser((session) => {
    if (session.id === sessionId && engine.permissions.getOpen(session).length > 0) void record(ASKED);
  });
  const stopListening = engine.completion.add((end) => {
    if (end.sessionId !== sessionId) return;
    error = end.reason === 'interrupted' || end.reason === 'timeout' ? INTERRUPTED : undefined;
  });
  try {
    const started = await engine.automations.prompts.execute({ ...pending, ...workspace, maxDepth, onCreated });
    error ??= failureOfTurn(engine, started.sessionId, pending.mentions);
  } catch (failure) {
    // An automation on "Stop" hears its own session stop. That is no run, and must not hide the one that was.
    error = messageOf(failure);
    if (failure instanceof AutomationDepthError) {
      sessionLogger().info(`[Automations] ${error}`);
      return error;
    }
  } finally {
    stopListening();
    stopWaiting();
  }
  if (error) sessionLogger().error(`[Automations] Failed to execute prompt action of "${automationName}":`, error);
  await close?.();
  await record(error);
  return error;
}

/** For whoever can't wait for the turn: answers once there is a session. */
export function startPrompt(
  engine: SessionEngine,
  { workspaceId, workspaceRootPath, ...pending }: PromptAutomationInput,
): Promise<{ sessionId: string }> {
  const started = Promise.withResolvers<{ sessionId: string }>();
  const place = { engine, workspaceId, workspaceRootPath };
  void runPrompt(place, pending, pending.maxDepth, (sessionId) => started.resolve({ sessionId })).then((error) =>
    started.reject(new Error(error)),
  );
  return started.promise;
}

/**
 * A turn that the model refused, that a quit has cut off or that had to do without a connector looks like a good one.
 */
function failureOfTurn(
  { sessions, requests, sources }: SessionEngine,
  sessionId: string,
  mentions: readonly string[] = [],
): string | undefined {
  const session = sessions.get(sessionId);
  if (!session) return undefined;
  const { messages, isTurnRunning, isProcessing, permissionMode } = session;
  if (session.pendingQuestionRequest || session.pendingAuthRequest) return ASKED;
  // In Explore a plan is all that could be made.
  if (permissionMode !== 'safe' && requests.isAwaitingPlan(session)) return ASKED;
  if (isTurnRunning && !isProcessing) return INTERRUPTED;
  const last = messages.findLast(({ role }) => role === 'error' || role === 'assistant');
  if (last?.role === 'error') return last.content;
  const missing = sources.firstMissing(session, mentions);
  return missing && answeredWithout(missing).words;
}

export async function runFlow(place: ActionPlace, pending: PendingFlowInvocation): Promise<void> {
  const { matcherId, automationName, flow, params, wait = false, timeoutSeconds, sourceSessionId } = pending;
  const { workspaceRootPath: root } = place;
  const cutOff = { ok: false, flow, status: 'interrupted' };
  const close = matcherId && wait ? openRun(root, createFlowHistoryEntry({ ...cutOff, matcherId })) : undefined;
  const outcome = await invokeAutomationFlow(place.engine, place.workspaceId, {
    slug: flow,
    params,
    wait,
    timeoutSeconds,
    invokedBy: { kind: 'automation', id: matcherId, name: automationName },
    callerSessionId: sourceSessionId,
  }).catch((error: unknown): AutomationFlowOutcome => ({ ok: false, error: messageOf(error) }));
  await close?.();
  // An automation on "Stop" hears the steps of its own flow stop, too.
  if (outcome.isNested) return sessionLogger().info(`[Automations] ${outcome.error}`);
  if (outcome.ok) sessionLogger().info(`[Automations] Started flow ${flow}: run ${outcome.runId}`);
  else sessionLogger().error(`[Automations] Flow ${flow} failed:`, outcome.error);
  if (matcherId) await recordHistory(root, createFlowHistoryEntry({ ...outcome, matcherId, flow }));
}

/**
 * One that an earlier one feeds waits for it. The others don't: it may ask its user something, who is away for days.
 */
export async function runAirGroups(place: ActionPlace, runs: PendingAirGroupRun[], maxDepth: number): Promise<void> {
  const started: { run: PendingAirGroupRun; ended: Promise<void> }[] = [];
  for (const run of runs) {
    const ahead = started.filter((earlier) => mustFollow(place, earlier.run, run)).map(({ ended }) => ended);
    started.push({ run, ended: runAirGroup(place, run, maxDepth, ahead) });
  }
  await Promise.all(started.map(({ ended }) => ended));
}

async function runAirGroup(
  { engine, workspaceId, workspaceRootPath: root }: ActionPlace,
  run: PendingAirGroupRun,
  maxDepth: number,
  ahead: Promise<void>[],
): Promise<void> {
  const { matcherId, group } = run;
  let error: string | undefined;
  const cutOff = { ok: false, error: INTERRUPTED };
  const close = matcherId ? openRun(root, createPromptHistoryEntry({ ...cutOff, matcherId })) : undefined;
  try {
    await Promise.all(ahead);
    const { ran, failed, isStopped } = await runAutomationAirGroup(engine, workspaceId, run, maxDepth);
    sessionLogger().info(`[Automations] Air group ${group} ran ${ran} blocks, and failed at ${failed.length}:`, failed);
    // Nobody knows a frame or a block by its id.
    if (failed.length > 0) error = 'Blocks of the frame failed. The canvas shows which.';
    else if (isStopped) error = INTERRUPTED;
  } catch (failure) {
    if (failure instanceof AutomationDepthError) return sessionLogger().info(`[Automations] ${failure.message}`);
    error = `The frame could not run: ${messageOf(failure)}`;
  } finally {
    await close?.();
  }
  if (error) sessionLogger().error(`[Automations] ${error}`);
  if (matcherId) await recordHistory(root, createPromptHistoryEntry({ matcherId, ok: !error, error }));
}
