import {
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '@velto/shared/permissions/mode-manager';
import type { PermissionModeChangedBy, PermissionModeState } from '@velto/shared/protocol/sessions';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** Windows outlive a restart of the server, and ignore a version that is older than the one they know. */
const FIRST_VERSION = Math.floor(Date.now() / 1000);

/** As the store has it that the agents ask. */
export function readMode(session: ManagedSession): PermissionModeState {
  const { permissionMode, previousPermissionMode, transitionDisplay, ...last } = getPermissionModeDiagnostics(
    session.id,
  );
  const changedBy = last.lastChangedBy as PermissionModeChangedBy;
  const modeVersion = FIRST_VERSION + last.modeVersion;
  const { lastChangedAt: changedAt } = last;
  return { permissionMode, previousPermissionMode, transitionDisplay, modeVersion, changedAt, changedBy };
}

/** Tells the store the mode of a session that was loaded or created. */
export function restoreMode({ id, permissionMode = 'ask', previousPermissionMode }: ManagedSession): void {
  setPermissionMode(id, permissionMode, { changedBy: 'restore' });
  if (previousPermissionMode) hydratePreviousPermissionMode(id, previousPermissionMode);
}

/** The session record wins over a store that lost or never had its mode. */
export function reconcileMode(session: ManagedSession): PermissionModeState {
  const { permissionMode, previousPermissionMode } = session;
  const hydrate = () => {
    const isMissing = previousPermissionMode && !readMode(session).previousPermissionMode;
    if (isMissing) hydratePreviousPermissionMode(session.id, previousPermissionMode);
  };
  hydrate();
  if (permissionMode && readMode(session).permissionMode !== permissionMode) {
    const what = 'Permission mode diagnostics mismatch, reconciling to managed session mode';
    sessionLogger().warn(what, session.id);
    setPermissionMode(session.id, permissionMode, { changedBy: 'restore' });
    hydrate();
  }
  const state = readMode(session);
  session.previousPermissionMode = state.previousPermissionMode;
  return state;
}
