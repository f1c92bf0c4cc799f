import { afterEach, expect, it, vi } from 'vitest';
import takeKeys from './key-script.js';

afterEach(() => vi.unstubAllGlobals());

it.each([
  ['Control was pressed here', true, { ctrlKey: true }, ['zoom-in']],
  ['another window has the keyboard, and hears of Control alone', false, {}, ['zoom-in']],
  ['scrolling must not wait for the page', true, {}, []],
])('the wheel with Control zooms by our steps only: %s', (_case, hasFocus, keys, expected) => {
  const page = new EventTarget();
  for (const name of ['addEventListener', 'removeEventListener'] as const) vi.stubGlobal(name, page[name].bind(page));
  vi.stubGlobal('document', { hasFocus: () => hasFocus });
  const shortcuts: string[] = [];
  takeKeys(false, (shortcut) => void shortcuts.push(shortcut));
  page.dispatchEvent(Object.assign(new Event('pointerover'), keys));
  const turn = Object.assign(new Event('wheel', { cancelable: true }), { ctrlKey: true, deltaY: -1 });
  page.dispatchEvent(turn);
  expect(shortcuts).toEqual(expected);
  expect(turn.defaultPrevented).toBe(expected.length > 0);
});
