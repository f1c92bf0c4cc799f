/*
 * Sends keys with Ctrl to several places of a page and checks which ones `keepUndoInItsField`
 * cancels.
 */
import { afterEach, expect, it } from 'vitest';
import { keepUndoInItsField } from './undo-in-field.ts';

afterEach(() => document.body.replaceChildren());

it('leaves undo and redo to the field that has the focus, and to no other', () => {
  keepUndoInItsField();
  document.body.innerHTML = '<textarea></textarea><div contenteditable="true"></div><button></button>';
  // True unless a listener has cancelled the event, so the browser may still act on the key.
  const isLeft = (selector: string, key: string, keyCode = 0) =>
    document
      .querySelector(selector)!
      .dispatchEvent(new KeyboardEvent('keydown', { key, keyCode, ctrlKey: true, bubbles: true, cancelable: true }));
  expect(['textarea', '[contenteditable]', 'button', 'body'].map((place) => isLeft(place, 'z'))).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(isLeft('body', 'Z')).toBe(false);
  // Here `key` is a Cyrillic letter, and only the code 90 tells that this is Z.
  expect(isLeft('body', 'я', 90)).toBe(false);
  expect(isLeft('body', 'c')).toBe(true);
});
