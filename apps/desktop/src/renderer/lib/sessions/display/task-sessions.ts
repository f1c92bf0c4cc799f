import { resolveTaskScopeLabelId } from '@velto/shared/labels/nodes';
import type { createStore } from 'jotai';
import { stepsOf, taskRunsAtom } from '../../../atoms/board.ts';
import { focusedPanelRouteAtom } from '../../../atoms/panel-stack.ts';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { labelsAtom } from '../../../atoms/entities/workspace-entities.ts';
import { navigate, routes } from '../../navigate.ts';

type Store = ReturnType<typeof createStore>;

export interface NewTask {
  sessionId: string;
  taskLabelId?: string;
  /** Of a task that was also started. */
  runningSlug?: string;
}

const STEP_START_MS = 5000;

/** The chat of a step that works, or that has worked already. None when no step has one in time. */
async function findWorkingStep(store: Store, slug: string): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  const look = () => {
    const run = store.get(taskRunsAtom)[slug];
    if (!run) return;
    const begun = stepsOf(run).filter(({ sessionId = '' }) => store.get(sessionMetaMapAtom).has(sessionId));
    const step = begun.find(({ state }) => state === 'running') ?? begun[0];
    if (step || run.status !== 'running') resolve(step?.sessionId);
  };
  const timer = setTimeout(resolve, STEP_START_MS);
  const stops = [store.sub(taskRunsAtom, look), store.sub(sessionMetaMapAtom, look)];
  look();
  const sessionId = await promise;
  clearTimeout(timer);
  stops.forEach((stop) => stop());
  return sessionId;
}

/** Opens a new task. Its own chat is empty until all steps are done, so one whose run has begun opens on a step. */
export async function openNewTask(store: Store, { sessionId, taskLabelId, runningSlug }: NewTask): Promise<void> {
  const place = store.get(focusedPanelRouteAtom);
  const step = runningSlug && (await findWorkingStep(store, runningSlug));
  // Whoever has gone elsewhere meanwhile stays there.
  if (store.get(focusedPanelRouteAtom) === place) jumpToTaskSessions(store, step || sessionId, taskLabelId);
}

/** Opens a task's chat, beside the list of the chats that carry its label. */
export function jumpToTaskSessions(store: Store, sessionId: string, knownLabelId?: string): void {
  const labels = store.get(sessionMetaMapAtom).get(sessionId)?.labels ?? [];
  const labelId = knownLabelId ?? resolveTaskScopeLabelId(labels, store.get(labelsAtom));
  navigate(labelId ? routes.view.label(labelId, sessionId) : routes.view.allSessions(sessionId));
}
