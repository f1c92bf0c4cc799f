/*
 * Puts one run after another under a single slug in a real jotai store and checks which of these
 * changes the mounted hook passes on to notify.
 */
import { renderHook } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { beforeAll, expect, it, vi } from 'vitest';
import { taskRunsAtom } from '../../atoms/board.ts';
import { addSessionAtom } from '../../atoms/sessions/sessions.ts';
import { useTaskRunNotices } from './use-task-runs.ts';

beforeAll(() => void setupI18n());

it("tells of a task's run when it waits and when it ends, each time once, and not of what stood there before", () => {
  const store = createStore();
  // The hook looks up the chat by the run's orchestratorSessionId and stays silent without one, so
  // the ids here have to match.
  store.set(addSessionAtom, { id: 's', name: 'Letter', messages: [] } as never);
  const notify = vi.fn();
  const { unmount } = renderHook(() => useTaskRunNotices(notify), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  const show = (runId: string, status: string, step: object = {}) => {
    const run = { slug: 't', runId, status, orchestratorSessionId: 's', nodes: [{ id: 'a', ...step }] };
    store.set(taskRunsAtom, { t: run as never });
  };
  // Nothing is known under the slug yet, so even a completed run counts as found there and gives
  // no notice.
  show('r1', 'completed');
  show('r2', 'running');
  show('r2', 'paused', { awaitingApproval: true });
  // Another attempt of the same wait: the expected list has one 'Approval needed' for both.
  show('r2', 'paused', { awaitingApproval: true, attempt: 2 });
  show('r2', 'failed');
  expect(notify.mock.calls.map(([{ name }, text]) => [name, text])).toEqual([
    ['Letter', 'Approval needed'],
    ['Letter', 'Failed'],
  ]);
  unmount();
});
