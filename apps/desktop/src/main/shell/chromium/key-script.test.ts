/*
 * Runs the key script under stubbed globals and checks which shortcuts it reports and which events
 * it keeps from the browser. The first table drives the wheel listener, which comes and goes with
 * Control; the second sends one key through two targets in turn.
 */
import { afterEach, expect, it, vi } from 'vitest';
import takeKeys from './key-script.js';

// The script finds its globals by bare name, so a stub left over would reach the next case.
afterEach(() => vi.unstubAllGlobals());

const held = ['pointerover', true] as const;

it.each([
  ['Control is held', true, [held], [-120], ['zoom-in']],
  ['the page has moved below the pointer since', true, [held, ['pointerover', false]], [-120], ['zoom-in']],
  ['another window has the keyboard, and hears of Control alone', false, [], [-120], ['zoom-in']],
  ['a touchpad turns it bit by bit', true, [held], [-9, -9, -9, -9], ['zoom-in']],
  ['scrolling must not wait for the page', true, [held, ['keyup', false]], [-120], []],
] as const)('the wheel with Control zooms by our steps only: %s', (_case, hasFocus, before, turns, expected) => {
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener'] as const) vi.stubGlobal(name, page[name].bind(page));
  vi.stubGlobal('document', { hasFocus: () => hasFocus });
  const shortcuts: string[] = [];
  takeKeys(false, (shortcut) => void shortcuts.push(shortcut));
  // Has no `ctrlKey`, so the script goes by the focus alone: without it the wheel listener is
  // added here, which the third case relies on.
  page.dispatchEvent(new Event('blur'));
  for (const [type, ctrlKey] of before) page.dispatchEvent(Object.assign(new Event(type), { ctrlKey }));
  // Four turns of -9 add up to -9, -18, -27 and -36. Only the last passes the notch of 30, so one
  // step is reported.
  for (const deltaY of turns) {
    const turn = Object.assign(new Event('wheel', { cancelable: true }), { ctrlKey: true, deltaY });
    page.dispatchEvent(turn);
    // Small turns are taken too, before they make a step. In the last case the listener is gone,
    // and the wheel stays the browser's.
    expect(turn.defaultPrevented).toBe(expected.length > 0);
  }
  expect(shortcuts).toEqual(expected);
});

it.each([
  ['Control with W never reaches the browser', 'w', { ctrlKey: true }, true, ['close']],
  ['Control with F4 never reaches the browser', 'F4', { ctrlKey: true }, true, ['close']],
  ['Control with F4, held down, never reaches the browser', 'F4', { ctrlKey: true, repeat: true }, true, []],
  ['Control with P never reaches the browser', 'p', { ctrlKey: true }, true, []],
  ['Alt and Shift with P never reach the browser', 'p', { altKey: true, shiftKey: true }, true, []],
  ['Control with 0 undoes the zoom of the browser, too', '0', { ctrlKey: true }, false, ['zoom-reset']],
])('%s', (_case, key, modifiers, isTaken, expected) => {
  const [onItsWayDown, window] = [new EventTarget(), new EventTarget()];
  vi.stubGlobal('window', window);
  vi.stubGlobal('document', { hasFocus: () => false });
  vi.stubGlobal('addEventListener', onItsWayDown.addEventListener.bind(onItsWayDown));
  const shortcuts: string[] = [];
  takeKeys(false, (shortcut) => void shortcuts.push(shortcut));
  // The script turns the code back into a letter: 'w' gives 87, which is W. F4 it knows by `key`,
  // as 115 would read as a small s.
  const keyCode = key === 'F4' ? 115 : key.toUpperCase().charCodeAt(0);
  const event = new Event('keydown', { cancelable: true });
  Object.assign(event, { key, keyCode, composedPath: () => [window], ...modifiers });
  // The order matters: on the first target the script hears the key and hangs its listeners on the
  // composed path, and on the second those listeners act.
  for (const target of [onItsWayDown, window]) target.dispatchEvent(event);
  expect([event.defaultPrevented, shortcuts]).toEqual([isTaken, expected]);
});
