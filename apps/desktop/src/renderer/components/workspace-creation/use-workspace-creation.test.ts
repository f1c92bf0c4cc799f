/*
 * Covers two promises about changing workspaces. A server's address is stored only after the
 * server has answered and listed the workspace in question. And when a switch is declined because
 * of unsaved work, the message meant for after the reload appears in the window that stays, whose
 * list is brought up to date.
 */
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import { Provider } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepForm } from '../../lib/unsaved-forms.ts';
import { confirmSlot } from '../ui/confirm.ts';
import { useToastAfterReload, withToastAfterReload } from '../ui/toast-after-reload.ts';
import { toast } from '../ui/toaster.tsx';
import { useWindowWorkspace } from '../window/start/use-window-workspace.ts';
import { replaceRemoteServer } from './use-workspace-creation.ts';

// A refusal, a server without the workspace, and one that has it: only the last may be stored.
it.each([
  [{ ok: false, error: 'Refused' }, false],
  [{ ok: true, remoteWorkspaces: [{ id: 'another' }] }, false],
  [{ ok: true, remoteWorkspaces: [{ id: 'mine' }] }, true],
])('a server that answers %j replaces the old one: %s', async (answer, isStored) => {
  const updateWorkspaceRemoteServer = vi.fn(async () => ({ success: true }));
  vi.stubGlobal('desktopAPI', { testRemoteConnection: async () => answer, updateWorkspaceRemoteServer });
  // Turns a rejection into a value, so that one body can check all three cases.
  const [result] = await Promise.allSettled([
    replaceRemoteServer('w', { url: 'wss://new', token: 't', remoteWorkspaceId: 'mine' }),
  ]);
  expect(result.status).toBe(isStored ? 'fulfilled' : 'rejected');
  expect(updateWorkspaceRemoteServer).toHaveBeenCalledTimes(isStored ? 1 : 0);
});

it('whoever stays with something unsaved is told of the new workspace at once, and finds it in the list', async () => {
  const workspaces = [{ id: 'old' }];
  vi.stubGlobal('desktopAPI', {
    // A copy for each call, so the workspace pushed below can reach the hook only by its asking
    // again.
    getWorkspaces: async () => [...workspaces],
    getWindowWorkspace: async () => 'old',
    isThinClient: () => false,
    onWorkspacesChanged: () => () => undefined,
    onReconnected: () => () => undefined,
  });
  // Answers the question about leaving with no, so the window stays.
  vi.spyOn(confirmSlot, 'ask').mockResolvedValue(false);
  const told = vi.spyOn(toast, 'success');
  keepForm('a flow', {});
  onTestFinished(() => {
    cleanup();
    // Takes the unsaved form away again, so that it doesn't outlast this test.
    keepForm('a flow', undefined);
  });
  const { result } = renderHook(useWindowWorkspace, { wrapper: Provider });
  await waitFor(() => expect(result.current.state?.workspaceId).toBe('old'));
  workspaces.push({ id: 'new' });
  await act(() => withToastAfterReload('Created', () => result.current.select('new')));
  // Mounted after the message was shown, to prove that it isn't shown a second time.
  renderHook(useToastAfterReload);
  expect(told.mock.calls).toEqual([['Created']]);
  expect(result.current.state?.workspaces).toEqual(workspaces);
});
