import {
  getPermissionModeDiagnostics,
  hydratePreviousPermissionMode,
  setPermissionMode,
} from '@velto/shared/permissions/mode-manager';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { PermissionModeChangedBy, PermissionModeState } from '@velto/shared/protocol/sessions';
import type { SessionEngine } from '../engine.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

type Engine = Pick<SessionEngine, 'events' | 'history'>;

/** Windows outlive a restart of the server, and ignore a version that is older than the one they know. */
const FIRST_VERSION = Math.floor(Date.now() / 1000);

function readState(session: ManagedSession): PermissionModeState {
  const { permissionMode, previousPermissionMode, transitionDisplay, ...last } = getPermissionModeDiagnostics(
    session.id,
  );
  const changedBy = last.lastChangedBy as PermissionModeChangedBy;
  const modeVersion = FIRST_VERSION + last.modeVersion;
  const { lastChangedAt: changedAt } = last;
  return { permissionMode, previousPermissionMode, transitionDisplay, modeVersion, changedAt, changedBy };
}

/** Keeps the session record, the mode store that the agents ask, and the clients at one mode. */
export class PermissionModes {
  readonly #engine: Engine;

  constructor(engine: Engine) {
    this.#engine = engine;
  }

  /** Tells the store the mode of a session that was loaded or created. */
  restore(session: ManagedSession): void {
    setPermissionMode(session.id, session.permissionMode ?? 'ask', { changedBy: 'restore' });
    if (session.previousPermissionMode) hydratePreviousPermissionMode(session.id, session.previousPermissionMode);
  }

  set(session: ManagedSession, mode: PermissionMode): void {
    const managed = session.permissionMode ?? 'ask';
    const effective = readState(session).permissionMode;
    if (managed === mode && effective === mode) return;
    if (managed === mode) {
      const what = 'Permission mode drift detected on same-mode update; reconciling authoritative mode state';
      sessionLogger().warn(what, session.id);
    }
    // The store calls `changedByAgent` at once, which must find nothing to report.
    session.permissionMode = mode;
    if (effective !== mode) {
      setPermissionMode(session.id, mode, { changedBy: managed === mode ? 'restore' : 'user' });
    }
    session.agent?.setPermissionMode(mode);
    this.#announce(session);
    this.#engine.history.persist(session);
  }

  changedByAgent(session: ManagedSession, mode: PermissionMode): void {
    if ((session.permissionMode ?? 'ask') === mode) return;
    session.permissionMode = mode;
    sessionLogger().info(`Permission mode of session ${session.id} changed to ${mode}`);
    this.#announce(session);
    this.#engine.history.persist(session);
  }

  #announce(session: ManagedSession): void {
    const state = readState(session);
    session.previousPermissionMode = state.previousPermissionMode;
    const permissionMode = session.permissionMode ?? 'ask';
    this.#engine.events.emit(session, 'permission_mode_changed', { ...state, permissionMode });
  }

  /** The session record wins over a store that lost or never had its mode. */
  getState(session: ManagedSession): PermissionModeState {
    const { permissionMode, previousPermissionMode } = session;
    const hydrate = () => {
      const isMissing = previousPermissionMode && !readState(session).previousPermissionMode;
      if (isMissing) hydratePreviousPermissionMode(session.id, previousPermissionMode);
    };
    hydrate();
    if (permissionMode && readState(session).permissionMode !== permissionMode) {
      const what = 'Permission mode diagnostics mismatch, reconciling to managed session mode';
      sessionLogger().warn(what, session.id);
      setPermissionMode(session.id, permissionMode, { changedBy: 'restore' });
      hydrate();
    }
    const state = readState(session);
    session.previousPermissionMode = state.previousPermissionMode;
    return state;
  }
}
