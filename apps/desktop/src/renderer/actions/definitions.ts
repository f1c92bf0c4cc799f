export type ActionScope = 'global' | 'navigator' | 'chat' | 'sidebar';

export interface ActionDefinition {
  id: string;
  label: string;
  description?: string;
  /** "mod" is Command on macOS and Control elsewhere. */
  defaultHotkey: string | null;
  category: string;
  scope?: ActionScope;
  /** The places where the hotkey holds; absent means everywhere. In all others the key keeps its usual meaning. */
  when?: string;
  /** Shows something else in the place of the current view. */
  leavesView?: boolean;
}

const define = (
  label: string,
  defaultHotkey: string,
  category: string,
  more: Pick<ActionDefinition, 'description' | 'scope' | 'when' | 'leavesView'> = {},
) => ({ label, defaultHotkey, category, ...more });

/** The canvas lies over lists and panels. */
const IN_SHELL = '!airOpen';
/** Behind a dialog or menu one would go on writing unseen. */
const IN_OPEN_SHELL = '!airOpen && !modalOpen';
const OUTSIDE_FIELDS = `${IN_OPEN_SHELL} && !inputFocus`;
const ON_LIST = '!airOpen && navigatorFocus && !inputFocus && !menuOpen';
/** The search beside a chat closes by this key, and a second press would stop the agent. */
const MAY_STOP = '!airOpen && !hasSelection && !menuOpen';
const ON_CANVAS = 'airOpen && !inputFocus && !menuOpen';

/** Of two actions with one hotkey the earlier one is offered the key first. */
const TABLE = {
  'app.newChat': define('New Chat', 'mod+n', 'General', {
    description: 'Create a new chat session',
    leavesView: true,
  }),
  'app.newChatInPanel': define('New Chat in Panel', 'mod+t', 'General', {
    description: 'Create a new chat session in a new panel',
    when: IN_SHELL,
    leavesView: true,
  }),
  'app.settings': define('Settings', 'mod+,', 'General', {
    description: 'Open application settings',
    leavesView: true,
  }),
  'app.toggleTheme': define('Toggle Theme', 'mod+shift+a', 'General', {
    description: 'Switch between light and dark mode',
  }),
  // The canvas has a search of its own, but a dialog lies above either.
  'app.search': define('Search', 'mod+f', 'General', {
    description: 'Open search panel',
    when: '!airOpen || modalOpen',
  }),
  'app.keyboardShortcuts': define('Keyboard Shortcuts', 'mod+/', 'General', {
    description: 'Show keyboard shortcuts reference',
  }),
  'app.newWindow': define('New Window', 'mod+shift+n', 'General', { description: 'Open a new window' }),
  'app.quit': define('Quit', 'mod+q', 'General', { description: 'Quit the application' }),
  'app.canvas': define('Canvas', 'mod+e', 'General', { description: 'Open the canvas', when: '!airOpen' }),
  'nav.focusSidebar': define('Focus Sidebar', 'mod+1', 'Navigation', { when: IN_OPEN_SHELL }),
  'nav.focusNavigator': define('Focus Navigator', 'mod+2', 'Navigation', { when: IN_OPEN_SHELL }),
  'nav.focusChat': define('Focus Chat', 'mod+3', 'Navigation', { when: '!modalOpen' }),
  'nav.nextZone': define('Focus Next Zone', 'tab', 'Navigation', { when: '!airOpen && rowFocus && !menuOpen' }),
  'nav.goBack': define('Go Back', 'mod+[', 'Navigation', { when: IN_SHELL, leavesView: true }),
  'nav.goForward': define('Go Forward', 'mod+]', 'Navigation', { when: IN_SHELL, leavesView: true }),
  'nav.goBackAlt': define('Go Back', 'mod+left', 'Navigation', { when: OUTSIDE_FIELDS }),
  'nav.goForwardAlt': define('Go Forward', 'mod+right', 'Navigation', { when: OUTSIDE_FIELDS }),
  'view.toggleSidebar': define('Toggle Sidebar', 'mod+b', 'View', { when: IN_SHELL }),
  'view.toggleFocusMode': define('Toggle Focus Mode', 'mod+.', 'View', { when: IN_SHELL }),
  'navigator.selectAll': define('Select All', 'mod+a', 'Navigator', {
    scope: 'navigator',
    when: ON_LIST,
  }),
  'navigator.clearSelection': define('Clear Selection', 'escape', 'Navigator', {
    scope: 'navigator',
    when: ON_LIST,
  }),
  'panel.focusNext': define('Focus Next Panel', 'mod+shift+]', 'Navigation', { when: IN_OPEN_SHELL }),
  'panel.focusPrev': define('Focus Previous Panel', 'mod+shift+[', 'Navigation', { when: IN_OPEN_SHELL }),
  'chat.stopProcessing': define('Stop Processing', 'escape', 'Chat', {
    scope: 'chat',
    when: `${MAY_STOP} && !inputFocus || ${MAY_STOP} && chatFocus`,
  }),
  'chat.cyclePermissionMode': define('Cycle Permission Mode', 'shift+tab', 'Chat', {
    // Anywhere else it would change unseen what an agent may do, and Shift+Tab goes back a field.
    when: 'messageFocus && !menuOpen',
  }),
  'chat.nextSearchMatch': define('Next Search Match', 'mod+g', 'Chat', { scope: 'chat', when: IN_OPEN_SHELL }),
  'chat.prevSearchMatch': define('Previous Search Match', 'mod+shift+g', 'Chat', {
    scope: 'chat',
    when: IN_OPEN_SHELL,
  }),
  'canvas.search': define('Search the Canvas', 'mod+f', 'Canvas', { when: 'airOpen && !menuOpen' }),
  'canvas.undo': define('Undo', 'mod+z', 'Canvas', { when: ON_CANVAS }),
  'canvas.redo': define('Redo', 'mod+shift+z', 'Canvas', {
    when: ON_CANVAS,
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
