import type { createStore } from 'jotai';
import { flowRunsAtom } from '../../atoms/entities/flows.ts';
import { desktopApi } from '../desktop-api.ts';

type Store = ReturnType<typeof createStore>;

/** Of a run that began before the window, or while its line was down, no push may come: it can wait for the user. */
export async function readActiveFlowRuns(store: Store, workspaceId: string): Promise<void> {
  const known = store.get(flowRunsAtom);
  // After a failure the pushes alone keep the list.
  const active = await desktopApi()
    .getActiveFlowRuns(workspaceId)
    .catch(() => []);
  store.set(flowRunsAtom, (runs) => {
    // What was pushed meanwhile is newer.
    const unheard = active.filter(({ runId }) => runs[runId] === known[runId]);
    return { ...runs, ...Object.fromEntries(unheard.map((run) => [run.runId, run])) };
  });
  const working = active.flatMap(({ steps }) => steps).filter(({ state }) => state === 'running');
  // The server repeats a step's open permission question with its messages.
  await Promise.allSettled(working.map(({ sessionId }) => sessionId && desktopApi().getSessionMessages(sessionId, 1)));
}
