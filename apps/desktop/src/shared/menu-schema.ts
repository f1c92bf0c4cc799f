/*
 * Holds the application's menus as tables that are built once, when the module loads. Two helpers,
 * `role` and `action`, turn short argument lists into entries, and these are grouped into sections
 * or, for the root menu and the help links, stand by themselves. Labels are message keys and
 * channels come from RPC_CHANNELS, so an entry holds neither translated text nor behaviour.
 * Whoever draws a menu narrows an entry by its `type` and asks `getShortcutDisplay` for the
 * shortcut text.
 */
import { DOCS_LINKS_ENABLED } from '@velto/shared/docs/links';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';

/** A command of the application or of the window's page. */
export interface MenuItemAction {
  type: 'action';
  id: string;
  labelKey: string;
  /** The same command among the window's actions, which own the key bindings. */
  actionId?: string;
  /** Accelerator of a native menu; the texts beside it are what a window shows. */
  shortcut: string;
  /**
   * May be filled while `shortcut` is empty, as for `reload` in the debug menu: the entry then has
   * a text to show but no accelerator.
   */
  shortcutDisplayMac: string;
  shortcutDisplayOther: string;
  /** Carries the command between window and host; empty for none. */
  ipcChannel: string;
  icon: string;
}

/**
 * `zoom` stands under the label `menu.maximize` and concerns the window; `zoomIn`, `zoomOut` and
 * `resetZoom` sit in the view menu.
 */
export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'zoomIn'
  | 'zoomOut'
  | 'resetZoom'
  | 'minimize'
  | 'zoom';

/** A standard command that the host performs on the window. */
export interface MenuItemRole {
  type: 'role';
  role: MenuRole;
  labelKey: string;
  icon: string;
  /**
   * Both texts are absent for a role without a shortcut. A present but empty text means that one
   * platform has none.
   */
  shortcutDisplayMac?: string;
  shortcutDisplayOther?: string;
  ipcChannel?: string;
}

export interface MenuItemSeparator {
  type: 'separator';
}

export interface MenuItemUrl {
  type: 'url';
  id: string;
  labelKey: string;
  url: string;
  icon: string;
}

/**
 * Narrow by `type` before reading other fields: a separator has no label, icon or id.
 */
export type MenuItem = MenuItemAction | MenuItemRole | MenuItemSeparator | MenuItemUrl;

export interface MenuSection {
  id: string;
  labelKey: string;
  icon: string;
  items: readonly MenuItem[];
}

const { menu: MENU } = RPC_CHANNELS;
/**
 * One object serves as each separator in these menus, so it can't tell two places apart, for
 * instance as a list key.
 */
const SEPARATOR: MenuItemSeparator = { type: 'separator' };
const DOCS_SITE = 'https://docs.velto.example';

/**
 * `keys` holds the macOS text first, then the one for other platforms. Without it the two shortcut
 * fields are left out altogether, not set to undefined.
 */
function role(
  name: MenuRole,
  labelKey: string,
  icon: string,
  ipcChannel: string,
  keys?: [string, string],
): MenuItemRole {
  const [shortcutDisplayMac, shortcutDisplayOther] = keys ?? [];
  const shortcuts = keys ? { shortcutDisplayMac, shortcutDisplayOther } : {};
  return { type: 'role', role: name, labelKey, icon, ...shortcuts, ipcChannel };
}

/**
 * The last argument has another order than in `role`: accelerator, macOS text, other text, as in
 * 'CmdOrCtrl+B', '⌘B', 'Ctrl+B'. What is left out becomes an empty string, so an action has its
 * shortcut and channel fields in any case.
 */
function action(
  [id, actionId]: [string, string],
  labelKey: string,
  icon: string,
  ipcChannel = '',
  [shortcut, shortcutDisplayMac, shortcutDisplayOther]: [string, string, string] = ['', '', ''],
): MenuItemAction {
  const shortcuts = { shortcut, shortcutDisplayMac, shortcutDisplayOther };
  return { type: 'action', id, actionId, labelKey, icon, ...shortcuts, ipcChannel };
}

export const EDIT_MENU: MenuSection = {
  id: 'edit',
  labelKey: 'menu.edit',
  icon: 'Pencil',
  items: [
    role('undo', 'menu.undo', 'Undo2', MENU.UNDO, ['⌘Z', 'Ctrl+Z']),
    role('redo', 'menu.redo', 'Redo2', MENU.REDO, ['⌘⇧Z', 'Ctrl+Shift+Z']),
    SEPARATOR,
    role('cut', 'menu.cut', 'Scissors', MENU.CUT, ['⌘X', 'Ctrl+X']),
    role('copy', 'menu.copy', 'Copy', MENU.COPY, ['⌘C', 'Ctrl+C']),
    role('paste', 'menu.paste', 'ClipboardPaste', MENU.PASTE, ['⌘V', 'Ctrl+V']),
    SEPARATOR,
    role('selectAll', 'menu.selectAll', 'TextSelect', MENU.SELECT_ALL, ['⌘A', 'Ctrl+A']),
  ],
};

