/*
 * Sends the events of a key that goes down in one field and arrives in another, and checks which
 * ones `endKeysInPlace` cancels.
 */
import { expect, it } from 'vitest';
import { endKeysInPlace } from './used-keys.ts';

endKeysInPlace();

it('uses up the Enter that has closed a field, also while it is held, but lets letters follow the focus', () => {
  document.body.innerHTML = '<input><textarea></textarea>';
  const [name, message] = [document.querySelector('input')!, document.querySelector('textarea')!];
  const arrives = (type: string, field: Element, key: string, repeat = false) =>
    field.dispatchEvent(new KeyboardEvent(type, { key, repeat, bubbles: true, cancelable: true }));
  expect([arrives('keydown', name, 'Enter'), arrives('keypress', message, 'Enter')]).toEqual([true, false]);
  // A repeat is no new press, so the key still belongs to the input. Only the fresh keydown below
  // gives it to the text area.
  expect(arrives('keydown', message, 'Enter', true)).toBe(false);
  expect([arrives('keydown', message, 'Enter'), arrives('keypress', message, 'Enter')]).toEqual([true, true]);
  expect([arrives('keydown', name, 'a'), arrives('keypress', message, 'a')]).toEqual([true, true]);
  document.body.replaceChildren();
});
