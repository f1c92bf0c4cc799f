/*
 * Brings the events that the server pushes into the window's jotai store, one at a time. A
 * creation or a deletion is handled on its own and returns early. Any other event is reduced to
 * the next session plus a list of effects; the session is stored first, then the effects run and
 * background tasks and open requests are brought in line. Only the end of a turn goes further, to
 * clear what is still asked and to tell the user. The store is the shared state throughout, and
 * the callbacks in the options reach the parts of the window outside it.
 */
import type { StoredAttachment } from '@velto/core/index';
import { isStopNotice } from '@velto/core/message-rules';
import { i18n } from '@velto/shared/i18n/instance';
import type { PermissionRequest, SessionEvent } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import type { Session } from '../../../shared/types.ts';
import { showBackgroundFinishedChipAtom } from '../../atoms/appearance.ts';
import { type BackgroundFinishedEntry, pushBackgroundFinishedAtom } from '../../atoms/sessions/background-tasks.ts';
import { hasWorkedForRun, taskRunsAtom } from '../../atoms/board.ts';
import { visibleSessionIdsAtom } from '../../atoms/panel-stack.ts';
import {
  addCredentialRequestAtom,
  addPermissionRequestAtom,
  changeSessionOptionsAtom,
  clearRequestsAtom,
  pendingPermissionsAtom,
  removePermissionRequestAtom,
} from '../../atoms/sessions/session-requests.ts';
import {
  addSessionAtom,
  removeSessionAtom,
  replaceLoadedSessionAtom,
  loadedSessionsAtom,
  sessionAtomFamily,
  sessionLoadingPromises,
  sessionMetaMapAtom,
  updateSessionAtom,
  windowWorkspaceIdAtom,
} from '../../atoms/sessions/sessions.ts';
import {
  applyQuestionEvent,
  type AgentEvent,
  type Effect,
  type UseEventProcessorResult,
} from '../../event-processor/index.ts';
import { desktopApi } from '../desktop-api.ts';
import { reportError } from '../error-reporter.ts';
import { handleBackgroundTaskEvent } from './background-task-events.ts';
import { isDeletedHere } from './delete-chat.ts';
import { applyPermissionModeState, reconcilePermissionMode } from './permission-mode-sync.ts';
import { refreshSessionList, syncSessionOptions } from './session-list.ts';
import { getSessionTitle } from './session-title.ts';
import { noteRequest } from './unread-request.ts';

type Store = ReturnType<typeof createStore>;

interface SessionEventIntakeOptions {
  store: Store;
  processor: UseEventProcessorResult;
  /** Every event shows that its session is alive. */
  trackSessionActivity: (sessionId: string) => void;
  restoreInput: (sessionId: string, text: string, attachments: StoredAttachment[]) => void;
  showError: (message: string) => void;
  /** An event could not be followed up, so the window is behind. */
  onLoss?: () => void;
  /** A turn of a listed session ended. */
  onComplete?: (session: Session) => void;
  onPermissionRequest?: (session: Session, request: PermissionRequest) => void;
  /** By another window, an agent or a phone, so nobody here was asked. */
  onDeletedElsewhere?: (session: Session) => void;
}

/**
 * Uses only the id from the event and fetches the record itself. If the server has none, the whole
 * list is refreshed instead. A failed request rejects, and the caller turns that into a reported
 * error and a loss.
 */
async function takeCreatedSession(store: Store, sessionId: string): Promise<void> {
  const session = await desktopApi().getSessionMessages(sessionId);
  if (!session) return refreshSessionList(store);
  // Read after the await, because the chat may have entered the list while the answer was on its
  // way. Then its record is replaced instead of being added a second time.
  const isListed = store.get(sessionMetaMapAtom).has(sessionId);
  store.set(isListed ? replaceLoadedSessionAtom : addSessionAtom, session);
  syncSessionOptions(store, [session]);
}

