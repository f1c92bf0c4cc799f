import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { SessionCompleteEvent, SessionHost } from '@velto/shared/protocol/sessions';
import { engineError, EngineText } from '@velto/shared/i18n/say';

/** The text of a turn that failed or said nothing is that of an earlier one, and must not count. */
export const answerOf = ({ reason, isNewReply, finalText }: SessionCompleteEvent): string =>
  reason === 'complete' && isNewReply ? (finalText ?? '') : '';

/** Of a turn that neither was completed nor interrupted. */
export const failureOf = ({ failure, reason, said }: SessionCompleteEvent): EngineText =>
  new EngineText(failure ?? reason, said);

/** A visible session goes on once its user has answered; nobody answers a hidden one. */
export function isPause(host: SessionHost, sessionId: string, isAttended: boolean): boolean {
  if (host.isAwaitingSourceActivation(sessionId)) return true;
  return isAttended && (host.isAwaitingAuth(sessionId) || host.isAwaitingAnswer(sessionId));
}

/** In Explore a plan is all that a step can make, and the steps after it may carry it out. */
export const needsPlanApproval = (host: SessionHost, sessionId: string, mode: PermissionMode): boolean =>
  mode !== 'safe' && host.isAwaitingPlan(sessionId);

interface AskOptions {
  isAttended: boolean;
  timeout?: { ms: number; message: string };
  /** Ends the wait with no answer; the session is left alone. */
  signal?: AbortSignal;
}

/**
 * The session's answer, empty when it gave none. Rejects when the message can't be sent, the time is up or its user
 * stops it: asked once more, it would go on against their will.
 */
export async function askSession(host: SessionHost, id: string, text: string, options: AskOptions): Promise<string> {
  const { isAttended, timeout, signal } = options;
  if (signal?.aborted) return '';
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const giveUp = () => resolve('');
  const timer = timeout && setTimeout(() => reject(new Error(timeout.message)), timeout.ms).unref();
  const stopListening = host.onSessionComplete((event) => {
    if (event.sessionId !== id || isPause(host, id, isAttended)) return;
    if (event.reason === 'interrupted') reject(engineError('engine.notice.interrupted'));
    else resolve(answerOf(event));
  }, id);
  // Where no window shows the session, a call that waits for a yes or no would wait for ever.
  const stopRefusing = host.onSessionNeedsUser((asking) => {
    if (isAttended || asking.id !== id) return;
    for (const { requestId, type } of host.getOpenPermissionRequests(id)) {
      // No call waits for the answer about a change, and a no would take it back.
      if (type !== 'settings_change') host.respondToPermission(id, requestId, false, false);
    }
  });
  signal?.addEventListener('abort', giveUp);
  try {
    host.askForRun(id, text).catch(reject);
    return await promise;
  } finally {
    clearTimeout(timer);
    stopListening();
    stopRefusing();
    signal?.removeEventListener('abort', giveUp);
  }
}
