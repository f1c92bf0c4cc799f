/*
 * Mounts the hook for one session in a store of its own, with the desktop API stubbed, and waits
 * for the message to appear. Session recovery then runs on the same store, and the message must be
 * there afterwards too.
 */
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import type { ReactNode } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { addSessionAtom, sessionAtomFamily } from '../atoms/sessions/sessions.ts';
import { createSessionRecovery } from '../lib/sessions/session-recovery.ts';
import { useLoadedMessages } from './use-loaded-messages.ts';

it('a chat outside the panels still shows its messages after an outage', async () => {
  const chat = { id: 's', workspaceId: 'w', workspaceName: '', lastMessageAt: 0, isProcessing: false, messages: [] };
  const messages = [{ id: 'm', role: 'user', content: 'Hello', timestamp: 1 }];
  vi.stubGlobal('desktopAPI', {
    // This answer holds an empty `messages` array, so the text that the test waits for has to come
    // from `getSessionMessages`.
    getSessions: async () => [chat],
    getSessionMessages: async () => ({ ...chat, messages }),
    getSessionPermissionModeState: async () => null,
    getActiveFlowRuns: async () => [],
  });
  onTestFinished(cleanup);
  const store = createStore();
  store.set(addSessionAtom, chat);
  const shown = () => store.get(sessionAtomFamily('s'))?.messages;
  const wrapper = ({ children }: { children: ReactNode }) => <Provider store={store}>{children}</Provider>;
  // The hook stays mounted through the recovery, since its effect loads again once the id has left
  // the loaded set.
  renderHook(() => useLoadedMessages('s'), { wrapper });
  await waitFor(() => expect(shown()).toEqual(messages));
  await createSessionRecovery(store).onConnected(true);
  await waitFor(() => expect(shown()).toEqual(messages));
});
