import { expect, it, vi } from 'vitest';
import { decideAppState } from './app-state.ts';
import { findWindowWorkspace } from './find-workspace.ts';

it.each([
  ['a', 'a', 'local', 'a', []],
  // After a step back from a switch.
  ['b', 'a', 'local', 'b', ['b']],
  ['', 'b', 'local', 'b', []],
  ['', null, 'local', 'a', ['a']],
  ['of this machine', 'of this machine', 'remote', null, []],
  ['of this machine', 'b', 'remote', 'b', []],
])('addressed as "%s" and served as %s on a %s link, a window shows %s', async (named, served, mode, shown, told) => {
  const switchWorkspace = vi.fn<(id: string) => Promise<void>>();
  vi.stubGlobal('location', { search: `?workspaceId=${named}` });
  vi.stubGlobal('desktopAPI', {
    getWorkspaces: async () => [{ id: 'a' }, { id: 'b' }],
    getWindowWorkspace: async () => served,
    getTransportConnectionState: async () => ({ mode }),
    switchWorkspace,
  });
  expect(await findWindowWorkspace()).toMatchObject({ workspaceId: shown });
  expect(switchWorkspace.mock.calls.flat()).toEqual(told);
});

it.each([
  [[], false, 'onboarding'],
  // "Set up later".
  [[], true, 'ready'],
  [[false, false], false, 'reauth'],
  [[false, true], false, 'ready'],
])(
  'with connections signed in as %j and a finished set-up of %s, it begins in "%s"',
  async (signedIn, isDone, state) => {
    vi.stubGlobal('desktopAPI', {
      getAuthState: async () => ({ setupNeeds: { isFullyConfigured: isDone } }),
      getTransportConnectionState: async () => ({ status: 'connected' }),
    });
    expect(await decideAppState(signedIn.map((isAuthenticated) => ({ isAuthenticated })))).toBe(state);
  },
);