/** A result shows that its question was answered, also where the event that told so was lost. */
function dropAnsweredRequests(store: Store, sessionId: string, toolUseId: string): void {
  // A result carries the id of the tool call, while requests are removed by their own id, so the
  // open ones are searched for a match. Requests of other calls in the same chat stay.
  for (const request of store.get(pendingPermissionsAtom).get(sessionId) ?? []) {
    if (request.toolUseId === toolUseId) store.set(removePermissionRequestAtom, sessionId, request.requestId);
  }
}

/** Puts the chip for a chat that ended out of sight into every other chat. */
export function noteFinishedInBackground(
  store: Store,
  session: Pick<Session, 'id' | 'name' | 'preview'>,
  outcome: BackgroundFinishedEntry['outcome'],
): void {
  // A chat that is on screen needs no chip, and one that the list lacks, such as a plan's draft,
  // gets none either.
  const isUnseen = isInList(store, session.id) && !store.get(visibleSessionIdsAtom).has(session.id);
  if (!isUnseen || !store.get(showBackgroundFinishedChipAtom)) return;
  const title = getSessionTitle(session, i18n.t('session.defaultTitle'));
  store.set(pushBackgroundFinishedAtom, { sessionId: session.id, title, finishedAt: Date.now(), outcome });
}

/**
 * Decides who hears of an ended turn. A turn that the user stopped still reaches `onComplete`, but
 * leaves no chip.
 */
function tellOfEnd({ store, onComplete }: SessionEventIntakeOptions, session: Session): void {
  const { awaitsUser, lastMessageRole } = store.get(sessionMetaMapAtom).get(session.id) ?? {};
  // Work for a task run ends silently, unless the chat waits for the user: then the notice must
  // come through all the same.
  if (!awaitsUser && hasWorkedForRun(store.get(taskRunsAtom), session)) return;
  onComplete?.(session);
  const last = session.messages.at(-1);
  if (last && isStopNotice(last)) return;
  const asks = awaitsUser || lastMessageRole === 'plan';
  // Asking wins over failing: with `awaitsUser` set, a last role of 'error' still gives 'asks'.
  // Without it, 'plan' gives 'asks', 'error' gives 'failed' and any other role gives no outcome.
  noteFinishedInBackground(store, session, asks ? 'asks' : lastMessageRole === 'error' ? 'failed' : undefined);
}

const isInList = (store: Store, sessionId: string): boolean => store.get(sessionMetaMapAtom).has(sessionId);

/**
 * Forgets the session that events have built up for an unlisted chat. One that is loaded or just
 * being loaded keeps it, since its messages are in use or about to be.
 */
function dropUnlessShown(store: Store, sessionId: string): void {
  if (store.get(loadedSessionsAtom).has(sessionId) || sessionLoadingPromises.has(sessionId)) return;
  store.set(sessionAtomFamily(sessionId), null);
}

/**
 * Runs after the session was stored, so that callbacks and atoms find the new state. Effects go to
 * the id of the session, except a change of permission mode, which names its own.
 */
function carryOut(effect: Effect, session: Session, options: SessionEventIntakeOptions): void {
  const { store } = options;
  const sessionId = session.id;
  switch (effect.type) {
    case 'permission_request': {
      const { request } = effect;
      // Read before the request is added below; afterwards each request would find itself here and
      // count as repeated.
      const open = store.get(pendingPermissionsAtom).get(sessionId);
      // The server repeats it whenever the chat is loaded again, which one that waits is every few minutes.
      const isRepeated = open?.some(({ requestId }) => requestId === request.requestId);
      store.set(addPermissionRequestAtom, sessionId, request);
      // The request is in the store by now in any case. Only the notice is held back for a
      // repeated one and for a chat that is hidden or not listed.
      if (isRepeated || session.hidden || !isInList(store, sessionId)) return undefined;
      return options.onPermissionRequest?.(session, request);
    }
    case 'credential_request':
      return store.set(addCredentialRequestAtom, sessionId, effect.request);
    case 'restore_input':
      return options.restoreInput(sessionId, effect.text, effect.attachments);
    case 'thinking_level_changed':
      return store.set(changeSessionOptionsAtom, sessionId, { thinkingLevel: effect.thinkingLevel });
    case 'toast_error':
      return options.showError(effect.message);
    case 'permission_mode_changed': {
      const { permissionMode, modeVersion, changedAt, changedBy } = effect;
      // Compared with undefined, so that a version of 0 still counts. If any of the three is
      // missing, the mode is set at once without a version and then reconciled.
      if (modeVersion !== undefined && changedAt && changedBy) {
        return applyPermissionModeState(store, effect.sessionId, { permissionMode, modeVersion });
      }
      store.set(changeSessionOptionsAtom, effect.sessionId, { permissionMode });
      reconcilePermissionMode(store, effect.sessionId).catch(reportError);
    }
  }
}

