import { useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';

export type AppState = 'loading' | 'onboarding' | 'reauth' | 'ready';

type Connections = readonly { isAuthenticated: boolean }[];

/** One expired sign-in must not lock all chats. */
export async function decideAppState(connections: Connections): Promise<AppState> {
  // First, since the server may go to the network for the other answer.
  if (connections.some(({ isAuthenticated }) => isAuthenticated)) return 'ready';
  const state = await desktopApi()
    .getAuthState()
    .catch(() => undefined);
  if (state?.setupNeeds.isFullyConfigured) return 'ready';
  if (connections.length > 0) return 'reauth';
  // A server that can't be reached is no first start; the workspace says what is wrong, and catches up by itself. Its
  // window's own host may have answered.
  const { status } = await desktopApi().getTransportConnectionState();
  return state && status === 'connected' ? 'onboarding' : 'ready';
}

/** Decided again with each new list of connections, until the window holds the wizard or the user's work. */
export function useAppState(connections: Connections | undefined) {
  const [state, setState] = useState<AppState>('loading');
  const isSettled = state === 'ready' || state === 'onboarding';
  useEffect(() => {
    if (!connections || isSettled) return undefined;
    let isCurrent = true;
    void decideAppState(connections).then((decided) => isCurrent && setState(decided));
    return () => {
      isCurrent = false;
    };
  }, [connections, isSettled]);
  return { appState: state, finishOnboarding: () => setState('ready') };
}