export const VIEW_MENU: MenuSection = {
  id: 'view',
  labelKey: 'menu.view',
  icon: 'Eye',
  items: [
    role('zoomIn', 'menu.zoomIn', 'ZoomIn', MENU.ZOOM_IN, ['⌘+', 'Ctrl++']),
    role('zoomOut', 'menu.zoomOut', 'ZoomOut', MENU.ZOOM_OUT, ['⌘-', 'Ctrl+-']),
    role('resetZoom', 'menu.resetZoom', 'RotateCcw', MENU.ZOOM_RESET, ['⌘0', 'Ctrl+0']),
    SEPARATOR,
    action(['toggleFocusMode', 'view.toggleFocusMode'], 'menu.toggleFocusMode', 'Focus', MENU.TOGGLE_FOCUS_MODE, [
      'CmdOrCtrl+.',
      '⌘.',
      'Ctrl+.',
    ]),
    action(['toggleSidebar', 'view.toggleSidebar'], 'menu.toggleSidebar', 'PanelLeft', MENU.TOGGLE_SIDEBAR, [
      'CmdOrCtrl+B',
      '⌘B',
      'Ctrl+B',
    ]),
  ],
};

/**
 * The test takes minimise and maximise from the first two places, so their order matters. The
 * empty second text of `minimize` says that there is no shortcut outside macOS.
 */
export const WINDOW_MENU: MenuSection = {
  id: 'window',
  labelKey: 'menu.window',
  icon: 'AppWindow',
  items: [
    role('minimize', 'menu.minimize', 'Minimize2', MENU.MINIMIZE, ['⌘M', '']),
    role('zoom', 'menu.maximize', 'Maximize2', MENU.MAXIMIZE),
  ],
};

/**
 * Leaves out the debug menu, the root commands and the help links; code that needs these too must
 * add them, as the language test does.
 */
export const MENU_SECTIONS: readonly MenuSection[] = [EDIT_MENU, VIEW_MENU, WINDOW_MENU];

/** The top-level commands of a window's application menu. */
export const ROOT_MENU = {
  newChat: action(['newChat', 'app.newChat'], 'menu.newChat', 'SquarePen', MENU.NEW_CHAT, [
    'CmdOrCtrl+N',
    '⌘N',
    'Ctrl+N',
  ]),
  newWindow: action(['newWindow', 'app.newWindow'], 'menu.newWindow', 'AppWindow', MENU.NEW_WINDOW, [
    'CmdOrCtrl+Shift+N',
    '⌘⇧N',
    'Ctrl+Shift+N',
  ]),
  keyboardShortcuts: action(
    ['keyboardShortcuts', 'app.keyboardShortcuts'],
    'menu.keyboardShortcuts',
    'Keyboard',
    MENU.KEYBOARD_SHORTCUTS,
  ),
  quit: action(['quit', 'app.quit'], 'menu.quitVeltoAgents', 'LogOut', MENU.QUIT, ['CmdOrCtrl+Q', '⌘Q', 'Ctrl+Q']),
} as const;

/**
 * An empty list when the documentation links are off, so a caller can go through it without asking
 * for the switch itself.
 */
export const HELP_LINKS: readonly MenuItemUrl[] = DOCS_LINKS_ENABLED
  ? [{ type: 'url', id: 'helpAndDocs', labelKey: 'menu.helpAndDocs', url: DOCS_SITE, icon: 'HelpCircle' }]
  : [];

/** Shown only in debug mode. The update commands go through the update channels. */
export const DEBUG_MENU: MenuSection = {
  id: 'debug',
  labelKey: 'menu.debug',
  icon: 'Bug',
  items: [
    action(['checkForUpdates', 'app.checkForUpdates'], 'menu.checkForUpdates', 'Download'),
    action(['installUpdate', 'app.installUpdate'], 'menu.installUpdate', 'Download'),
    SEPARATOR,
    action(['resetToDefaults', 'app.resetToDefaults'], 'menu.resetToDefaults', 'Undo2'),
    action(['reload', 'app.reload'], 'menu.reload', 'RotateCcw', '', ['', '⌘R', 'Ctrl+R']),
    action(['forceReload', 'app.forceReload'], 'menu.forceReload', 'RotateCcw', MENU.FORCE_RELOAD, [
      '',
      '⌘⇧R',
      'Ctrl+Shift+R',
    ]),
    action(['toggleDevTools', 'app.toggleDevTools'], 'menu.toggleDevTools', 'Bug', MENU.TOGGLE_DEV_TOOLS, [
      '',
      '⌥⌘I',
      'Ctrl+Shift+I',
    ]),
  ],
};

/**
 * Gives an empty string both for a missing text and for an empty one, so callers test one value.
 * For `minimize` that is '⌘M' on macOS and '' elsewhere; for `zoom`, which has no texts, it is ''
 * on both.
 */
export function getShortcutDisplay(item: MenuItemAction | MenuItemRole, isMac: boolean): string {
  return (isMac ? item.shortcutDisplayMac : item.shortcutDisplayOther) ?? '';
}
