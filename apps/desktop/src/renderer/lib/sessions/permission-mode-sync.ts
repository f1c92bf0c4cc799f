import type { PermissionModeState } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import { changeSessionOptionsAtom, sessionOptionsAtom } from '../../atoms/sessions/session-requests.ts';
import { updateSessionAtom } from '../../atoms/sessions/sessions.ts';
import { desktopApi } from '../desktop-api.ts';
import { rendererLog } from '../diagnostics/logger.ts';

type Store = ReturnType<typeof createStore>;

/** Takes over a mode that the server reports, unless the window has already seen a newer one. */
export function applyPermissionModeState(
  store: Store,
  sessionId: string,
  state: Pick<PermissionModeState, 'permissionMode' | 'modeVersion'>,
  source: 'event' | 'reconcile' = 'event',
): void {
  const options = store.get(sessionOptionsAtom).get(sessionId);
  const known = options?.permissionModeVersion ?? -1;
  const record = { sessionId, source, known, received: state.modeVersion };
  if (state.modeVersion < known) return rendererLog.info('Ignored an older permission mode', record);
  if (state.modeVersion === known && state.permissionMode !== options?.permissionMode) {
    rendererLog.info('The same version names another permission mode', record);
  }
  store.set(changeSessionOptionsAtom, sessionId, {
    permissionMode: state.permissionMode,
    permissionModeVersion: state.modeVersion,
  });
  noteMode(store, sessionId, state);
}

/** Views choose chats by it, and branches and subtasks take it over. */
function noteMode(store: Store, sessionId: string, { permissionMode }: Pick<PermissionModeState, 'permissionMode'>) {
  store.set(updateSessionAtom, {
    sessionId,
    update: (session) =>
      session && session.permissionMode !== permissionMode ? { ...session, permissionMode } : session,
  });
}

/** Asks the server which mode a session is in. */
export async function reconcilePermissionMode(store: Store, sessionId: string): Promise<void> {
  const state = await desktopApi().getSessionPermissionModeState(sessionId);
  if (state) applyPermissionModeState(store, sessionId, state, 'reconcile');
}
