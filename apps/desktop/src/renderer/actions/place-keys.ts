import { isMac } from '../lib/platform.ts';
import { matchesHotkey } from './hotkeys.ts';

interface PlaceKey {
  /** A translation. */
  labelKey: string;
  /** As in the table of actions. */
  hotkeys: readonly string[];
  /** They do the same, or its counterpart, and are not listed. */
  alike?: readonly string[];
}

/**
 * Keys that mean something only where a list or a card has the focus, whose components act on them. The reference of all
 * shortcuts is drawn from the same tables, and so promises no key that nothing hears.
 */
const define = <Id extends string>(keys: Record<Id, PlaceKey>): Readonly<Record<Id, PlaceKey>> => keys;

export const LIST_KEYS = define({
  step: { labelKey: 'shortcuts.navigateItems', hotkeys: ['up', 'down'] },
  first: { labelKey: 'shortcuts.goToFirst', hotkeys: ['home'] },
  last: { labelKey: 'shortcuts.goToLast', hotkeys: ['end'] },
});

export const CHAT_LIST_KEYS = define({
  write: { labelKey: 'shortcuts.focusChatInput', hotkeys: ['enter'] },
  remove: { labelKey: 'shortcuts.deleteSession', hotkeys: ['delete'] },
  rename: { labelKey: 'shortcuts.renameSession', hotkeys: ['r'] },
});

export const FOLDER_KEYS = define({
  close: { labelKey: 'shortcuts.collapseFolder', hotkeys: ['left'] },
  open: { labelKey: 'shortcuts.expandFolder', hotkeys: ['right'] },
});

export const CANVAS_KEYS = define({
  next: { labelKey: 'shortcuts.nextCard', hotkeys: ['tab'], alike: ['shift+tab'] },
  open: { labelKey: 'common.open', hotkeys: ['enter'] },
  move: {
    labelKey: 'shortcuts.moveCard',
    hotkeys: ['left', 'up', 'down', 'right'],
    alike: ['shift+left', 'shift+up', 'shift+down', 'shift+right'],
  },
  resize: {
    labelKey: 'shortcuts.resizeCard',
    hotkeys: ['alt+left', 'alt+up', 'alt+down', 'alt+right'],
    alike: ['alt+shift+left', 'alt+shift+up', 'alt+shift+down', 'alt+shift+right'],
  },
  selectAll: { labelKey: 'shortcuts.action.navigator.selectAll', hotkeys: ['mod+a'] },
  duplicate: { labelKey: 'air.node.duplicate', hotkeys: ['mod+d'] },
  frame: { labelKey: 'air.selection.frame', hotkeys: ['mod+g'] },
  bin: { labelKey: 'air.node.bin', hotkeys: ['delete'], alike: ['backspace'] },
});

/** The ways out of a terminal, by the commands that they stand for. Its programs have all keys without Shift. */
export const TERMINAL_KEYS = define({
  'nav.focusSidebar': { labelKey: 'shortcuts.action.nav.focusSidebar', hotkeys: ['mod+shift+1'] },
  'nav.focusNavigator': { labelKey: 'shortcuts.action.nav.focusNavigator', hotkeys: ['mod+shift+2'] },
});

type KeyPress = Parameters<typeof matchesHotkey>[0];

/** What a press means in this place, if anything. */
export function findPlaceKey<Id extends string>(keys: Readonly<Record<Id, PlaceKey>>, press: KeyPress): Id | undefined {
  // These belong to the system: Super+R on Linux, Ctrl+arrows on a Mac.
  if (isMac ? press.ctrlKey : press.metaKey) return undefined;
  return (Object.keys(keys) as Id[]).find((id) => {
    const { hotkeys, alike = [] } = keys[id];
    return [...hotkeys, ...alike].some((hotkey) => matchesHotkey(press, hotkey));
  });
}
