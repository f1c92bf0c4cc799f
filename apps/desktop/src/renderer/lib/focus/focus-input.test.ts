/*
 * Builds small pages from markup and listens for the window event that asks for the focus, to see
 * in which states of the page a chat gets it back.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { returnToComposer } from './focus-input.ts';

afterEach(() => document.body.replaceChildren());

it.each([
  ['a click into another field', '<input autofocus>', false],
  ['a click beside it', '<button></button>', true],
  ['Escape in its own field', '<div data-closed><textarea autofocus></textarea></div>', true],
  ['a click that opens another popup', '<button data-opens></button>', false],
])('a chat gets the focus back from what floated above it after %s', async (_, page, isBack) => {
  document.body.innerHTML = page;
  document.querySelector<HTMLElement>('[autofocus]')?.focus();
  const focus = vi.fn();
  window.addEventListener('velto:focus-input', focus, { once: true });
  returnToComposer('a');
  // A slow frame comes after the whole click.
  document.querySelector('[data-opens]')?.toggleAttribute('data-popup-open');
  // Frame callbacks run in the order they were requested, so one that the call above asked for has
  // run before this resolves.
  await new Promise(requestAnimationFrame);
  window.removeEventListener('velto:focus-input', focus);
  expect(focus).toHaveBeenCalledTimes(isBack ? 1 : 0);
});
