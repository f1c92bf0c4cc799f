import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { restCaret } from './resting-caret.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  document.documentElement.removeAttribute('style');
});

it('stops the caret from blinking until the next key', () => {
  const animation = () => document.documentElement.style.getPropertyValue('caret-animation');
  restCaret();
  vi.advanceTimersByTime(9_000);
  window.dispatchEvent(new KeyboardEvent('keydown'));
  vi.advanceTimersByTime(9_000);
  expect(animation()).toBe('');
  vi.advanceTimersByTime(1_000);
  expect(animation()).toBe('manual');
  window.dispatchEvent(new KeyboardEvent('keydown'));
  expect(animation()).toBe('');
});
