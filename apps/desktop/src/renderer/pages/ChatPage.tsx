import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { Spinner } from '@velto/ui';
import { useAtomValue, useSetAtom, useStore } from 'jotai';
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Session } from '../../shared/types.ts';
import {
  ensureSessionMessagesLoadedAtom,
  forceSessionMessagesReloadAtom,
  loadedSessionsAtom,
  sessionAtomFamily,
  sessionMetaAtomFamily,
  type SessionMeta,
} from '../atoms/sessions/sessions.ts';
import { ChatDisplay, type ChatDisplayHandle } from '../components/chat/ChatDisplay.tsx';
import { ChatHeader } from '../components/chat/header/ChatHeader.tsx';
import { PanelHeader } from '../components/panel/PanelHeader.tsx';
import { Button } from '../components/ui/button.tsx';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { usePanel } from '../context/PanelContext.tsx';
import {
  deriveSessionMessagesLoadState,
  formatSessionLoadFailure,
  isWindowWorkspace,
} from '../lib/connection/index.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { rendererPerf } from '../lib/diagnostics/perf.ts';
import { reconcilePermissionMode } from '../lib/sessions/permission-mode-sync.ts';
import { getSessionTitle } from '../lib/sessions/session-title.ts';

/** Loads the messages when the page opens, and again when they should be there and are not. */
function useSessionMessages(session: Session | null, meta: SessionMeta | undefined, sessionId: string) {
  const loaded = useAtomValue(loadedSessionsAtom);
  const ensureLoaded = useSetAtom(ensureSessionMessagesLoadedAtom);
  const forceReload = useSetAtom(forceSessionMessagesReloadAtom);
  const [loadError, setLoadError] = useState<string>();
  const [isAnswered, setAnswered] = useState(false);
  const state = deriveSessionMessagesLoadState({
    session,
    sessionMeta: meta,
    messagesLoaded: loaded.has(sessionId),
    loadError,
  });
  const { hasStaleLoadedFlag } = state;
  const load = useMemo(() => {
    const run = (request: Promise<unknown>) => {
      setLoadError(undefined);
      request.then(
        () => setAnswered(true),
        (failure) => setLoadError(formatSessionLoadFailure(failure)),
      );
    };
    return { first: () => run(ensureLoaded(sessionId)), again: () => run(forceReload(sessionId)) };
  }, [sessionId, ensureLoaded, forceReload]);
  // A chat that the server didn't know may come with the drive that holds it.
  const isKnown = session !== null;
  useEffect(() => {
    if (hasStaleLoadedFlag) load.again();
    else load.first();
  }, [load, hasStaleLoadedFlag, isKnown]);
  const store = useStore();
  // The list's record says the same but for a change of the last moments, so a failure costs nothing.
  useEffect(() => void reconcilePermissionMode(store, sessionId).catch(() => {}), [store, sessionId]);
  const isDrawn = state.messagesReady;
  useLayoutEffect(() => {
    if (!isDrawn) return undefined;
    rendererPerf.markSessionSwitch(sessionId, 'chat-page.loaded');
    const frame = requestAnimationFrame(() => rendererPerf.endSessionSwitch(sessionId));
    return () => cancelAnimationFrame(frame);
  }, [isDrawn, sessionId]);
  return { ...state, isAnswered, retry: load.again };
}

const NO_SESSION = '';

/** The server keeps a session read while somebody looks at it. */
function useViewing(sessionId: string, meta: SessionMeta | undefined) {
  const { isFocusedPanel } = usePanel();
  const { onSetActiveViewingSession, onMarkSessionRead } = useAppShellContext();
  useEffect(() => {
    if (!isFocusedPanel) return;
    // Nobody sees what a minimised window shows.
    const tell = () => onSetActiveViewingSession(document.hidden ? NO_SESSION : sessionId);
    tell();
    document.addEventListener('visibilitychange', tell);
    // The server forgets what a window showed when their connection breaks.
    const unsubscribe = desktopApi().onReconnected(tell);
    return () => {
      document.removeEventListener('visibilitychange', tell);
      unsubscribe();
      onSetActiveViewingSession(NO_SESSION);
    };
  }, [isFocusedPanel, sessionId, onSetActiveViewingSession]);
  // Only on opening: a session that the user marks unread while it is open stays so.
  useEffect(() => {
    if (meta?.hasUnread && !meta.isProcessing) onMarkSessionRead(sessionId);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [sessionId]);
}

/** A chat that the list lacks may exist all the same, so it is called gone only when the server has said so. */
function AbsentChat({ isAnswered, error, retry }: ReturnType<typeof useSessionMessages>) {
  const { t } = useTranslation();
  return (
    <>
      <PanelHeader title="" />
      <div className="text-muted m-auto flex flex-col items-center gap-3 p-8 text-center">
        {(error && translateEngineText(error)) ?? (isAnswered ? t('chat.sessionNotFound') : <Spinner />)}
        {error && (
          <Button variant="outline" onClick={retry}>
            {t('common.retry')}
          </Button>
        )}
      </div>
    </>
  );
}

export function ChatPage({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const session = useAtomValue(sessionAtomFamily(sessionId));
  const meta = useAtomValue(sessionMetaAtomFamily(sessionId));
  const messages = useSessionMessages(session, meta, sessionId);
  const display = useRef<ChatDisplayHandle>(null);
  const selectMessages = useCallback(() => display.current?.startMessageSelection(), []);
  useViewing(sessionId, meta);
  // No event of another workspace's chat would reach this window.
  if (!session || (!meta && !isWindowWorkspace(session.workspaceId))) return <AbsentChat {...messages} />;
  return (
    <>
      <ChatHeader
        sessionId={sessionId}
        title={getSessionTitle(session, t('session.defaultTitle'))}
        name={session.name}
        meta={meta}
        folderPath={session.sessionFolderPath}
        isBusy={session.isRegeneratingTitle || session.isAsyncOperationOngoing}
        onSelectMessages={selectMessages}
      />
      <ChatDisplay
        ref={display}
        session={session}
        messagesLoading={messages.messagesLoading}
        messagesLoadError={messages.error}
        onRetryMessagesLoad={messages.retry}
      />
    </>
  );
}
