import { afterEach, expect, it, vi } from 'vitest';
import takeKeys from './key-script.js';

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
  page.dispatchEvent(new Event('blur'));
  for (const [type, ctrlKey] of before) page.dispatchEvent(Object.assign(new Event(type), { ctrlKey }));
  for (const deltaY of turns) {
    const turn = Object.assign(new Event('wheel', { cancelable: true }), { ctrlKey: true, deltaY });
    page.dispatchEvent(turn);
    expect(turn.defaultPrevented).toBe(expected.length > 0);
  }
  expect(shortcuts).toEqual(expected);
});

/** Sends events through a page that has the script, and tells which ones never reach the browser. */
function makePage() {
  const [onItsWayDown, window] = [new EventTarget(), new EventTarget()];
  vi.stubGlobal('window', window);
  vi.stubGlobal('document', { hasFocus: () => true });
  vi.stubGlobal('addEventListener', onItsWayDown.addEventListener.bind(onItsWayDown));
  const shortcuts: string[] = [];
  takeKeys(false, (shortcut) => void shortcuts.push(shortcut));
  const isTaken = (event: Event, more = {}) => {
    Object.assign(event, { ctrlKey: true, composedPath: () => [window], ...more });
    for (const target of [onItsWayDown, window]) target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  const press = (key: string, keyCode: number, more = {}) =>
    isTaken(new Event('keydown', { cancelable: true }), { key, keyCode, ...more });
  return { shortcuts, isTaken, press };
}

it.each([
  ['W', 'w', {}, ['close']],
  ['F4', 'F4', {}, ['close']],
  ['F4, held down', 'F4', { repeat: true }, []],
  ['P', 'p', {}, []],
])('Control with %s never reaches the browser', (_case, key, more, expected) => {
  const { press, shortcuts } = makePage();
  expect(press(key, key === 'F4' ? 115 : key.toUpperCase().charCodeAt(0), more)).toBe(true);
  expect(shortcuts).toEqual(expected);
});

it('leaves the key for the whole size to the browser once that has zoomed by itself', () => {
  const { press, isTaken, shortcuts } = makePage();
  isTaken(new Event('pointerover'));
  isTaken(new Event('wheel'), { deltaY: -120 });
  expect([press('0', 48), shortcuts]).toEqual([false, ['zoom-reset']]);
});
