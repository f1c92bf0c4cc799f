/*
 * Checks, with the real table of actions and the real registry, which default keys are taken at
 * each place that can have the focus. A piece of page is drawn and focused, the key of each action
 * is pressed there, and the keys that nothing claimed are compared with a written list. The
 * handlers in that table do nothing, so only the claim on the key counts. The last test follows
 * two presses in a terminal through to the actions that they run.
 */
import { afterEach, expect, it } from 'vitest';
import { actionList } from './definitions.ts';
import { setCurrentZone } from './keybinding-context.ts';
import { createActionRegistry } from './registry.tsx';

afterEach(() => {
  // The focused element and the current zone would outlast a test and could change what the next
  // one finds.
  document.body.replaceChildren();
  setCurrentZone('chat');
});

/**
 * Names whose `KeyboardEvent.key` is spelt differently. Others, such as `b` or `[`, are passed on
 * as written.
 */
const KEYS: Record<string, string> = { left: 'ArrowLeft', right: 'ArrowRight', tab: 'Tab', escape: 'Escape' };

/**
 * Ctrl stands for `mod`, so `mod+shift+z` becomes the key `z` with Ctrl and Shift. The event must
 * be cancelable, or `preventDefault` would leave nothing for `findLeft` to see.
 */
function pressOf(hotkey: string): KeyboardEvent {
  const tokens = hotkey.split('+');
  const key = tokens.at(-1)!;
  const modifiers = { ctrlKey: tokens.includes('mod'), shiftKey: tokens.includes('shift') };
  return new KeyboardEvent('keydown', { key: KEYS[key] ?? key, ...modifiers, bubbles: true, cancelable: true });
}

/** Presses the keys of all commands there, and answers those that were left to the browser. */
function findLeft(html: string): string {
  document.body.innerHTML = html;
  const place = document.querySelector<HTMLElement>('[autofocus]')!;
  place.focus();
  const registry = createActionRegistry();
  for (const { id } of actionList) registry.register({ actionId: id, handler: () => undefined });
  window.addEventListener('keydown', registry.dispatch, { capture: true });
  // `dispatchEvent` answers false once a listener has called `preventDefault`, so the filter keeps
  // the actions whose key was let go.
  const left = actionList.filter(({ defaultHotkey }) => place.dispatchEvent(pressOf(defaultHotkey!)));
  window.removeEventListener('keydown', registry.dispatch, { capture: true });
  // Actions that share a key count once. The order is that of the table of actions, so the
  // expected strings depend on it.
  return [...new Set(left.map(({ defaultHotkey }) => defaultHotkey))].join(' ');
}

const MESSAGE = '<div data-composer="a"><div data-editor><textarea autofocus></textarea></div></div>';
const ROW = '<div data-focus-zone="navigator"><div role="option" tabindex="0" autofocus></div></div>';
const MENU = '<div data-slot="dropdown-menu-content"><div role="menuitem" tabindex="0" autofocus></div></div>';
const BEHIND = 'mod+1 mod+2 mod+3';
const BESIDE = 'mod+shift+] mod+shift+[';
const UNDO = 'mod+z mod+shift+z';
const IN_OVERLAY = `${BEHIND} tab mod+left mod+right mod+a escape ${BESIDE} shift+tab mod+g mod+shift+g ${UNDO}`;
const SHELL_ALONE = `mod+t mod+e mod+1 mod+2 tab mod+[ mod+] mod+left mod+right mod+b mod+. mod+a escape ${BESIDE}`;

// In a terminal `mod+g` is left and `mod+shift+g` is not: with Ctrl alone, the registry gives up
// there before it looks at any action.
it.each([
  ['a message', MESSAGE, `tab mod+left mod+right mod+a ${UNDO}`],
  ['a button', '<div data-composer="a"><button autofocus></button></div>', `tab mod+a shift+tab ${UNDO}`],
  ['a row of a list', ROW, `shift+tab ${UNDO}`],
  [
    'the search of a list',
    '<div data-focus-zone="navigator"><input autofocus></div>',
    `tab mod+left mod+right mod+a escape shift+tab ${UNDO}`,
  ],
  ['a conversation', '<div role="log" tabindex="0" autofocus></div>', `tab mod+a shift+tab ${UNDO}`],
  [
    'the canvas',
    '<div id="air"><div tabindex="0" autofocus></div></div>',
    `${SHELL_ALONE} shift+tab mod+g mod+shift+g`,
  ],
  ['a message on the canvas', `<div id="air">${MESSAGE}</div>`, `${SHELL_ALONE} mod+g mod+shift+g ${UNDO}`],
  ['a form in a dialog', '<div data-slot="dialog-content"><form><input autofocus></form></div>', IN_OVERLAY],
  ['a menu', MENU, IN_OVERLAY],
  [
    'a terminal',
    '<div data-terminal><textarea autofocus></textarea></div>',
    `mod+n mod+t mod+, mod+f mod+/ mod+q mod+e ${BEHIND} tab mod+[ mod+] mod+left mod+right mod+b mod+. mod+a escape shift+tab mod+g ${UNDO}`,
  ],
])('in %s each command works, or its key keeps its usual meaning', (_, html, left) => {
  expect(findLeft(html)).toBe(left);
});

it('leaves a terminal by the keys that its programs have no use for', () => {
  document.body.innerHTML = '<div data-terminal><textarea></textarea></div>';
  const registry = createActionRegistry();
  const done: string[] = [];
  for (const { id } of actionList) registry.register({ actionId: id, handler: () => done.push(id) });
  window.addEventListener('keydown', registry.dispatch, { capture: true });
  const press = { ctrlKey: true, shiftKey: true, bubbles: true, cancelable: true };
  const place = document.querySelector('textarea')!;
  // With Shift, the digits type other signs.
  for (const [key, code] of [
    ['!', 'Digit1'],
    ['"', 'Digit2'],
  ])
    place.dispatchEvent(new KeyboardEvent('keydown', { ...press, key, code }));
  window.removeEventListener('keydown', registry.dispatch, { capture: true });
  expect(done).toEqual(['nav.focusSidebar', 'nav.focusNavigator']);
});