/** Returns the function that brings one pushed event into the window's state. */
export function createSessionEventIntake(options: SessionEventIntakeOptions): (event: SessionEvent) => void {
  const { store, processor } = options;

  // Works out the next session without storing it. Question events pass through the processor like
  // the others and are then applied to its result, whose effects are kept.
  const reduce = (event: AgentEvent): { session: Session; effects: Effect[] } => {
    const current = store.get(sessionAtomFamily(event.sessionId));
    const result = processor.processAgentEvent(event, current, store.get(windowWorkspaceIdAtom) ?? '');
    if (event.type !== 'question_request' && event.type !== 'question_answered') return result;
    return { ...result, session: applyQuestionEvent(result.session, event) };
  };

  return (event) => {
    const { sessionId } = event;
    if (!sessionId) return;
    if (event.type === 'session_created') {
      takeCreatedSession(store, sessionId).catch((error: unknown) => {
        reportError(error);
        options.onLoss?.();
      });
      return;
    }
    if (event.type === 'session_deleted') {
      // Read before the removal, since the callback needs the record. A chat that this window
      // holds no session for is removed without a notice.
      const deleted = store.get(sessionAtomFamily(sessionId));
      if (deleted && !isDeletedHere(sessionId)) options.onDeletedElsewhere?.(deleted);
      store.set(removeSessionAtom, sessionId);
      // No end of its turn will come.
      store.set(clearRequestsAtom, sessionId);
      processor.clearStreamingState(sessionId);
      return;
    }
    options.trackSessionActivity(sessionId);
    if (event.type === 'plan_submitted' || event.type === 'question_request') noteRequest(event.message.id);
    if (event.type === 'info' && event.statusType === 'compaction_complete') {
      window.dispatchEvent(new CustomEvent('velto:compaction-complete', { detail: { sessionId } }));
    }
    const { session, effects } = reduce(event);
    // The update can ignore the value it is given: `reduce` read the session in the same
    // synchronous pass, so no other event came in between.
    store.set(updateSessionAtom, { sessionId, update: () => session });
    for (const effect of effects) carryOut(effect, session, options);
    handleBackgroundTaskEvent(store, event);
    if (event.type === 'permission_answered') store.set(removePermissionRequestAtom, sessionId, event.requestId);
    if (event.type === 'tool_result') dropAnsweredRequests(store, sessionId, event.toolUseId);
    if (event.type !== 'complete') return;
    // Nobody waits for an answer once the turn is over. This stands ahead of the returns below, so
    // that hidden, unlisted and handed-off chats lose their open requests too.
    store.set(clearRequestsAtom, sessionId);
    // A plan's draft or a flow's step is known only by its events, which don't say that it is hidden.
    if (!isInList(store, sessionId)) return dropUnlessShown(store, sessionId);
    if (session.hidden || event.isDeleted) return;
    // The end of the turn follows, and only by then is there what the agent asks.
    if (event.isHandedOff) return;
    tellOfEnd(options, session);
  };
}
