/*
 * Checks the two decisions at a window's start against a stubbed desktopAPI: which workspace it
 * shows, and on which screen it begins.
 */
import { expect, it, vi } from 'vitest';
import { decideAppState } from './app-state.ts';
import { findWindowWorkspace } from './find-workspace.ts';

// The columns are the id in the address, the id the server has for the window, the thin client
// flag, the workspace shown and the ids the server is told.
it.each([
  ['a', 'a', false, 'a', []],
  // After a step back from a switch.
  ['b', 'a', false, 'b', ['b']],
  ['', 'b', false, 'b', []],
  ['', null, false, 'a', ['a']],
  ['of this machine', 'of this machine', true, null, []],
  ['of this machine', 'b', true, 'b', []],
])(
  'addressed as "%s" and served as %s (thin client: %s), a window shows %s',
  async (named, served, isThinClient, shown, told) => {
    const switchWorkspace = vi.fn<(id: string) => Promise<void>>();
    vi.stubGlobal('location', { search: `?workspaceId=${named}` });
    vi.stubGlobal('desktopAPI', {
      getWorkspaces: async () => [{ id: 'a' }, { id: 'b' }],
      getWindowWorkspace: async () => served,
      isThinClient: () => isThinClient,
      switchWorkspace,
    });
    expect(await findWindowWorkspace()).toMatchObject({ workspaceId: shown });
    // Flattened, the calls are a plain list of ids. It is empty when the server already had the
    // right workspace, or when a thin client has yet to choose.
    expect(switchWorkspace.mock.calls.flat()).toEqual(told);
  },
);

it.each([
  [[], false, 'onboarding'],
  // "Set up later".
  [[], true, 'ready'],
  [[false, false], false, 'reauth'],
  [[false, true], false, 'ready'],
])(
  'with connections signed in as %j and a finished set-up of %s, it begins in "%s"',
  async (signedIn, isDone, state) => {
    // The connection is up in each row, so an unfinished set-up without connections leads to the
    // wizard.
    vi.stubGlobal('desktopAPI', {
      getAuthState: async () => ({ setupNeeds: { isFullyConfigured: isDone } }),
      getTransportConnectionState: async () => ({ status: 'connected' }),
    });
    expect(await decideAppState(signedIn.map((isAuthenticated) => ({ isAuthenticated })))).toBe(state);
  },
);
