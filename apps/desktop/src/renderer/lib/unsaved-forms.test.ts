/*
 * Plays two windows over one `localStorage`: `keepForm` is what this window types,
 * `writeElsewhere` what another one stores or, without a form, removes.
 */
import { afterEach, expect, it } from 'vitest';
import * as storage from './storage.ts';
import { getUnsavedForm, keepForm } from './unsaved-forms.ts';

const KEY = 'task/ws_1/';

afterEach(() => {
  localStorage.clear();
  // Clearing the store sends this window no event, so the form kept here is dropped separately.
  keepForm(KEY, undefined);
});

const stored = () => storage.getRaw(storage.KEYS.unsavedForm, KEY);

function writeElsewhere(form?: object): void {
  const [entry, oldValue] = [storage.getKeyString(storage.KEYS.unsavedForm, KEY), stored()];
  const newValue = form ? JSON.stringify(form) : null;
  if (newValue === null) localStorage.removeItem(entry);
  else localStorage.setItem(entry, newValue);
  // A browser sends `storage` only to other documents, so the event is made by hand; the old value
  // was read before the write.
  window.dispatchEvent(new StorageEvent('storage', { key: entry, oldValue, newValue }));
}

it('goes on with a form of another window until that is done with it', () => {
  writeElsewhere({ title: 'Alpha' });
  expect(getUnsavedForm(KEY)).toEqual({ title: 'Alpha' });
  keepForm(KEY, { title: 'Alpha and more' });
  // The form came from the other window, so its removal there ends it here too, even after more
  // was typed.
  writeElsewhere();
  expect(getUnsavedForm(KEY)).toBeUndefined();
});

it('keeps what was typed here while another window writes another form, and leaves that alone', () => {
  keepForm(KEY, { title: 'Alpha' });
  writeElsewhere({ title: 'Beta' });
  expect(getUnsavedForm(KEY)).toEqual({ title: 'Alpha' });
  keepForm(KEY, undefined);
  expect(stored()).toBe('{"title":"Beta"}');
  keepForm(KEY, { title: 'Gamma' });
  writeElsewhere({ title: 'Beta' });
  writeElsewhere();
  expect(getUnsavedForm(KEY)).toEqual({ title: 'Gamma' });
});
