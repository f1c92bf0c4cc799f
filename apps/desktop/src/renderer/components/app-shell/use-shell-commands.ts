/*
 * Registers what the window's commands do, under ids that keys, buttons and menus can share. A
 * menu bar outside the window sends events over the desktop bridge, and these are turned into
 * registry calls, so they run the same handlers as a key does. Handlers read atoms from the store
 * at the moment of the call instead of subscribing, so this code isn't redrawn when, say, the
 * canvas opens. Where the canvas is open, some commands are disabled or take another way.
 */
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { routes } from '../../../shared/routes.ts';
import { useAction, useActionRegistry } from '../../actions/registry.tsx';
import { isOnCanvas } from '../../actions/keybinding-context.ts';
import { airOpenAtom, airSettingsAtom } from '../../atoms/air.ts';
import { focusedPanelIdAtom, focusNextPanelAtom, focusPrevPanelAtom } from '../../atoms/panel-stack.ts';
import { scopedProjectIdAtom, shortcutsDialogOpenAtom } from '../../atoms/shell.ts';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { useTheme } from '../../context/ThemeContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { focusNavigator, focusNextZone, focusSidebar, focusZone, hasNextZone } from '../../lib/focus/focus-zones.ts';

/** While the list shows one project, a chat outside it would be out of sight from its first word. */
function useNewChat() {
  // The project is read when the chat is made, not when the hook runs, so a change of scope in
  // between counts. Without a scoped project, null becomes undefined and the route names no
  // project.
  const store = useStore();
  const { navigate } = useNavigation();
  return (options?: { newPanel: boolean }) =>
    navigate(routes.action.newSession({ project: store.get(scopedProjectIdAtom) ?? undefined }), options);
}

function useShellActions(toggleSidebar: () => void, toggleFocusMode: () => void) {
  const store = useStore();
  const { goBack, goForward } = useNavigation();
  const { resolvedMode, setMode } = useTheme();
  // Makes a handler for either direction. With a single panel the focused id may stay the same,
  // and then the focus is left where it was.
  const stepTo = (panel: typeof focusNextPanelAtom) => () => {
    const place = document.activeElement;
    const before = store.get(focusedPanelIdAtom);
    // Draws the change before the next line runs. Without it the focus would be compared before
    // the new panel had a chance to take it, and a panel that does take it would look left behind.
    flushSync(() => store.set(panel));
    // Only a message takes the focus by itself. On any other page the keys would still go to the panel before.
    const isLeftBehind = document.activeElement === place && store.get(focusedPanelIdAtom) !== before;
    if (isLeftBehind) focusZone('chat', { intent: 'keyboard' });
  };
  const newChat = useNewChat();
  // Disabled while the canvas is open, whereas the variant for a new panel below has no such
  // condition. The arrow keeps arguments of the registry from reaching newChat as its options.
  useAction('app.newChat', () => newChat(), { enabled: () => !store.get(airOpenAtom) });
  useAction('app.newChatInPanel', () => newChat({ newPanel: true }));
  useAction('app.newWindow', () => void desktopApi().menuNewWindow().catch(reportError));
  useAction('app.quit', () => void desktopApi().menuQuit().catch(reportError));
  useAction('app.toggleTheme', () => setMode(resolvedMode === 'dark' ? 'light' : 'dark'));
  useAction('view.toggleSidebar', toggleSidebar);
  useAction('view.toggleFocusMode', toggleFocusMode);
  useAction('nav.goBack', goBack);
  useAction('nav.goForward', goForward);
  // A second id for the same step, so that it can be bound to keys of its own.
  useAction('nav.goBackAlt', goBack);
  useAction('nav.goForwardAlt', goForward);
  useAction('nav.focusSidebar', focusSidebar);
  useAction('nav.focusNavigator', focusNavigator);
  useAction('nav.nextZone', focusNextZone, { enabled: hasNextZone });
  useAction('nav.focusChat', () => focusZone('chat', { intent: 'keyboard' }), { enabled: () => !isOnCanvas() });
  useAction('panel.focusNext', stepTo(focusNextPanelAtom));
  useAction('panel.focusPrev', stepTo(focusPrevPanelAtom));
}

/** The same commands from a menu bar outside the window. */
function useMenuCommands() {
  const registry = useActionRegistry();
  useEffect(() => {
    const api = desktopApi();
    // Each subscription answers with the function that ends it. They are gathered for the cleanup,
    // since one left behind would run its command a second time after the effect has run anew.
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

/** The commands of the whole window, for as long as its frame stands. */
export function useShellCommands(toggleSidebar: () => void, toggleFocusMode: () => void): void {
  const store = useStore();
  const { navigate } = useNavigation();
  useShellActions(toggleSidebar, toggleFocusMode);
  useMenuCommands();
  useAction('app.keyboardShortcuts', () => store.set(shortcutsDialogOpenAtom, (isOpen) => !isOpen));
  // With the canvas open, the settings are opened through its atom, and the page beneath doesn't
  // navigate.
  useAction('app.settings', () =>
    store.get(airOpenAtom) ? store.set(airSettingsAtom, 'app') : navigate(routes.view.settings()),
  );
}
