/*
 * A mode change comes from two directions. setMode pushes a mode to the record, the store and the
 * live agent, while modeChangedByAgent takes over a mode that was already set below and updates
 * the record alone. Both then announce the change and persist the session.
 */
import { setPermissionMode } from '@velto/shared/permissions/mode-manager';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { readMode } from '../records/permission-mode.ts';
import type { SessionRecords } from '../records/records.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/** Keeps the session record, the mode store that the agents ask, and the clients at one mode. */

export function setMode(engine: SessionRecords, session: ManagedSession, mode: PermissionMode): void {
  const managed = session.permissionMode ?? 'ask';
  const effective = readMode(session).permissionMode;
  if (managed === mode && effective === mode) return;
  if (managed === mode) {
    const what = 'Permission mode drift detected on same-mode update; reconciling authoritative mode state';
    sessionLogger().warn(what, session.id);
  }
  // The store calls `changedByAgent` at once, which must find nothing to report.
  session.permissionMode = mode;
  if (effective !== mode) {
    // When the record already held the mode, only the store had strayed, so the change counts as a
    // restore and not as the user's choice.
    setPermissionMode(session.id, mode, { changedBy: managed === mode ? 'restore' : 'user' });
  }
  session.agent?.setPermissionMode(mode);
  announce(engine, session);
  engine.history.persist(session);
}

export function modeChangedByAgent(engine: SessionRecords, session: ManagedSession, mode: PermissionMode): void {
  // A change that setMode started ends here, since the record already has the mode; otherwise
  // clients would be told twice.
  if ((session.permissionMode ?? 'ask') === mode) return;
  session.permissionMode = mode;
  sessionLogger().info(`Permission mode of session ${session.id} changed to ${mode}`);
  announce(engine, session);
  engine.history.persist(session);
}

function announce(engine: SessionRecords, session: ManagedSession): void {
  // Read after the change, so that the previous mode is the current one's real predecessor.
  const state = readMode(session);
  session.previousPermissionMode = state.previousPermissionMode;
  const permissionMode = session.permissionMode ?? 'ask';
  engine.events.emit(session, 'permission_mode_changed', { ...state, permissionMode });
}
