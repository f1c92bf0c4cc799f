/*
 * Checks where a changed setting of a chat ends up: in the block while its message is unsent, or
 * in the stored choices for the next message once it was sent. A second test switches between a
 * workspace and its copy and expects choices and draft ids to be kept apart, though the chat id is
 * the same.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import type { AirBlock } from '@velto/shared/air/spec';
import type { Workspace } from '@velto/shared/config/types';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import { showCardsOf } from '../../../atoms/air.ts';
import { AirActionsContext, type AirActions } from '../air-context.ts';
import { block } from '../state/canvas-fixture.ts';
import { draftIdOf } from './node-input.ts';
import { useNextSettings } from './use-next-settings.ts';

// The shown workspace and localStorage outlive a render, so both are reset for the next test.
afterEach(() => {
  cleanup();
  showCardsOf(null);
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
  // updateBlock is a mock and changes nothing, so an edit of the unsent block still reads
  // ['mail']. For the sent one the stored choice is laid over the block's own sources and reads
  // [].
  expect(result.current[0].sources).toEqual(edits ? ['mail'] : []);
});

// No Provider here: the renders share jotai's default store, so a choice made in one is seen by
// the next.
it('what is written and chosen for a chat stays out of the same chat in a copied workspace', () => {
  const read = () => {
    const { result } = renderHook(() => useNextSettings('chat', block('a', { status: 'done' })), {
      wrapper: ({ children }) => <AirActionsContext value={{} as AirActions}>{children}</AirActionsContext>,
    });
    return result.current;
  };
  // Taken before any switch, to be compared with the id that the same chat gets in the copy and
  // again in the original.
  const draftId = draftIdOf('chat');
  const [, choose] = read();
  act(() => choose({ permissionMode: 'allow-all' }));
  showCardsOf({ id: 'copy', isCopy: true } as Workspace);
  expect([read()[0].permissionMode, draftIdOf('chat') === draftId]).toEqual([undefined, false]);
  showCardsOf({ id: 'original' } as Workspace);
  expect([read()[0].permissionMode, draftIdOf('chat') === draftId]).toEqual(['allow-all', true]);
});
