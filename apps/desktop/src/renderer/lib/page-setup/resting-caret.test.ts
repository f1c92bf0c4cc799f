/*
 * Runs `restCaret` on fake time and checks the focused field's `caret-animation` around the ten
 * seconds of rest.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { restCaret } from './resting-caret.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  document.body.replaceChildren();
});

it('stops the caret from blinking until the next key', () => {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  const animation = () => field.style.getPropertyValue('caret-animation');
  restCaret();
  vi.advanceTimersByTime(9_000);
  window.dispatchEvent(new KeyboardEvent('keydown'));
  vi.advanceTimersByTime(9_000);
  // Eighteen seconds have gone by, but the key at nine began the wait anew, so ten are full only a
  // second later.
  expect(animation()).toBe('');
  vi.advanceTimersByTime(1_000);
  expect(animation()).toBe('manual');
  expect(document.documentElement.style.getPropertyValue('caret-animation')).toBe('');
  window.dispatchEvent(new KeyboardEvent('keydown'));
  expect(animation()).toBe('');
});
