/*
 * Checks that replaceRemoteServer stores a new server just when the connection test succeeds and
 * the wanted workspace id, 'mine', is among those the server offers.
 */
import { expect, it, vi } from 'vitest';
import { replaceRemoteServer } from './use-workspace-creation.ts';

it.each([
  [{ ok: false, error: 'Refused' }, false],
  [{ ok: true, remoteWorkspaces: [{ id: 'another' }] }, false],
  [{ ok: true, remoteWorkspaces: [{ id: 'mine' }] }, true],
])('a server that answers %j replaces the old one: %s', async (answer, isStored) => {
  const updateWorkspaceRemoteServer = vi.fn(async () => ({ success: true }));
  vi.stubGlobal('desktopAPI', { testRemoteConnection: async () => answer, updateWorkspaceRemoteServer });
  // allSettled turns a rejection into a value, so one test body can check both outcomes.
  const [result] = await Promise.allSettled([
    replaceRemoteServer('w', { url: 'wss://new', token: 't', remoteWorkspaceId: 'mine' }),
  ]);
  expect(result.status).toBe(isStored ? 'fulfilled' : 'rejected');
  expect(updateWorkspaceRemoteServer).toHaveBeenCalledTimes(isStored ? 1 : 0);
});
