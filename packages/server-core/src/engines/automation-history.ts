import { isWaiting } from '@velto/shared/air/spec';
import type { StoredHistoryEntry } from '@velto/shared/automations/history/entries';
import { listOpenRuns } from '@velto/shared/automations/history/open-runs';
import { readAutomationHistory } from '@velto/shared/automations/history/store';
import type { Workspace } from '@velto/shared/config/types';
import type { AutomationHistoryEntry } from '@velto/shared/protocol/automations';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { outcomeNow } from '../sessions/automations/prompt-runs.ts';
import type { Engines } from './create-engines.ts';

/**
 * What became of an automation's runs, the newest first. An entry says what was known when it was written; how its run
 * stands, the run is asked.
 */
export async function readOutcomes(
  engines: Engines,
  workspace: Workspace,
  automationId: string,
  count: number,
): Promise<AutomationHistoryEntry[]> {
  const open = new Set<StoredHistoryEntry>(listOpenRuns(workspace.rootPath));
  const entries = [...readAutomationHistory(workspace.rootPath), ...open].filter(({ id }) => id === automationId);
  // One that a crash has cut off is written down only at the next start. What is still going on comes first.
  const shown = latestOfEach(entries)
    .toSorted((a, b) => Number(open.has(b)) - Number(open.has(a)) || b.ts - a.ts)
    .slice(0, count);
  return Promise.all(
    shown.map(async (entry) => {
      const { variables: _ofEvent, ...told } = entry;
      return { ...told, ...(await askRun(engines, workspace, told, open.has(entry))) };
    }),
  );
}

/** What a run's agent had to wait for is news only until the run ends. */
function latestOfEach(entries: StoredHistoryEntry[]): StoredHistoryEntry[] {
  const seen = new Set<string>();
  return entries.toReversed().filter(({ sessionId, deny }) => {
    if (!sessionId || deny) return true;
    const isLatest = !seen.has(sessionId);
    seen.add(sessionId);
    return isLatest;
  });
}

async function askRun(
  engines: Engines,
  workspace: Workspace,
  { ok, state, sessionId, flow, air }: AutomationHistoryEntry,
  isOpen: boolean,
): Promise<Partial<AutomationHistoryEntry>> {
  if (flow?.runId) {
    const run = (await engines.runs.flowRunner(workspace.id)).views.outcome(flow.slug, flow.runId);
    if (run) return { state: run.status, said: run.said, flow: { ...flow, status: run.status, error: run.failure } };
    // Flows keep few of their runs.
    return { state: ok && !hasEnded(flow.status) ? 'forgotten' : undefined };
  }
  if (sessionId && isOpen) return outcomeNow(engines, sessionId, 'running');
  if (sessionId && state) return outcomeNow(engines, sessionId, state);
  if (!isOpen) return {};
  const isAsking = air && isFrameAsking(engines, workspace, air);
  return { ok: true, state: isAsking ? 'waiting' : 'running', error: undefined, said: undefined };
}

function isFrameAsking({ air }: Engines, workspace: Workspace, frame: { canvas: string; group: string }): boolean {
  try {
    const { blocks, frames = [] } = air.canvases.load({ workspace, canvasId: frame.canvas });
    const ids = frames.find(({ id }) => id === frame.group)?.blockIds ?? [];
    return blocks.some(({ id, status }) => ids.includes(id) && isWaiting(status));
  } catch {
    return false;
  }
}
