/*
 * Presses Enter in small pages and checks which buttons `submitFormsByKey` clicks, told apart by
 * their text.
 */
import { fireEvent } from '@testing-library/react';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { submitFormsByKey } from './submit-by-key.ts';

beforeAll(submitFormsByKey);
afterEach(() => document.body.replaceChildren());

/**
 * Save has no `type` here, and is found since a button's `type` property is `submit` by default.
 */
const FORM = '<form><textarea></textarea><button type="button">Cancel</button><button>Save</button></form>';
/**
 * Without a form the attribute counts, so Cancel, which has none, is passed over though it comes
 * first.
 */
const PAGE = '<div data-form><input><button>Cancel</button><button type="submit">Save</button></div>';

it.each([
  [FORM, 'textarea', { ctrlKey: true }, ['Save']],
  [FORM, 'textarea', { metaKey: true }, ['Save']],
  [FORM, 'textarea', {}, []],
  [FORM, 'textarea', { ctrlKey: true, repeat: true }, []],
  [FORM, 'textarea', { ctrlKey: true, isComposing: true }, []],
  // There the key presses what has the focus.
  [FORM, 'button', { ctrlKey: true }, []],
  [FORM.replace('<button>', '<button disabled>'), 'textarea', { ctrlKey: true }, []],
  [PAGE, 'input', { ctrlKey: true }, ['Save']],
  [`<input>${FORM}`, 'input', { ctrlKey: true }, []],
])('in %s, Enter on the %s with %j presses %j', (html, place, keys, pressed) => {
  document.body.innerHTML = html;
  // Else the click on Save would go on to send the form.
  const press = vi.fn((event: Event) => event.preventDefault());
  for (const button of document.querySelectorAll('button')) button.addEventListener('click', press);
  fireEvent.keyDown(document.querySelector(place)!, { key: 'Enter', ...keys });
  expect(press.mock.calls.map(([event]) => (event.target as Element).textContent)).toEqual(pressed);
});
