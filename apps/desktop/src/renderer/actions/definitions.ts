export type ActionScope = 'global' | 'navigator' | 'chat' | 'sidebar';

export interface ActionDefinition {
  id: string;
  label: string;
  description?: string;
  /** "mod" is Command on macOS and Control elsewhere. */
  defaultHotkey: string | null;
  category: string;
  scope?: ActionScope;
  /** Where the hotkey fires; absent means everywhere. */
  when?: string;
  /** Only these fire while the canvas lies over the shell. */
  onCanvas?: boolean;
  /** Shows something else in the place of the current view. */
  leavesView?: boolean;
}

const define = (
  label: string,
  defaultHotkey: string,
  category: string,
  more: Pick<ActionDefinition, 'description' | 'scope' | 'when' | 'onCanvas' | 'leavesView'> = {},
) => ({ label, defaultHotkey, category, ...more });

/** Of two actions with one hotkey the earlier one is offered the key first. */
const TABLE = {
  'app.newChat': define('New Chat', 'mod+n', 'General', {
    description: 'Create a new chat session',
    onCanvas: true,
    leavesView: true,
  }),
  'app.newChatInPanel': define('New Chat in Panel', 'mod+t', 'General', {
    description: 'Create a new chat session in a new panel',
    leavesView: true,
  }),
  'app.settings': define('Settings', 'mod+,', 'General', {
    description: 'Open application settings',
    onCanvas: true,
    leavesView: true,
  }),
  'app.toggleTheme': define('Toggle Theme', 'mod+shift+a', 'General', {
    description: 'Switch between light and dark mode',
    onCanvas: true,
  }),
  // The canvas has a search of its own, but a dialog lies above either.
  'app.search': define('Search', 'mod+f', 'General', {
    description: 'Open search panel',
    onCanvas: true,
    when: '!airOpen || modalOpen',
  }),
  'app.keyboardShortcuts': define('Keyboard Shortcuts', 'mod+/', 'General', {
    description: 'Show keyboard shortcuts reference',
    onCanvas: true,
  }),
  'app.newWindow': define('New Window', 'mod+shift+n', 'General', { description: 'Open a new window', onCanvas: true }),
  'app.quit': define('Quit', 'mod+q', 'General', { description: 'Quit the application', onCanvas: true }),
  'app.canvas': define('Canvas', 'mod+e', 'General', { description: 'Open the canvas', when: '!airOpen' }),
  // Behind a dialog or menu one would go on writing unseen.
  'nav.focusSidebar': define('Focus Sidebar', 'mod+1', 'Navigation', { when: '!modalOpen' }),
  'nav.focusNavigator': define('Focus Navigator', 'mod+2', 'Navigation', { when: '!modalOpen' }),
  'nav.focusChat': define('Focus Chat', 'mod+3', 'Navigation', { when: '!modalOpen' }),
  'nav.nextZone': define('Focus Next Zone', 'tab', 'Navigation', { when: '!inputFocus' }),
  'nav.goBack': define('Go Back', 'mod+[', 'Navigation', { leavesView: true }),
  'nav.goForward': define('Go Forward', 'mod+]', 'Navigation', { leavesView: true }),
  'nav.goBackAlt': define('Go Back', 'mod+left', 'Navigation', { when: '!inputFocus' }),
  'nav.goForwardAlt': define('Go Forward', 'mod+right', 'Navigation', { when: '!inputFocus' }),
  'view.toggleSidebar': define('Toggle Sidebar', 'mod+b', 'View'),
  'view.toggleFocusMode': define('Toggle Focus Mode', 'mod+.', 'View'),
  'navigator.selectAll': define('Select All', 'mod+a', 'Navigator', {
    scope: 'navigator',
    when: 'navigatorFocus && !inputFocus && !menuOpen',
  }),
  'navigator.clearSelection': define('Clear Selection', 'escape', 'Navigator', {
    scope: 'navigator',
    when: 'navigatorFocus && !inputFocus && !menuOpen',
  }),
  'panel.focusNext': define('Focus Next Panel', 'mod+shift+]', 'Navigation', { when: '!modalOpen' }),
  'panel.focusPrev': define('Focus Previous Panel', 'mod+shift+[', 'Navigation', { when: '!modalOpen' }),
  'chat.stopProcessing': define('Stop Processing', 'escape', 'Chat', { scope: 'chat', when: '!hasSelection' }),
  'chat.cyclePermissionMode': define('Cycle Permission Mode', 'shift+tab', 'Chat', {
    when: '!menuOpen',
    onCanvas: true,
  }),
  'chat.nextSearchMatch': define('Next Search Match', 'mod+g', 'Chat', { scope: 'chat' }),
  'chat.prevSearchMatch': define('Previous Search Match', 'mod+shift+g', 'Chat', { scope: 'chat' }),
  'canvas.search': define('Search the Canvas', 'mod+f', 'Canvas', { onCanvas: true, when: 'airOpen && !menuOpen' }),
  'canvas.undo': define('Undo', 'mod+z', 'Canvas', { onCanvas: true, when: 'airOpen && !inputFocus && !menuOpen' }),
  'canvas.redo': define('Redo', 'mod+shift+z', 'Canvas', {
    onCanvas: true,
    when: 'airOpen && !inputFocus && !menuOpen',
  }),
} satisfies Record<string, Omit<ActionDefinition, 'id'>>;

export type ActionId = keyof typeof TABLE;

export const actionList: readonly (ActionDefinition & { id: ActionId })[] = (Object.keys(TABLE) as ActionId[]).map(
  (id) => ({ id, ...TABLE[id] }),
);

export const actions = Object.fromEntries(actionList.map((action) => [action.id, action])) as Readonly<
  Record<ActionId, ActionDefinition>
>;

export const actionsByCategory: ReadonlyMap<string, readonly ActionDefinition[]> = Map.groupBy(
  actionList,
  ({ category }) => category,
);
