import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { useEffect, useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';

const DEBOUNCE_MS = 300;

/** A good connection shows at once; a change for the worse only when it lasts, so that a blink goes unseen. */
export function useTransportConnectionState(): TransportConnectionState | null {
  const [state, setState] = useState<TransportConnectionState | null>(null);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    desktopApi()
      .getTransportConnectionState?.()
      // What the subscription has told meanwhile is newer.
      .then((first) => setState((known) => known ?? first))
      .catch(() => undefined);
    const unsubscribe = desktopApi().onTransportConnectionStateChanged?.((next) => {
      clearTimeout(timer);
      if (next.status === 'connected') setState(next);
      else timer = setTimeout(() => setState(next), DEBOUNCE_MS);
    });
    return () => {
      clearTimeout(timer);
      unsubscribe?.();
    };
  }, []);
  return state;
}

/** The host that works for this window, and keeps what is entered, where the workspace lives on a server. */
export function useRemoteHost(): string | undefined {
  const state = useTransportConnectionState();
  return state?.mode === 'remote' ? URL.parse(state.url)?.host : undefined;
}

/** Why the window's own workspace counts as disconnected, if it does. */
export function getLinkProblemKey(link: TransportConnectionState | null): string | undefined {
  if (link?.mode !== 'remote' || ['connected', 'connecting', 'idle'].includes(link.status)) return undefined;
  const kind = link.lastError?.kind;
  if (kind === 'auth') return 'toast.authenticationFailed';
  return kind === 'timeout' || kind === 'network' ? 'toast.serverUnreachable' : 'toast.disconnected';
}
