/*
 * Builds a window's main state around one workspace. `WindowProvider` gathers drafts, session
 * operations, workspace data and notifications from hooks, and hands them down as two memoised
 * values: the shell context and the platform actions. Until the sessions are loaded it draws an
 * error or a splash instead of its children, so these can count on loaded sessions. Inside it,
 * `NavigatedShell` adds navigation and passes action routes to a handler that reads the current
 * shell context.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import type { Workspace } from '@velto/shared/config/types';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { SourceType } from '@velto/shared/sources/types';
import { PlatformProvider } from '@velto/ui';
import { useStore } from 'jotai';
import { lazy, Suspense, useCallback, useEffect, useMemo, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { addEntityAtom } from '../../atoms/overlays.ts';
import { AppShellProvider, useAppShellContext, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { NavigationProvider, type NavigateOptions } from '../../context/NavigationContext.tsx';
import { useUnreadBadge } from '../../hooks/desktop/use-unread-badge.ts';
import { useUpdateAnnouncement } from '../../hooks/desktop/use-update-checker.ts';
import { useLinkInterceptor } from '../../hooks/use-link-interceptor.ts';
import { useNotifications } from '../../hooks/use-notifications.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { rendererPerf } from '../../lib/diagnostics/perf.ts';
import { followIconChanges } from '../../lib/icons/index.ts';
import { closeOnNavigation, navigate, routes } from '../../lib/navigate.ts';
import { getFileManagerName } from '../../lib/platform.ts';
import { jumpToTaskSessions } from '../../lib/sessions/display/task-sessions.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { useCompactMode } from '../../lib/use-window-width.ts';
import { useAirNotifications } from '../air/chrome/activity/use-air-notifications.ts';
import { AirMode } from '../air/chrome/AirMode.tsx';
import { AppShell } from '../app-shell/AppShell.tsx';
import { Button } from '../ui/button.tsx';
import { showFailure } from '../ui/show-failure.ts';
import { createActionRouteHandler } from './action-routes.ts';
import { LINK_OPERATIONS, PLATFORM_ACTIONS } from './link-operations.ts';
import { useSessionOperations } from './sessions/use-session-operations.ts';
import { useSessions } from './sessions/use-sessions.ts';
import { SplashScreen } from './start/SplashScreen.tsx';
import { useDrafts } from './use-drafts.ts';
import { useFlowRunCompletionNotices, useFlowRunSubscription } from './use-flow-runs.ts';
import { useTaskRunNotices, useTaskRunSubscription } from './use-task-runs.ts';
import { useWorkspaceData } from './use-window-data.ts';

/**
 * Stands in place of the provider's children, so `onRetry` is the way on from here. `message`
 * comes from the engine and is translated only when it is drawn.
 */
export function SessionLoadErrorScreen({ message, onRetry }: { message: string; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <main
      role="alert"
      className="mx-auto flex h-full max-w-md flex-col items-center justify-center gap-3 p-8 text-center"
    >
      <h1 className="text-lg font-semibold">{t('errors.failedToLoadSessions')}</h1>
      <p className="text-muted text-balance">{t('errors.failedToLoadSessionsDesc')}</p>
      <p className="bg-fill-1 ring-line w-full rounded-md px-3 py-2 font-mono text-sm break-all ring-1 ring-inset">
        {translateEngineText(message)}
      </p>
      <Button className="mt-2" onClick={onRetry}>
        {t('errors.retryLoadingSessions')}
      </Button>
    </main>
  );
}

/** What a window follows once, whichever screen it shows. */
function useDesktopFeatures(): void {
  useUnreadBadge();
  useUpdateAnnouncement();
  // What `followIconChanges` returns becomes the effect's cleanup, so the following ends with the
  // component.
  useEffect(() => followIconChanges(), []);
  useEffect(() => {
    // The answer goes straight to `init`. If the question itself fails, the second handler
    // swallows that and `init` is not called; the window works on without it.
    desktopApi()
      .isDebugMode()
      .then(rendererPerf.init, () => undefined);
  }, []);
}

/**
 * Its code is fetched when the first preview is drawn. The `Suspense` around it has no fallback,
 * so nothing shows in the meantime and the rest of the window stays as it is.
 */
const FilePreviewRenderer = lazy(() => import('../files/FilePreviewRenderer.tsx'));

