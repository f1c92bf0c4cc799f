import { renderHook } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { createStore, Provider } from 'jotai';
import { beforeAll, expect, it, vi } from 'vitest';
import { flowRunsAtom } from '../../atoms/entities/flows.ts';
import { useFlowRunCompletionNotices } from './use-flow-runs.ts';

beforeAll(() => void setupI18n());

it('calls a flow that has ended by its title, since all without Latin letters have much the same slug', () => {
  const store = createStore();
  const run = { slug: 'untitled-flow-2', title: '売上報告書', runId: 'r', status: 'completed', steps: [] };
  store.set(flowRunsAtom, { r: run as never });
  const notify = vi.fn();
  const { unmount } = renderHook(() => useFlowRunCompletionNotices(notify), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  expect(notify.mock.lastCall?.[0]).toContain('売上報告書');
  unmount();
});
