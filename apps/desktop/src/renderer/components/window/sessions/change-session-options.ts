import type { SessionCommand } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import { changeSessionOptionsAtom, sessionOptionsAtom } from '../../../atoms/sessions/session-requests.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reconcilePermissionMode } from '../../../lib/sessions/permission-mode-sync.ts';
import { defaultSessionOptions, type SessionOptions } from '../../../lib/sessions/session-options.ts';
import { showFailure } from '../../ui/show-failure.ts';

/** Shown at once, and taken back if it fails: an agent must not seem held to a mode that it never got. */
export function changeSessionOptions(
  store: ReturnType<typeof createStore>,
  sessionId: string,
  { permissionMode: mode, thinkingLevel: level }: Partial<SessionOptions>,
): void {
  const shown = () => store.get(sessionOptionsAtom).get(sessionId) ?? defaultSessionOptions;
  const set = (name: keyof SessionOptions, value: string, command: SessionCommand) => {
    const before = shown()[name];
    store.set(changeSessionOptionsAtom, sessionId, { [name]: value });
    const takeBack = (error: unknown) => {
      showFailure(error);
      // The server holds to a level that it could not save.
      const isHeld = store.get(sessionAtomFamily(sessionId))?.thinkingLevel === value;
      if (shown()[name] === value && !isHeld) store.set(changeSessionOptionsAtom, sessionId, { [name]: before });
      reconcilePermissionMode(store, sessionId).catch(() => undefined);
    };
    desktopApi().sessionCommand(sessionId, command).catch(takeBack);
  };
  if (mode) set('permissionMode', mode, { type: 'setPermissionMode', mode });
  if (level) set('thinkingLevel', level, { type: 'setThinkingLevel', level });
}
