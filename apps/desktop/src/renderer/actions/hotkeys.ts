import { isMac } from '../lib/platform.ts';

/** Compared by the key's place, since Shift changes what it types; letters go by what the layout prints on them. */
const CODES: Readonly<Record<string, string>> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ',': 'Comma',
  '.': 'Period',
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
  key.toLowerCase() === wanted || (/^[a-z]$/.test(wanted) && String.fromCharCode(keyCode) === wanted.toUpperCase());

export function matchesHotkey(event: KeyPress, hotkey: string, mac = isMac): boolean {
  const tokens = hotkey.toLowerCase().split('+');
  const key = tokens.at(-1) ?? '';
  const isKey = CODES[key] ? event.code === CODES[key] : bearsKey(event, key);
  return (
    isKey &&
    (mac ? event.metaKey : event.ctrlKey) === tokens.includes('mod') &&
    // German, Spanish and Hungarian keyboards type the "/" with Shift.
    (key === '/' || event.shiftKey === tokens.includes('shift')) &&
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
};

/** One sign for each key, as they stand on a keyboard. */
export const splitHotkey = (hotkey: string, mac = isMac): string[] =>
  hotkey
    .toLowerCase()
    .split('+')
    .map((token) => SIGNS[token]?.[mac ? 0 : 1] ?? token.toUpperCase());

export const formatHotkey = (hotkey: string, mac = isMac): string => splitHotkey(hotkey, mac).join(mac ? '' : '+');
