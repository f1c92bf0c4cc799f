/*
 * Checks that useFlowRunList reads its list again after a reconnect, with a stubbed desktopAPI
 * whose listeners the test calls by hand.
 */
import { act, renderHook, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useFlowRunList } from './use-flow-run.ts';

afterEach(() => void vi.unstubAllGlobals());

it('lists the runs that began while the connection was lost', async () => {
  const run = { runId: 'r', status: 'completed', revision: 1, startedAt: '' };
  // The first call gets the empty list, each later one the run.
  const listFlowRuns = vi.fn().mockResolvedValue([run]).mockResolvedValueOnce([]);
  const listeners = new Set<() => void>();
  const onReconnected = (listener: () => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  vi.stubGlobal('desktopAPI', { listFlowRuns, onReconnected });
  const { result, unmount } = renderHook(() => useFlowRunList('w', 'report'));
  // The first answer must be in before the reconnect, so that the run can only come from the
  // second call.
  await waitFor(() => expect(result.current.load.isLoading).toBe(false));
  act(() => listeners.forEach((listener) => listener()));
  await waitFor(() => expect(result.current.runs).toEqual([run]));
  unmount();
  // Unmounting has to remove the listener, or reconnects would go on calling a dead hook.
  expect(listeners.size).toBe(0);
});