interface ReadyWindowProps {
  workspaces: Workspace[];
  workspaceId: string;
  llmConnections: LlmConnectionWithStatus[];
  refreshLlmConnections: () => Promise<void>;
  onSelectWorkspace: AppShellContextType['onSelectWorkspace'];
  onRefreshWorkspaces: AppShellContextType['onRefreshWorkspaces'];
  onReset?: () => void;
}

/**
 * Made once, outside the component, so the context's memo needs no dependency for it. `satisfies`
 * checks the names against the context and gives `params` its type.
 */
const SHORTCUTS_TO_PAGES = {
  onOpenSettings: () => navigate(routes.view.settings()),
  onOpenKeyboardShortcuts: () => navigate(routes.view.settings('shortcuts')),
  onOpenStoredUserPreferences: () => navigate(routes.view.settings('preferences')),
  openNewChat: (params) => navigate(routes.action.newSession(params)),
} satisfies Partial<AppShellContextType>;

/** One workspace with its sessions: all that a screen may count on, in a window and in the playground. */
export function WindowProvider({ children, ...props }: ReadyWindowProps & { children: ReactNode }) {
  const {
    workspaces,
    workspaceId,
    llmConnections,
    refreshLlmConnections,
    onSelectWorkspace,
    onRefreshWorkspaces,
    onReset,
  } = props;
  const drafts = useDrafts();
  const isCompactMode = useCompactMode();
  // An id that is not in the list yields an empty slug and no remote server, instead of an error.
  // With the id `b` and an entry `{ id: 'b', slug: 'home' }`, the slug is `home`.
  const { slug = '', remoteServer } = workspaces.find(({ id }) => id === workspaceId) ?? {};
  // Either is enough: the workspace lives on another server, or this whole app is a thin client.
  const isRemote = Boolean(remoteServer) || desktopApi().isThinClient();
  const operations = useSessionOperations(workspaceId, slug, drafts.hasDraft);
  const data = useWorkspaceData(workspaceId, llmConnections);
  // Two ways to notify: `notify` serves sessions and task runs, `showRouteNotification` serves
  // flow runs and the notices of `useAirNotifications`.
  const { showSessionNotification: notify, showRouteNotification } = useNotifications(workspaceId);
  useFlowRunSubscription(workspaceId);
  useTaskRunSubscription(workspaceId);
  useFlowRunCompletionNotices(showRouteNotification);
  useTaskRunNotices(notify);
  useAirNotifications(showRouteNotification);
  useDesktopFeatures();
  // Gets the same `drafts` object that the context hands out below, so sessions and composers work
  // on one set of drafts.
  const { isLoaded, loadError, reload } = useSessions(drafts, notify);
  const openers = useOpeners();

  const { handleOpenFile, previewState, closePreview } = useLinkInterceptor(LINK_OPERATIONS);
  // Registers anew whenever `closePreview` changes, and the returned function takes the old
  // registration back. Without this a preview would stay open over the page that was navigated to.
  useEffect(() => closeOnNavigation(closePreview), [closePreview]);
  const fileManagerName = getFileManagerName(useTranslation().t);
  // The order of the spreads counts: the two `undefined` entries must come after
  // `PLATFORM_ACTIONS` to take its openers out again. When `isRemote` is false, spreading it adds
  // nothing.
  const platform = useMemo(
    () => ({
      ...PLATFORM_ACTIONS,
      // The programs of this machine don't reach the files of another.
      ...(isRemote && { onOpenFileExternal: undefined, onRevealInFinder: undefined }),
      fileManagerName,
      // Made here because it needs this window's interceptor, whose `previewState` decides whether
      // a preview is drawn below.
      onOpenFile: (path: string, line?: number) => void handleOpenFile(path, line),
    }),
    [handleOpenFile, fileManagerName, isRemote],
  );

  // Memoised because a new object would draw each reader of the context again. A value newly read
  // in here must also join the dependencies, or readers keep an old one. Later entries win over
  // earlier ones, so `onSendMessage` must stay below `...operations`, whose function of that name
  // it replaces.
  const context = useMemo<AppShellContextType>(
    () => ({
      ...operations,
      ...data,
      ...openers,
      ...SHORTCUTS_TO_PAGES,
      onRefreshWorkspaces,
      onReset,
      workspaces,
      activeWorkspaceId: workspaceId,
      activeWorkspaceSlug: slug,
      llmConnections,
      refreshLlmConnections,
      isCompactMode,
      onSelectWorkspace,
      onOpenFile: platform.onOpenFile,
      onOpenUrl: platform.onOpenUrl,
      hasDraft: drafts.hasDraft,
      getDraft: drafts.getText,
      getDraftAttachmentRefs: drafts.getAttachmentRefs,
      hydrateDraftAttachments: drafts.hydrateAttachments,
      onSendMessage: async (sessionId, text, attachments, ...rest) => {
        // Deliberately not awaited: the drafts need the promise while it is still pending, to keep
        // the text until the outcome is known.
        const sent = operations.onSendMessage(sessionId, text, attachments, ...rest);
        // Only the drafts get an empty list for missing attachments; the send above receives them
        // as they came.
        await drafts.keepUntilSent(sessionId, text, attachments ?? [], sent);
        return sent;
      },
      // A failed send ends in `showFailure`, so a caller can't tell from a rejection that it
      // failed.
      sendFrom: (...message) => drafts.sendFrom(...message).catch(showFailure),
      onInputChange: drafts.setText,
      giveBackInput: drafts.giveBack,
      onAttachmentsChange: drafts.setAttachments,
    }),
    [
      operations,
      data,
      openers,
      workspaces,
      workspaceId,
      slug,
      llmConnections,
      refreshLlmConnections,
      isCompactMode,
      onSelectWorkspace,
      onRefreshWorkspaces,
      onReset,
      drafts,
      platform,
    ],
  );

  // No hook may be called below this point, since React needs the same hooks in each render and
  // these returns would skip it. The error is looked at first: a failed load must show its message
  // and not a splash that might never end.
  if (loadError !== undefined) return <SessionLoadErrorScreen message={loadError} onRetry={() => void reload()} />;
  if (!isLoaded) return <SplashScreen />;
  return (
    <AppShellProvider value={context}>
      <PlatformProvider actions={platform}>
        {children}
        <Suspense>
          {previewState && (
            <FilePreviewRenderer key={previewState.filePath} state={previewState} onClose={closePreview} />
          )}
        </Suspense>
      </PlatformProvider>
    </AppShellProvider>
  );
}

