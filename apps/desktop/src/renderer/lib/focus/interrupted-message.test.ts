import { afterEach, expect, it, vi } from 'vitest';
import { returnToComposer } from './interrupted-message.ts';

afterEach(() => document.body.replaceChildren());

it.each([
  ['a click into another field', '<input autofocus>', false],
  ['a click beside it', '<button></button>', true],
  ['Escape in its own field', '<div data-closed><textarea autofocus></textarea></div>', true],
  [
    'a click that opens another popup',
    '<button autofocus aria-haspopup="dialog" aria-expanded="true"></button>',
    false,
  ],
  ['a click that opens a menu', '<div role="menu"><button autofocus></button></div>', false],
  ['Escape, back on its own button', '<button autofocus aria-haspopup="dialog" aria-expanded="false"></button>', true],
])('a chat gets the focus back from what floated above it after %s', async (_, page, isBack) => {
  document.body.innerHTML = page;
  document.querySelector<HTMLElement>('[autofocus]')?.focus();
  const focus = vi.fn();
  window.addEventListener('velto:focus-input', focus, { once: true });
  returnToComposer('a');
  await new Promise(requestAnimationFrame);
  window.removeEventListener('velto:focus-input', focus);
  expect(focus).toHaveBeenCalledTimes(isBack ? 1 : 0);
  // Where a request stands in its place, the composer is found by the next letter, which a button would keep.
  expect(document.activeElement === document.body).toBe(isBack);
});

it('a space goes on with the message while a popup of its buttons closes, and presses nothing there', () => {
  document.body.innerHTML = `
    <div id="root"><div data-composer="a"><button>Folder</button></div></div>
    <div data-closed><button>Choose folder</button></div>`;
  const [opener, choice] = document.querySelectorAll('button');
  const focused: unknown[] = [];
  const focus = (event: Event) => focused.push((event as CustomEvent<object>).detail);
  window.addEventListener('velto:focus-input', focus, { once: true });
  opener!.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  choice!.focus();
  choice!.dispatchEvent(new KeyboardEvent('keydown', { key: ' ', bubbles: true }));
  expect(focused).toEqual([{ sessionId: 'a' }]);
});
