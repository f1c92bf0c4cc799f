/*
 * Mounts the hook for two chats against a stubbed desktop API and closes them in the order they
 * opened. The first must not end the watch, which by then belongs to the second; only the last one
 * to close does.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useSessionFiles } from './use-session-files.ts';

test('the files of one chat stay current when those of another close after they have opened', () => {
  const calls: string[] = [];
  const silent = () => () => {};
  vi.stubGlobal('desktopAPI', {
    getSessionFiles: async () => [],
    watchSessionFiles: async (id: string) => void calls.push(`watch ${id}`),
    unwatchSessionFiles: async () => void calls.push('unwatch'),
    onSessionFilesChanged: silent,
    onReconnected: silent,
  });
  const [first, second] = ['first', 'second'].map((id) => renderHook(() => useSessionFiles(id)));
  first!.unmount();
  expect(calls).toEqual(['watch first', 'watch second']);
  second!.unmount();
  expect(calls.at(-1)).toBe('unwatch');
  vi.unstubAllGlobals();
});
