import { useAtomValue, useSetAtom, useStore } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDetailNavState, isSessionsNavigation, type SessionFilter } from '../../../shared/navigation-state.ts';
import { routes } from '../../../shared/routes.ts';
import { useAction, useActionRegistry } from '../../actions/registry.tsx';
import {
  focusedPanelIdAtom,
  focusedSessionIdAtom,
  focusNextPanelAtom,
  focusPrevPanelAtom,
  panelStackAtom,
} from '../../atoms/panel-stack.ts';
import { sessionOptionsAtom } from '../../atoms/session-requests.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { useTheme } from '../../context/ThemeContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { dispatchFocusInputEvent } from '../../lib/focus-input.ts';
import { focusSessionList, focusSidebar } from '../../lib/focus-zones.ts';
import { getNextPermissionMode } from '../../lib/sessions/permission-modes.ts';
import { get, KEYS, set } from '../../lib/storage.ts';
import { KeyboardShortcutsDialog } from '../KeyboardShortcutsDialog.tsx';
import { ConnectionDialog } from '../onboarding/ConnectionDialog.tsx';
import { FabNewChat } from './FabNewChat.tsx';
import { PANEL_MIN_WIDTH } from './panels/panel-constants.ts';
import { PanelSlot, PanelStack } from './panels/PanelStack.tsx';
import { ResizeHandle } from './ResizeHandle.tsx';
import { SessionsNavigator } from './session-list/SessionsNavigator.tsx';
import { LeftSidebar } from './sidebar/LeftSidebar.tsx';
import { useSidebarFold } from './sidebar/use-sidebar-fold.ts';
import { TopBar } from './top-bar/TopBar.tsx';
import { useStrayFiles } from './use-stray-files.ts';
import { useUnusedChats } from './use-unused-chats.ts';

const ALL_SESSIONS: SessionFilter = { kind: 'allSessions' };

function useStoredState<T>(key: (typeof KEYS)[keyof typeof KEYS], fallback: T) {
  const [value, setValue] = useState(() => get(key, fallback));
  const commit = (next: T) => {
    setValue(next);
    set(key, next);
  };
  return [value, commit, setValue] as const;
}

function useModeCycling() {
  const store = useStore();
  const { enabledModes, onSessionOptionsChange } = useAppShellContext();
  useAction(
    'chat.cyclePermissionMode',
    () => {
      const sessionId = store.get(focusedSessionIdAtom);
      if (!sessionId) return;
      const current = store.get(sessionOptionsAtom).get(sessionId)?.permissionMode ?? 'ask';
      onSessionOptionsChange(sessionId, { permissionMode: getNextPermissionMode(current, enabledModes) });
    },
    // Before the first message the composer itself holds the mode.
    { enabled: () => store.get(focusedSessionIdAtom) !== null },
  );
}

function useShellActions(toggleSidebar: () => void, toggleFocusMode: () => void) {
  const { navigate, goBack, goForward } = useNavigation();
  const { resolvedMode, setMode } = useTheme();
  const focusNext = useSetAtom(focusNextPanelAtom);
  const focusPrevious = useSetAtom(focusPrevPanelAtom);
  useAction('app.newChat', () => navigate(routes.action.newSession()));
  useAction('app.newChatInPanel', () => navigate(routes.action.newSession(), { newPanel: true }));
  useAction('app.newWindow', () => void desktopApi().menuNewWindow().catch(reportError));
  useAction('app.quit', () => void desktopApi().menuQuit().catch(reportError));
  useAction('app.toggleTheme', () => setMode(resolvedMode === 'dark' ? 'light' : 'dark'));
  useAction('view.toggleSidebar', toggleSidebar);
  useAction('view.toggleFocusMode', toggleFocusMode);
  useAction('nav.goBack', goBack);
  useAction('nav.goForward', goForward);
  useAction('nav.goBackAlt', goBack);
  useAction('nav.goForwardAlt', goForward);
  useAction('nav.focusSidebar', focusSidebar);
  useAction('nav.focusNavigator', focusSessionList);
  useAction('nav.focusChat', () => dispatchFocusInputEvent());
  useAction('panel.focusNext', focusNext);
  useAction('panel.focusPrev', focusPrevious);
}

