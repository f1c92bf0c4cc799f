/*
 * Mounts the flow run hooks in a jotai store of their own and looks at what they pass to notify.
 * One test puts a finished run into the store beforehand; the other lets the subscription fetch a
 * running one, as a window does that opens late.
 */
import { renderHook } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest';
import { flowRunsAtom, unseenFlowRunsAtom } from '../../atoms/entities/flows.ts';
import { addPermissionRequestAtom } from '../../atoms/sessions/session-requests.ts';
import { useFlowRunCompletionNotices, useFlowRunSubscription } from './use-flow-runs.ts';

beforeAll(() => void setupI18n());

it('calls a flow that has ended by its title, since all without Latin letters have much the same slug', () => {
  const store = createStore();
  const run = { slug: 'untitled-flow-2', title: '売上報告書', runId: 'r', status: 'completed', steps: [] };
  // Stored before the hook mounts, since the notices go through the known runs once at the start.
  store.set(flowRunsAtom, { r: run as never });
  const notify = vi.fn();
  const { unmount } = renderHook(() => useFlowRunCompletionNotices(notify), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  expect(notify.mock.lastCall?.[0]).toContain('売上報告書');
  unmount();
});

it('a window that opens later tells of a step that waits for a permission', async () => {
  const store = createStore();
  const steps = [{ id: 'a', title: 'Read', state: 'running', sessionId: 's' }];
  const run = { slug: 'nightly', title: 'Nightly', runId: 'r', status: 'running', steps };
  // Stands in for the server by its side effect: the request lands in the store under the step's
  // session id, where the notices look for it.
  const askServer = async (sessionId: string) =>
    // The server repeats open questions with a session's messages.
    store.set(addPermissionRequestAtom, sessionId, { requestId: 'q', toolName: 'Bash' } as never);
  // Returns a function, because the hooks hand the result to React as their cleanup.
  const listen = () => () => undefined;
  const api = { getActiveFlowRuns: async () => [run], getSessionMessages: askServer };
  vi.stubGlobal('desktopAPI', { ...api, onFlowRunUpdated: listen, onReconnected: listen });
  onTestFinished(() => void vi.unstubAllGlobals());
  const notify = vi.fn();
  const openWindow = () => {
    useFlowRunSubscription('w');
    useFlowRunCompletionNotices(notify);
  };
  const { unmount } = renderHook(openWindow, {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  // Runs and permission requests each set off a pass over all runs; the request id "q" is
  // remembered, so the step is told of only once.
  await vi.waitFor(() =>
    expect(notify).toHaveBeenCalledExactlyOnceWith('Nightly', expect.stringContaining('Bash'), expect.anything()),
  );
  // The run is marked as unseen although it is still running, because a step of it waits.
  expect(store.get(unseenFlowRunsAtom)).toHaveProperty('r');
  unmount();
});
