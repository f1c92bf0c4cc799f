import { expect, it, vi } from 'vitest';
import { findWindowWorkspace } from './find-workspace.ts';

it.each([
  ['a', 'a', []],
  // Of a list on this machine, while the window talks to the server of another one.
  ['of another server', 'a', ['a']],
  [null, 'a', ['a']],
])('a window of the workspace %s shows %s and tells the server', async (named, workspaceId, told) => {
  const switchWorkspace = vi.fn<(id: string) => Promise<void>>();
  const getWorkspaces = async () => [{ id: 'a' }, { id: 'b' }];
  vi.stubGlobal('desktopAPI', { getWorkspaces, getWindowWorkspace: async () => named, switchWorkspace });
  expect(await findWindowWorkspace()).toMatchObject({ workspaceId });
  expect(switchWorkspace.mock.calls.flat()).toEqual(told);
});
