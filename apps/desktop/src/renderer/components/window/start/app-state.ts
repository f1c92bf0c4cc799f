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
  return connections.length === 0 ? 'onboarding' : 'reauth';
}

/** Decided again with each new list of connections, until it is ready: then the window holds the user's work. */
export function useAppState(connections: Connections | undefined): AppState {
  const [state, setState] = useState<AppState>('loading');
  const isReady = state === 'ready';
  useEffect(() => {
    if (!connections || isReady) return undefined;
    let isCurrent = true;
    void decideAppState(connections).then((decided) => isCurrent && setState(decided));
    return () => {
      isCurrent = false;
    };
  }, [connections, isReady]);
  return state;
}