/** The same commands from a menu bar outside the window. */
function useMenuCommands() {
  const registry = useActionRegistry();
  useEffect(() => {
    const api = desktopApi();
    const stops = [
      api.onMenuNewChat(() => registry.execute('app.newChat')),
      api.onMenuKeyboardShortcuts(() => registry.execute('app.keyboardShortcuts')),
      api.onMenuToggleSidebar(() => registry.execute('view.toggleSidebar')),
      api.onMenuToggleFocusMode(() => registry.execute('view.toggleFocusMode')),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [registry]);
}

/** A narrow window shows the list, or the one thing that is open. */
function CompactContent({ filter, onNewChat }: { filter: SessionFilter; onNewChat: () => void }) {
  const panels = useAtomValue(panelStackAtom);
  const focusedId = useAtomValue(focusedPanelIdAtom);
  const { navigationState } = useNavigation();
  const entry = panels.find(({ id }) => id === focusedId);
  if (entry && isDetailNavState(navigationState))
    return <PanelSlot key={entry.id} entry={entry} isOnly isFocused isCompact />;
  return (
    <div className="bg-paper min-w-0 flex-1 [&_[data-list-role]]:pb-[calc(72px+env(safe-area-inset-bottom))]">
      <SessionsNavigator filter={filter} />
      <FabNewChat onClick={onNewChat} />
    </div>
  );
}

export function AppShell() {
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const { navigationState, navigate } = useNavigation();
  const [isSidebarVisible, setSidebarVisible] = useStoredState(KEYS.sidebarVisible, true);
  // A window that was opened for one chat begins with that chat alone, whatever the others do.
  const isOwnWindow = new URLSearchParams(location.search).get('focused') === 'true';
  const [storedFocusMode, storeFocusMode] = useStoredState(KEYS.focusModeEnabled, false);
  const [ownFocusMode, setOwnFocusMode] = useState(true);
  const [isFocusMode, setFocusMode] = isOwnWindow ? [ownFocusMode, setOwnFocusMode] : [storedFocusMode, storeFocusMode];
  const [sidebarWidth, commitSidebarWidth, showSidebarWidth] = useStoredState(KEYS.sidebarWidth, 212);
  const [listWidth, commitListWidth, showListWidth] = useStoredState(KEYS.sessionListWidth, 300);
  const fold = useSidebarFold(sidebarWidth + listWidth);
  const showsSidebar = isSidebarVisible && !fold.isFolded && !isFocusMode && !isCompactMode;
  const toggleSidebar = () => {
    if (isFocusMode) setFocusMode(false);
    if (fold.isFolded) fold.toggle();
    else setSidebarVisible(isFocusMode || !isSidebarVisible);
  };
  useShellActions(toggleSidebar, () => setFocusMode(!isFocusMode));
  useMenuCommands();
  useModeCycling();
  useStrayFiles();
  useUnusedChats();
  const [showsConnection, setShowsConnection] = useState(false);
  useAction('app.settings', () => setShowsConnection(true));
  const [showsShortcuts, setShowsShortcuts] = useState(false);
  useAction('app.keyboardShortcuts', () => setShowsShortcuts(!showsShortcuts));
  const newChat = () => navigate(routes.action.newSession());
  const filter = isSessionsNavigation(navigationState) ? navigationState.filter : ALL_SESSIONS;
  return (
    <div className="flex h-full flex-col" data-mobile-menu-root="true">
      <ConnectionDialog open={showsConnection} onOpenChange={setShowsConnection} />
      <KeyboardShortcutsDialog open={showsShortcuts} onOpenChange={setShowsShortcuts} />
      <TopBar
        isCompact={isCompactMode}
        sidebarHostsWorkspaceSwitcher={showsSidebar || fold.isFloating}
        onToggleSidebar={toggleSidebar}
      />
      <main className="relative flex min-h-0 flex-1">
        {fold.isFloating && (
          <>
            <div className="absolute inset-0 z-30" onClick={fold.toggle} />
            <div
              className="bg-background border-line absolute inset-y-0 z-30 border-r shadow-lg"
              style={{ width: sidebarWidth }}
            >
              <LeftSidebar onNewChat={newChat} />
            </div>
          </>
        )}
        {showsSidebar && (
          <div className="relative shrink-0" style={{ width: sidebarWidth }} data-panel-role="sidebar">
            <LeftSidebar onNewChat={newChat} />
            <ResizeHandle
              label={t('sidebar.resize')}
              width={sidebarWidth}
              min={180}
              max={320}
              onResize={showSidebarWidth}
              onCommit={commitSidebarWidth}
            />
          </div>
        )}
        <div
          className={`border-line flex min-w-0 flex-1 overflow-hidden border-t ${showsSidebar ? 'rounded-tl-(--radius-edge) border-l' : ''}`}
        >
          {isCompactMode ? (
            <CompactContent filter={filter} onNewChat={newChat} />
          ) : (
            <>
              {!isFocusMode && (
                <div
                  className="bg-navigator border-line relative shrink-0 border-r"
                  style={{ width: listWidth, maxWidth: `calc(100% - ${PANEL_MIN_WIDTH}px)` }}
                  data-panel-role="navigator"
                >
                  <SessionsNavigator filter={filter} />
                  <ResizeHandle
                    label={t('sessionList.resize')}
                    width={listWidth}
                    min={240}
                    max={480}
                    onResize={showListWidth}
                    onCommit={commitListWidth}
                  />
                </div>
              )}
              <PanelStack />
            </>
          )}
        </div>
      </main>
    </div>
  );
}
