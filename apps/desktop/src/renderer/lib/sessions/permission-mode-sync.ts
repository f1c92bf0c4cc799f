import type { PermissionModeState } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import { changeSessionOptionsAtom, sessionOptionsAtom } from '../../atoms/session-requests.ts';
import { desktopApi } from '../desktop-api.ts';

type Store = ReturnType<typeof createStore>;

/** Takes over a mode that the server reports, unless the window has already seen a newer one. */
export function applyPermissionModeState(
  store: Store,
  sessionId: string,
  state: Pick<PermissionModeState, 'permissionMode' | 'modeVersion'>,
): void {
  const known = store.get(sessionOptionsAtom).get(sessionId)?.permissionModeVersion ?? -1;
  if (state.modeVersion < known) return;
  store.set(changeSessionOptionsAtom, sessionId, {
    permissionMode: state.permissionMode,
    permissionModeVersion: state.modeVersion,
  });
}

/** Asks the server which mode a session is in. */
export async function reconcilePermissionMode(store: Store, sessionId: string): Promise<void> {
  const state = await desktopApi().getSessionPermissionModeState(sessionId);
  if (state) applyPermissionModeState(store, sessionId, state);
}
