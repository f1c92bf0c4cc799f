/*
 * Checks with fake timers that overlapping saves of a growing text leave the last version in the
 * file.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { usePreferences } from './use-preferences.ts';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('writes no sentence twice that goes on while a slow drive still takes its beginning', async () => {
  vi.useFakeTimers();
  let content = '{}';
  vi.stubGlobal('desktopAPI', {
    readPreferences: async () => ({ content, exists: true, path: '' }),
    async writePreferences(next: string) {
      await new Promise((resolve) => setTimeout(resolve, 2000));
      content = next;
      return { success: true };
    },
    onPreferencesChanged: () => () => {},
  });
  const { result } = renderHook(() => usePreferences());
  // The 600 ms outlast the save delay of 500 ms, so each text starts its own save while the first
  // write, which takes 2000 ms, is still running.
  for (const notes of ['Be', 'Be brief', 'Be brief, please']) {
    act(() => result.current.change('notes', notes));
    await act(() => vi.advanceTimersByTimeAsync(600));
  }
  // Long enough for the three queued writes of 2000 ms each.
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(JSON.parse(content)).toMatchObject({ notes: 'Be brief, please' });
});
