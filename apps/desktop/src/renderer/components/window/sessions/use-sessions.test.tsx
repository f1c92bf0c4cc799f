/*
 * Follows drafts through the loss of their chats: `useSessions` watches the list in a real store
 * with a real `DraftKeeper`, and only the text of a chat that its writer did not delete may come
 * back as a notice.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import type { Session } from '../../../../shared/types.ts';
import { addSessionAtom, refreshSessionsMetadataAtom } from '../../../atoms/sessions/sessions.ts';
import { DraftKeeper } from '../../../lib/drafts/draft-keeper.ts';
import { deleteChat } from '../../../lib/sessions/delete-chat.ts';
import { toast } from '../../ui/toaster.tsx';
import { useSessions } from './use-sessions.ts';

afterEach(cleanup);

it('what was written in a chat that went while the line was down is kept, unless its writer deleted it', async () => {
  const silent = () => () => {};
  vi.stubGlobal('desktopAPI', {
    onSessionEvent: silent,
    onReconnected: silent,
    onTransportConnectionStateChanged: silent,
    getSessions: async () => [],
    deleteSession: async () => undefined,
    setDraft: async () => null,
  });
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  const store = createStore();
  const drafts = new DraftKeeper();
  const { result } = renderHook(() => useSessions(drafts, vi.fn()), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  // The first load brings an empty list, so the chats are added only after it has ended.
  await waitFor(() => expect(result.current.isLoaded).toBe(true));
  for (const id of ['lost', 'deleted', 'empty']) {
    store.set(addSessionAtom, { id, name: id, workspaceId: 'w', messages: [] as Session['messages'] } as Session);
    drafts.setText(id, id === 'empty' ? '' : 'Half a thought');
  }
  await deleteChat('deleted');
  // An empty list from the server takes all three chats away at once, with no event for them.
  // 'lost' alone gives a notice: 'deleted' was deleted in this window, and 'empty' has no words to
  // keep.
  act(() => void store.set(refreshSessionsMetadataAtom, { sessions: [], loadedSessionIds: new Set<string>() }));
  expect(told.mock.calls.map(([, options]) => options?.description)).toEqual([
    expect.stringMatching(/Half a thought$/),
  ]);
  // The notice is mocked and never closes by itself, so its `onClose` is called by hand.
  told.mock.lastCall![1]!.onClose!();
  drafts.flush();
});
