import { isMac } from '../lib/platform.ts';

/** The place of a key that prints something else with Shift or on another layout, such as the digits of a French one. */
const CODES: Readonly<Record<string, string>> = {
  1: 'Digit1',
  2: 'Digit2',
  3: 'Digit3',
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  up: 'ArrowUp',
  down: 'ArrowDown',
  escape: 'Escape',
  tab: 'Tab',
};

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'keyCode' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>;

/** On a Cyrillic or Greek keyboard the N types another letter, and only its `keyCode` is still the Latin one's. */
export const bearsKey = ({ key, keyCode }: Pick<KeyPress, 'key' | 'keyCode'>, wanted: string): boolean =>
  [wanted, `arrow${wanted}`].includes(key.toLowerCase()) ||
  (/^[a-z]$/.test(wanted) && String.fromCharCode(keyCode) === wanted.toUpperCase());

/** On a German keyboard the plus that zooms has the place of "]", on a Dvorak one the V that pastes has that of ".". */
const HAS_OWN_MEANING = /^[a-z\d+=-]$/i;

const isAtPlaceOf = ({ key, code }: KeyPress, wanted: string): boolean =>
  code === CODES[wanted] && !HAS_OWN_MEANING.test(key);

export function matchesHotkey(event: KeyPress, hotkey: string, mac = isMac): boolean {
  const tokens = hotkey.toLowerCase().split('+');
  const key = tokens.at(-1) ?? '';
  return (
    (bearsKey(event, key) || isAtPlaceOf(event, key)) &&
    (mac ? event.metaKey : event.ctrlKey) === tokens.includes('mod') &&
    // German, Spanish and Hungarian keyboards type the "/" with Shift.
    (event.key === '/' || event.shiftKey === tokens.includes('shift')) &&
    event.altKey === tokens.includes('alt')
  );
}

const SIGNS: Readonly<Record<string, readonly [mac: string, other: string]>> = {
  mod: ['⌘', 'Ctrl'],
  shift: ['⇧', 'Shift'],
  alt: ['⌥', 'Alt'],
  escape: ['Esc', 'Esc'],
  tab: ['Tab', 'Tab'],
  left: ['←', '←'],
  right: ['→', '→'],
  up: ['↑', '↑'],
  down: ['↓', '↓'],
  enter: ['Enter', 'Enter'],
  delete: ['Delete', 'Delete'],
  home: ['Home', 'Home'],
  end: ['End', 'End'],
};

/** One sign for each key, as they stand on a keyboard. */
export const splitHotkey = (hotkey: string, mac = isMac): string[] =>
  hotkey
    .toLowerCase()
    .split('+')
    .map((token) => SIGNS[token]?.[mac ? 0 : 1] ?? token.toUpperCase());

export const formatHotkey = (hotkey: string, mac = isMac): string => splitHotkey(hotkey, mac).join(mac ? '' : '+');
