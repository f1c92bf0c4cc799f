/*
 * Loads the chats of the window and keeps the store in step with the server through three inputs:
 * session events, changes of the connection, and the return of the workspace's folder. Events pass
 * through one intake, which also raises notifications and records activity for the watch over
 * silent chats. A failed load or a loss noticed by the intake is noted in `recovery`, which
 * catches up when the line is back. Beside this, the hook watches the list itself, so that the
 * draft of a chat that vanishes is held for its writer.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { useStore } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import { focusedSessionIdAtom } from '../../../atoms/panel-stack.ts';
import { sessionMetaMapAtom, type SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useEventProcessor } from '../../../event-processor/index.ts';
import type { ShowSessionNotification } from '../../../hooks/use-notifications.ts';
import {
  formatSessionLoadFailure,
  shouldTreatSessionLoadFailureAsTransportFallback,
} from '../../../lib/connection/index.ts';
import { onWorkspaceFolderBack } from '../../../lib/connection/workspace-folder.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import type { DraftKeeper } from '../../../lib/drafts/draft-keeper.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { isDeletedHere } from '../../../lib/sessions/delete-chat.ts';
import { createSessionEventIntake } from '../../../lib/sessions/session-event-intake.ts';
import { loadSessions, refreshSession, refreshSessionList } from '../../../lib/sessions/session-list.ts';
import { createSessionRecovery } from '../../../lib/sessions/session-recovery.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { getNotificationPreview, getPermissionNotificationText } from '../../../lib/text/notification-text.ts';
import { holdDraft } from '../../ui/hold-unsaved.tsx';
import { toast } from '../../ui/toaster.tsx';
import { useStaleSessionRecovery } from './use-stale-session-recovery.ts';

/**
 * `activeElement` stays set when the window is in the background, so the focus of the document has
 * to be asked for too.
 */
const hasComposerFocus = () =>
  document.hasFocus() && document.activeElement?.closest('#root [data-main-composer]') !== null;

/** Answers what the user must be told; trouble of a remote connection has its own banner. */
async function tryToLoadSessions(
  store: ReturnType<typeof useStore>,
  onUsable: () => void,
  onLoss: () => void,
): Promise<string | undefined> {
  try {
    await loadSessions(store, onUsable);
    return undefined;
  } catch (failure) {
    // Noted before the wait below, so that a connection that returns meanwhile finds the loss
    // recorded.
    onLoss();
    // A state that cannot be read becomes null and is judged like the others, so this second
    // failure does not hide the first.
    const connection = await desktopApi()
      .getTransportConnectionState()
      .catch(() => null);
    if (shouldTreatSessionLoadFailureAsTransportFallback(connection)) return undefined;
    console.error('Failed to load sessions:', failure);
    return formatSessionLoadFailure(failure);
  }
}

/** Loads the sessions of the window's workspace and keeps them in step with the server. */
export function useSessions(drafts: DraftKeeper, notify: ShowSessionNotification) {
  const store = useStore();
  const processor = useEventProcessor();
  // Made once and kept for the life of the component, because it remembers losses between renders.
  const [recovery] = useState(() => createSessionRecovery(store));
  const [isLoaded, setLoaded] = useState(false);
  const [loadError, setLoadError] = useState<string>();
  const trackSessionActivity = useStaleSessionRecovery({
    store,
    refreshSessionFromServer: (sessionId) => refreshSession(store, sessionId),
  });

  // Reached in two ways, from the change of the list below and from the event of a deletion
  // elsewhere. The text is taken out of the drafts and held in view, with a note of whether the
  // user was typing in that very chat.
  const keepWords = useCallback(
    (chat: Pick<SessionMeta, 'id' | 'name' | 'preview'>) => {
      const text = drafts.forget(chat.id);
      const isBeingWritten = store.get(focusedSessionIdAtom) === chat.id && hasComposerFocus();
      if (text) holdDraft(text, getSessionTitle(chat, i18n.t('common.untitled')), isBeingWritten);
    },
    [drafts, store],
  );
  useEffect(() => {
    // jotai tells a subscriber that the list changed but not what it was, so the last one is kept
    // here for comparison.
    let known = store.get(sessionMetaMapAtom);
    // Also of chats that went while the line was down, of which no event tells.
    return store.sub(sessionMetaMapAtom, () => {
      const before = known;
      known = store.get(sessionMetaMapAtom);
      for (const id of drafts.getEditedIds()) {
        // Only a chat that was in the last list and is missing from this one counts as gone. A
        // draft whose chat was in neither is left alone, as its chat may not have been listed yet.
        const gone = known.has(id) ? undefined : before.get(id);
        if (gone && !isDeletedHere(id)) keepWords(gone);
      }
    });
  }, [store, drafts, keepWords]);

  useEffect(() => {
    const showError = (message: string) => toast.error(translateEngineText(message));
    const intake = createSessionEventIntake({
      store,
      processor,
      trackSessionActivity,
      restoreInput: drafts.giveBack,
      showError,
      onLoss: recovery.noteLoss,
      // `||` rather than `??`, so that an empty preview also gives way to the general text.
      onComplete: (session) =>
        notify(session, getNotificationPreview(session.messages) || i18n.t('flows.status.completed')),
      onPermissionRequest: (session, request) => notify(session, getPermissionNotificationText(request)),
      onDeletedElsewhere: keepWords,
    });
    return desktopApi().onSessionEvent((event) => {
      // The drafts hear of an arrived message before the intake handles the same event.
      if (event.type === 'user_message') drafts.noteArrived(event.sessionId, event.message.content);
      intake(event);
    });
  }, [store, processor, trackSessionActivity, drafts, keepWords, notify, recovery]);

  useEffect(() => {
    // Catching up runs in the background, so its failure is reported and not thrown at the
    // connection's listener.
    const catchUp = (isStale: boolean) => void recovery.onConnected(isStale).catch(reportError);
    const stops = [
      desktopApi().onReconnected(catchUp),
      // A line that was down from the start comes up without a reconnect.
      desktopApi().onTransportConnectionStateChanged(({ status }) => status === 'connected' && catchUp(false)),
      onWorkspaceFolderBack(() => void refreshSessionList(store).catch(reportError)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [store, recovery]);

  // `isLoaded` can turn true early, as soon as the list is usable, and is set again at the end so
  // that a failed load does not leave the window waiting.
  const load = useCallback(
    () =>
      tryToLoadSessions(store, () => setLoaded(true), recovery.noteLoss).then((error) => {
        setLoadError(error);
        setLoaded(true);
      }),
    [store, recovery],
  );
  // `void` keeps the promise from React, which would take a returned value for a cleanup function.
  useEffect(() => void load(), [load]);
  // Both states are reset first, so the old error disappears while the new attempt runs.
  const reload = () => {
    setLoadError(undefined);
    setLoaded(false);
    return load();
  };
  return { isLoaded, loadError, reload };
}
