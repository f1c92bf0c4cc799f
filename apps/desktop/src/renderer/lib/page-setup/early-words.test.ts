/*
 * Sends key events to whatever has the focus and checks what becomes of them: whether a space or
 * Enter still presses, and whether words typed too early reach a field that comes later. One set
 * of listeners serves all cases, so what they remember has to be cleared in between.
 */
import { afterAll, afterEach, beforeAll, expect, it, vi } from 'vitest';
import { keepEarlyWords } from './early-words.ts';

let end: () => void;
beforeAll(() => (end = keepEarlyWords()));
afterAll(() => end());
afterEach(() => {
  // Drops words that no field took, as after the password case; they would otherwise hold back a
  // press in the next one.
  window.dispatchEvent(new Event('pointerdown'));
  document.body.replaceChildren();
});

/** Types as a browser does, in whatever has the focus, and answers how often a key pressed that. */
function type(keys: readonly string[]): number {
  const pressed = vi.fn();
  for (const key of keys) {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    // False from `dispatchEvent` means that the default was prevented, so the key would have
    // pressed nothing.
    const isTaken = !document.activeElement!.dispatchEvent(event);
    if (!isTaken && /^(?: |Enter)$/.test(key)) pressed();
  }
  return pressed.mock.calls.length;
}

// The space in `My name` counts as well: 0 means that neither it nor Enter pressed. `mmm` is
// compared as `m`, which `Mute` begins with.
it.each([
  ['words on a button', '<button autofocus>Add</button>', 'My name', 'Enter', 0],
  ['a press', '<button autofocus>Add</button>', '', 'Enter', 1],
  ['words that no entry begins with', '<div role="menuitem" tabindex="0" autofocus>Mute</div>', 'My name', 'Enter', 0],
  ['the letters of an entry', '<div role="menuitem" tabindex="0" autofocus>Mute all</div>', 'mute', 'Enter', 1],
  ['a letter again and again', '<div role="menuitem" tabindex="0" autofocus>Mute</div>', 'mmm', 'Enter', 1],
])('after %s Enter presses or not', (_, html, words, last, presses) => {
  document.body.innerHTML = html;
  document.querySelector<HTMLElement>('[autofocus]')!.focus();
  expect(type([...words, last])).toBe(presses);
});

it.each([
  ['text', '<input>', 'My name'],
  ['a secret', '<input type="password">', ''],
  ['an answer to an agent', '<form data-asks><input></form>', ''],
])('words that were typed before their field has come go into %s', async (_, html, expected) => {
  document.body.innerHTML = '<button>Add</button>';
  document.querySelector('button')!.focus();
  type([...'My name']);
  const insert = vi.fn();
  document.execCommand = (_command, _ui, text) => insert(text) as never;
  document.body.insertAdjacentHTML('beforeend', html);
  document.querySelector('input')!.focus();
  // The words are inserted in a microtask queued on focus, which runs before this continues.
  await Promise.resolve();
  expect(insert.mock.calls.flat().join('')).toBe(expected);
});
