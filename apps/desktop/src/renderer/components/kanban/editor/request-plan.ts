import { i18n } from '@velto/shared/i18n/instance';
import type { TaskGenerateRequest, TaskGenerateResult } from '@velto/shared/protocol/tasks';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';

/** The server may take three turns of 180 seconds. */
export const GENERATE_CLIENT_TIMEOUT_MS = 560_000;

export function discardDraft(sessionId: string | undefined): void {
  if (sessionId) desktopApi().deleteSession(sessionId).catch(reportError);
}

/** Waits for this request's plan. The hidden session that writes it is removed when the wait is given up. */
export async function requestPlan(
  workspaceId: string,
  request: TaskGenerateRequest,
  signal: AbortSignal,
): Promise<TaskGenerateResult> {
  const plan = Promise.withResolvers<TaskGenerateResult | undefined>();
  // Plans of all windows arrive here, and ours can come before the answer that tells which one it is.
  const arrived = new Map<string, TaskGenerateResult>();
  let draftId = '';
  const look = () => arrived.has(draftId) && plan.resolve(arrived.get(draftId));
  const unsubscribe = desktopApi().onTaskGenerated((workspace, result) => {
    if (workspace === workspaceId) arrived.set(result.orchestratorSessionId, result);
    look();
  });
  const giveUp = () => plan.resolve(undefined);
  const timer = setTimeout(giveUp, GENERATE_CLIENT_TIMEOUT_MS);
  signal.addEventListener('abort', giveUp);
  try {
    draftId = (await desktopApi().generateTask(workspaceId, request)).orchestratorSessionId;
    look();
    const result = await plan.promise;
    if (result) return result;
    discardDraft(draftId);
    throw new Error(i18n.t('tasks.toastGenerateTimeout'));
  } finally {
    clearTimeout(timer);
    unsubscribe();
  }
}