/**
 * A component of its own because it reads the context that `WindowProvider` supplies, which works
 * only from below it.
 */
function NavigatedShell({ workspaceId }: { workspaceId: string }) {
  const store = useStore();
  const context = useAppShellContext();
  const { activeWorkspaceSlug: slug, isCompactMode } = context;
  const latest = useLatest(context);
  // The handler gets `latest`, not `context`: it reads the shell when an action runs, so it need
  // not be made anew each time the context changes.
  const runAction = useMemo(() => createActionRouteHandler(store, latest), [store, latest]);
  // Navigation doesn't wait for an action. Whatever the handler rejects with, such as a sign-in
  // that did not succeed, is shown here.
  const onAction = useCallback(
    (action: ParsedRoute, options?: NavigateOptions) => void runAction(action, options).catch(showFailure),
    [runAction],
  );
  return (
    <NavigationProvider workspaceId={workspaceId} workspaceSlug={slug} isCompact={isCompactMode} onAction={onAction}>
      <LeavingSplash />
      <AppShell />
      <AirMode />
    </NavigationProvider>
  );
}

/**
 * Lays the leaving splash over the new shell until its exit is complete. The document is searched
 * once, in the first render, when the shell beside it is not yet in the page; so only a field that
 * stood there before counts.
 */
function LeavingSplash() {
  // A composer in which someone may be writing already must not vanish behind it.
  const [isGone, setGone] = useState(() => document.querySelector('#first-field:not([hidden])') !== null);
  const remove = useCallback(() => setGone(true), []);
  return isGone ? null : <SplashScreen isExiting onExitComplete={remove} />;
}

/** The main state of a window. */
export function ReadyWindow(props: ReadyWindowProps) {
  return (
    <WindowProvider {...props}>
      <NavigatedShell workspaceId={props.workspaceId} />
    </WindowProvider>
  );
}

/**
 * Stays the same object while the store does, so that it doesn't renew the context, which lists it
 * as a dependency.
 */
function useOpeners() {
  const store = useStore();
  return useMemo(
    () => ({
      openAddSource: (sourceType?: SourceType) => store.set(addEntityAtom, { kind: 'source', sourceType }),
      openAddSkill: () => store.set(addEntityAtom, { kind: 'skill' }),
      openAddAutomation: () => store.set(addEntityAtom, { kind: 'automation' }),
      onJumpToTaskSessions: (id: string) => jumpToTaskSessions(store, id),
    }),
    [store],
  );
}
