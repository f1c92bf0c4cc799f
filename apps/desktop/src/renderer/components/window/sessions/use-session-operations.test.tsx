/*
 * Calls the operations that `useSessionOperations` returns, with `desktopAPI` stubbed, and checks
 * both sides of the result: what the server was asked and what the user or the jotai store is left
 * with. Where the store matters, a fresh one goes in through a `Provider` and is read directly
 * afterwards, so the cases share no chats, options or requests.
 */
import { cleanup, renderHook, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import {
  addPermissionRequestAtom,
  pendingPermissionsAtom,
  sessionOptionsAtom,
} from '../../../atoms/sessions/session-requests.ts';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import * as reporter from '../../../lib/error-reporter.ts';
import * as questions from '../../ui/confirm.ts';
import { toast } from '../../ui/toaster.tsx';
import { useSessionOperations } from './use-session-operations.ts';

// Testing Library cleans up by itself only where it finds a global `afterEach`, so the hooks are
// unmounted explicitly.
afterEach(cleanup);

// The columns are the chat's entry in the list, whether it has a draft, and whether it goes
// without a yes. Both are needed to skip the question: an entry that counts 0 messages and no
// draft.
it.each([
  ['that is listed as empty', { messageCount: 0 }, false, true],
  ['in which something is being written', { messageCount: 0 }, true, false],
  ['whose first answer failed', { messageCount: 1 }, false, false],
  ['that the list lacks', undefined, false, false],
])('a chat %s (%j, a draft: %s) is deleted without a yes: %s', async (_what, fields, hasDraft, isDeleted) => {
  const deleteSession = vi.fn(async () => undefined);
  vi.stubGlobal('desktopAPI', { deleteSession });
  // The question is answered with no, so `onDeleteSession` can give true only if it never asked.
  vi.spyOn(questions, 'confirm').mockResolvedValue(false);
  const store = createStore();
  // Without fields the list stays empty, and the operation finds no entry for 's'.
  if (fields) store.set(sessionMetaMapAtom, new Map([['s', { id: 's', workspaceId: 'w', ...fields }]]));
  const { result } = renderHook(() => useSessionOperations('w', 'slug', () => hasDraft), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  expect(await result.current.onDeleteSession('s')).toBe(isDeleted);
  expect(deleteSession).toHaveBeenCalledTimes(Number(isDeleted));
});

it('a mention that the composer has named already is not named again', async () => {
  const sendMessage = vi.fn(async () => undefined);
  vi.stubGlobal('desktopAPI', { sendMessage, isChannelAvailable: () => true });
  const { result } = renderHook(() => useSessionOperations('w', 'slug', Boolean));
  // `[file:a.ts]` fills the positions 0 to 11, so the second mention starts at 12. Both are found
  // in the text, but the one at 0 is dropped because this badge already starts there.
  const own = { type: 'file', label: 'Notes', rawText: '[file:a.ts]', start: 0, end: 11 } as const;
  await result.current.onSendMessage('s', '[file:a.ts] [file:b.ts]', undefined, undefined, [own]);
  const badges = [own, expect.objectContaining({ label: 'b.ts' })];
  expect(sendMessage.mock.lastCall).toContainEqual(expect.objectContaining({ badges }));
});

it('a mode that the server never got is not shown as the chat’s', async () => {
  const fail = () => Promise.reject(new Error('Not connected'));
  // The question for the server's mode fails as well, so the old mode must come back from what the
  // window remembered.
  vi.stubGlobal('desktopAPI', { sessionCommand: fail, getSessionPermissionModeState: fail });
  vi.spyOn(reporter, 'reportError').mockReturnValue();
  const store = createStore();
  store.set(sessionOptionsAtom, new Map([['s', { permissionMode: 'allow-all', thinkingLevel: 'low' }]]));
  const { result } = renderHook(() => useSessionOperations('w', 'slug', Boolean), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  const shownMode = () => store.get(sessionOptionsAtom).get('s')?.permissionMode;
  result.current.onSessionOptionsChange('s', { permissionMode: 'safe' });
  // The rejection is handled only after this synchronous code, so the new mode can still be seen
  // here.
  expect(shownMode()).toBe('safe');
  await waitFor(() => expect(shownMode()).toBe('allow-all'));
});

// The columns after the server's answer are whether the request still waits in the store and how
// many notices the user gets. Only the rejected call leaves the request there.
it.each([
  ['that is taken', async () => true, false, 0],
  ['that comes too late is told of', async () => false, false, 1],
  ['that never reached the server leaves its question', () => Promise.reject(new Error('Not connected')), true, 1],
])('a yes %s', async (_what, respondToPermission, isAsked, notices) => {
  const tell = vi.spyOn(toast, 'error').mockReturnValue('');
  vi.stubGlobal('desktopAPI', { respondToPermission });
  vi.spyOn(reporter, 'reportError').mockReturnValue();
  const store = createStore();
  store.set(addPermissionRequestAtom, 's', {
    requestId: 'r',
    sessionId: 's',
    toolName: 'Bash',
    command: 'ls',
    description: '',
  });
  const { result } = renderHook(() => useSessionOperations('w', 'slug', Boolean), {
    wrapper: ({ children }) => <Provider store={store}>{children}</Provider>,
  });
  await result.current.onRespondToPermission('s', 'r', true, false);
  expect([store.get(pendingPermissionsAtom).has('s'), tell.mock.calls.length]).toEqual([isAsked, notices]);
});
