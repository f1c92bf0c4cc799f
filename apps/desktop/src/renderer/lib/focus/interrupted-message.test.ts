import { giveBackFocus } from '@velto/ui/focus';
import { afterEach, expect, it } from 'vitest';
import './interrupted-message.ts';

afterEach(() => document.body.replaceChildren());

const CHAT = `
  <section data-panel-role="content" tabindex="-1">
    <div data-beside-message><button id="opener" aria-expanded="false">Status</button></div>
    <div role="log" tabindex="0"><form data-asks tabindex="-1"></form></div>
    <div data-composer="a"><div data-editor><textarea></textarea></div></div>
  </section>`;

it.each([
  ['a click into another field', '<input id="last">', 'last'],
  ['a click that opens another popup', '<button id="last" aria-expanded="true"></button>', 'last'],
  ['Escape in its own field', '<div data-closed><textarea id="last"></textarea></div>', 'message'],
  ['a click on the conversation', '', 'message'],
  ['a click on a question', '', 'message', '[data-asks]'],
  ['Escape on the button itself', '', 'message', '#opener'],
])(
  'what a button beside a message has opened gives the focus to the message after %s',
  async (_, page, expected, holder = '#last, [role=log]') => {
    document.body.innerHTML = `${CHAT}${page}`;
    const message = document.querySelector('textarea')!;
    message.id ||= 'message';
    const focus = () => message.focus();
    window.addEventListener('velto:focus-input', focus);
    document.getElementById('opener')!.focus();
    [...document.querySelectorAll<HTMLElement>(holder)].at(-1)!.focus();
    giveBackFocus(page.includes('data-closed') ? 'keyboard' : 'mouse');
    await Promise.resolve();
    window.removeEventListener('velto:focus-input', focus);
    expect(document.activeElement?.id).toBe(expected);
  },
);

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
