// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useLeaving } from './use-leaving.ts';

it('keeps what has gone in its place for a moment, and takes back what returns', () => {
  vi.useFakeTimers();
  const { result, rerender, unmount } = renderHook((text) => useLeaving([...text], String, 100), {
    initialProps: 'abc',
  });
  onTestFinished(() => {
    unmount();
    vi.useRealTimers();
  });
  const drawn = () => result.current.map(({ item, isLeaving }) => (isLeaving ? `(${item})` : item)).join('');
  rerender('cd');
  // a and b go back to their old indexes 0 and 1, ahead of c and the new d.
  expect(drawn()).toBe('(a)(b)cd');
  // The leavers shrink from a and b to b alone, which restarts the timer, so b has its full 100 ms
  // from here.
  rerender('acd');
  expect(drawn()).toBe('a(b)cd');
  act(() => void vi.advanceTimersByTime(100));
  expect(drawn()).toBe('acd');
});
