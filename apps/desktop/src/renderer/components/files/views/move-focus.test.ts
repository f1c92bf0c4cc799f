/*
 * Checks where an arrow key takes the focus among buttons that stand in lines. Each case builds
 * the lines in the document, attaches moveFocus as a native listener and reads which button has
 * the focus afterwards.
 */
import { afterEach, expect, test } from 'vitest';
import { moveFocus } from './move-focus.ts';

afterEach(() => document.body.replaceChildren());

test.each([
  ['a', 'ArrowDown', 'c'],
  ['c', 'ArrowDown', 'd'],
  ['b', 'ArrowDown', 'c'],
  ['d', 'ArrowUp', 'c'],
  ['b', 'ArrowRight', 'c'],
  ['c', 'ArrowLeft', 'b'],
  ['e', 'ArrowDown', 'e'],
])('from %s, %s leads to %s', (from, key, to) => {
  // The empty string becomes a line without buttons, like a plain heading, so ArrowDown from c has
  // to pass over it to reach d.
  const lines = ['a b', 'c', '', 'd e'].map((names) => {
    const line = document.createElement('div');
    for (const name of names.split(' ').filter(Boolean)) {
      line.append(Object.assign(document.createElement('button'), { textContent: name }));
    }
    return line;
  });
  document.body.append(...lines);
  // The cast works because moveFocus reads only what a native keyboard event has as well.
  const listener = moveFocus as unknown as (event: Event) => void;
  // The body outlives the cleanup, so a listener that stayed would also answer in the next case.
  document.body.addEventListener('keydown', listener, { once: true });
  const start = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === from)!;
  start.focus();
  start.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  expect(document.activeElement?.textContent).toBe(to);
});
