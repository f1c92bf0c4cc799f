/*
 * Loads the session list into the store when the workspace is set and offers the same load as a
 * retry. Meanwhile one subscription feeds session events through an intake into that store, and
 * another starts a recovery after a stale reconnect. The caller gets the state of the load; the
 * sessions themselves are read from the store.
 */
import { useStore } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import { toast } from '../components/ui/toaster.tsx';
import { focusedSessionIdAtom } from '../atoms/panel-stack.ts';
import { useEventProcessor } from '../event-processor/index.ts';
import { formatSessionLoadFailure, shouldTreatSessionLoadFailureAsTransportFallback } from '../lib/connection/index.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import type { DraftKeeper } from '../lib/draft-keeper.ts';
import { appendRestoredInput } from '../lib/input-text.ts';
import { createSessionEventIntake } from '../lib/session-event-intake.ts';
import { loadSessions, recoverAfterStaleReconnect, refreshSession } from '../lib/session-list.ts';
import { reportError } from '../lib/error-reporter.ts';
import { useStaleSessionRecovery } from './use-stale-session-recovery.ts';

/** Loads the sessions of the window's workspace and keeps them in step with the server. */
export function useSessions(workspaceId: string, drafts: DraftKeeper) {
  const store = useStore();
  const processor = useEventProcessor();
  const [isLoaded, setLoaded] = useState(false);
  const [loadError, setLoadError] = useState<string>();
  const trackSessionActivity = useStaleSessionRecovery({
    store,
    refreshSessionFromServer: (sessionId) => refreshSession(store, sessionId),
  });

  useEffect(() => {
    const restoreInput = (sessionId: string, restored: string) => {
      // The restored text is joined to the draft, so what the user has typed since is kept. The
      // event then carries the whole text, not just the restored part.
      const text = appendRestoredInput(drafts.getText(sessionId), restored);
      drafts.setText(sessionId, text);
      window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text } }));
    };
    const showError = (message: string) => toast.error(message);
    const intake = createSessionEventIntake({ store, processor, trackSessionActivity, restoreInput, showError });
    return desktopApi().onSessionEvent(intake);
  }, [store, processor, trackSessionActivity, drafts]);

  useEffect(
    () =>
      desktopApi().onReconnected((isStale) => {
        // The focused session is read when the reconnect happens, so a change of focus needs no
        // new subscription.
        if (isStale) recoverAfterStaleReconnect(store, store.get(focusedSessionIdAtom)).catch(reportError);
      }),
    [store],
  );

  const load = useCallback(async () => {
    setLoadError(undefined);
    try {
      await loadSessions(store);
    } catch (failure) {
      const connection = await desktopApi()
        .getTransportConnectionState()
        .catch(() => null);
      // A failure that the connection state accounts for sets no `loadError` here. If that state
      // can't be read either, the decision is made on null.
      if (!shouldTreatSessionLoadFailureAsTransportFallback(connection)) {
        console.error('Failed to load sessions:', failure);
        setLoadError(formatSessionLoadFailure(failure));
      }
    }
    // Also reached after a failure: `isLoaded` says that the attempt is over, and `loadError`
    // whether there is something to report.
    setLoaded(true);
  }, [store]);
  useEffect(() => {
    // `load` doesn't use the workspace id; it is a dependency so that a switch loads again. A call
    // of `reload` skips this reset, so `isLoaded` stays true during a retry.
    setLoaded(false);
    void load();
  }, [load, workspaceId]);
  return { isLoaded, loadError, reload: load };
}
