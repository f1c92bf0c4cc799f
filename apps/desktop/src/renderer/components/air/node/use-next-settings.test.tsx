import { act, cleanup, renderHook } from '@testing-library/react';
import type { AirBlock } from '@velto/shared/air/spec';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import { AirActionsContext, type AirActions } from '../air-context.ts';
import { block } from '../state/canvas-fixture.ts';
import { useNextSettings } from './use-next-settings.ts';

afterEach(() => {
  cleanup();
  localStorage.clear();
});

it.each<[string, Partial<AirBlock>, number]>([
  ['changes a message that is yet to be sent', { prompt: '' }, 1],
  ['leaves a message that was sent as it is', { status: 'done' }, 0],
])('a connector that is switched off for the next message %s', (_what, fields, edits) => {
  const updateBlock = vi.fn();
  const store = createStore();
  const last = block('a', { sources: ['mail'], ...fields });
  const { result } = renderHook(() => useNextSettings('chat', last), {
    wrapper: ({ children }) => (
      <Provider store={store}>
        <AirActionsContext value={{ updateBlock } as unknown as AirActions}>{children}</AirActionsContext>
      </Provider>
    ),
  });
  act(() => result.current[1]({ sources: [] }));
  expect(updateBlock).toHaveBeenCalledTimes(edits);
  expect(result.current[0].sources).toEqual(edits ? ['mail'] : []);
});
