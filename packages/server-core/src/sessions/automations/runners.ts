import { feedsFrame, type AirGroupRunResult } from '@velto/shared/air/spec';
import type { PendingAirGroupRun } from '@velto/shared/automations/events';
import { runAirGroupById } from '../../air/runs/group-runs.ts';
import { getWorkspaceOrThrow } from '../../domain/workspaces.ts';
import type { SessionEngine } from '../engine.ts';

/** Where automations reach the engines of flows and of the canvas. What these throw goes into the history. */

export interface AutomationFlowCall {
  slug: string;
  params?: Record<string, string | number | boolean>;
  wait: boolean;
  timeoutSeconds?: number;
  invokedBy: { kind: 'automation' | 'ui'; id?: string; name?: string };
  /** The session whose event set it off; flows that start flows are counted through it. */
  callerSessionId?: string;
}

export interface AutomationFlowOutcome {
  ok: boolean;
  runId?: string;
  status?: string;
  error?: string;
  isNested?: true;
}

export function invokeAutomationFlow(
  engine: SessionEngine,
  workspaceId: string,
  call: AutomationFlowCall,
): Promise<AutomationFlowOutcome> {
  return engine.runs.invokeFlow(workspaceId, { ...call, timeoutSeconds: call.timeoutSeconds || undefined });
}

export async function runAutomationAirGroup(
  engine: SessionEngine,
  workspaceId: string,
  { canvas, group, automationName, event, sourceSessionId }: PendingAirGroupRun,
  maxDepth: number,
): Promise<AirGroupRunResult> {
  const depth = engine.automations.prompts.requireDepth({ sourceSessionId, maxDepth });
  const place = { workspace: getWorkspaceOrThrow(workspaceId), canvasId: canvas };
  const triggeredBy = { automationName, timestamp: Date.now(), event, depth, sourceSessionId };
  return runAirGroupById(engine.air, place, group, triggeredBy);
}

/** The groups of one automation stand in the order that its author wants. */
export function mustFollow(
  { engine, workspaceId }: { engine: SessionEngine; workspaceId: string },
  earlier: PendingAirGroupRun,
  { canvas: canvasId, group, matcherId }: PendingAirGroupRun,
): boolean {
  if (earlier.matcherId === matcherId) return true;
  if (earlier.canvas !== canvasId) return false;
  try {
    const canvas = engine.air.canvases.load({ workspace: getWorkspaceOrThrow(workspaceId), canvasId });
    return feedsFrame(canvas, earlier.group, group);
  } catch {
    // It can't be read, which each of them is going to say.
    return true;
  }
}
