/*
 * Keeps one immutable mode record per session in memory and turns it into diagnostics and the
 * state block that the model reads. A change goes through the shared manager, which stores a new
 * record with a higher version and then calls the session's listeners synchronously. The version
 * also tracks whether the model has been told of a change by the user: formatting the block can
 * mark the current version as consumed. On restore, the mode has to be initialized before the
 * previous mode is hydrated, since a mode change drops or overwrites the previous mode.
 */
import { debug } from '../utils/debug.ts';
import {
  PERMISSION_MODE_CONFIG,
  PERMISSION_MODE_ORDER,
  PERMISSION_MODE_TO_CANONICAL,
  type PermissionMode,
} from './mode-types.ts';

/** Replaced whole on every change, so a reader that kept an older record never sees it move. */
export interface ModeState {
  readonly sessionId: string;
  readonly permissionMode: PermissionMode;
  /**
   * Absent until a real transition or a hydration sets it; readers then show the origin as
   * "Unknown".
   */
  readonly previousPermissionMode?: PermissionMode;
  /** 0 means never changed. */
  readonly modeVersion: number;
  readonly lastChangedAt: string;
  readonly lastChangedBy: string;
  /**
   * Compared with `modeVersion` and never reset: the next change raises the version, and so a new
   * signal becomes pending by itself.
   */
  readonly lastUserSignalConsumedModeVersion?: number;
}

interface ModeChangeMetadata {
  changedBy?: string;
  changedAt?: string;
}

interface ModeCallbacks {
  onStateChange?: (state: ModeState) => void;
}

interface PermissionModeDiagnostics {
  permissionMode: PermissionMode;
  previousPermissionMode?: PermissionMode;
  transitionDisplay?: string;
  modeVersion: number;
  lastChangedAt: string;
  lastChangedBy: string;
  /** The user changed the mode by hand and the model has not been told yet. */
  userModeSignalPending: boolean;
}

const displayName = (mode: PermissionMode) => PERMISSION_MODE_CONFIG[mode].displayName;
/**
 * A change by the user to version 3 is pending while the consumed version is absent or 2, and
 * settled once it is 3. A later change by anyone else hides an unconsumed signal, because only the
 * last author counts.
 */
const isSignalPending = (state: ModeState) =>
  state.lastChangedBy === 'user' &&
  state.modeVersion > 0 &&
  state.lastUserSignalConsumedModeVersion !== state.modeVersion;

/** Holds every session's authoritative permission mode; it outlives the agents. */
export class ModeManager {
  #states = new Map<string, ModeState>();
  /**
   * One set of callbacks per session: registering again replaces the earlier one, unlike
   * subscribers, which add up.
   */
  #callbacks = new Map<string, ModeCallbacks>();
  #subscribers = new Map<string, Set<() => void>>();

  /**
   * Stores the default record on first read, so that `lastChangedAt` stays the same between reads.
   * Reading a session after its cleanup therefore creates it anew, in 'ask' at version 0.
   */
  getState(sessionId: string): ModeState {
    const known = this.#states.get(sessionId);
    if (known) return known;
    const state: ModeState = {
      sessionId,
      permissionMode: 'ask',
      modeVersion: 0,
      lastChangedAt: new Date().toISOString(),
      lastChangedBy: 'system',
    };
    this.#states.set(sessionId, state);
    return state;
  }

  /**
   * Returns whether the mode changed. Setting the current mode again leaves the record as it is,
   * author and time included, and calls nobody; restoring a new session to 'ask' thus keeps
   * version 0 and the author 'system'.
   */
  setPermissionMode(sessionId: string, mode: PermissionMode, metadata: ModeChangeMetadata = {}): boolean {
    // The old previous mode is taken out here, because a first restore adds none and would
    // otherwise carry over a stale one.
    const { previousPermissionMode: _dropped, ...state } = this.getState(sessionId);
    if (state.permissionMode === mode) return false;
    const changedBy = metadata.changedBy ?? 'unknown';
    // A restored session never was in the default mode, so its first restore is no transition.
    const isFirstRestore = state.modeVersion === 0 && changedBy === 'restore';
    const next: ModeState = {
      ...state,
      ...(isFirstRestore ? {} : { previousPermissionMode: state.permissionMode }),
      permissionMode: mode,
      modeVersion: state.modeVersion + 1,
      lastChangedAt: metadata.changedAt ?? new Date().toISOString(),
      lastChangedBy: changedBy,
    };
    // Stored before anyone is notified, since subscribers get no argument and have to read the new
    // state themselves.
    this.#states.set(sessionId, next);
    debug(
      `[Mode] Set permission mode to ${mode} for session ${sessionId} (changedBy=${changedBy}, modeVersion=${next.modeVersion})`,
    );
    this.#callbacks.get(sessionId)?.onStateChange?.(next);
    for (const notify of this.#subscribers.get(sessionId) ?? []) notify();
    return true;
  }

  /**
   * Leaves version, author and time alone and notifies nobody, because it completes the history
   * and changes no mode.
   */
  setPreviousPermissionMode(sessionId: string, previousMode: PermissionMode): void {
    const state = this.getState(sessionId);
    if (state.previousPermissionMode === previousMode) return;
    this.#states.set(sessionId, { ...state, previousPermissionMode: previousMode });
  }

  consumeUserModeSignal(sessionId: string): void {
    const state = this.getState(sessionId);
    // Needs no check for version 0, because the author can only become 'user' together with a
    // raised version.
    if (state.lastChangedBy !== 'user' || state.lastUserSignalConsumedModeVersion === state.modeVersion) return;
    this.#states.set(sessionId, { ...state, lastUserSignalConsumedModeVersion: state.modeVersion });
  }

  registerCallbacks(sessionId: string, callbacks: ModeCallbacks): void {
    this.#callbacks.set(sessionId, callbacks);
  }

  unregisterCallbacks(sessionId: string): void {
    this.#callbacks.delete(sessionId);
  }

  cleanupSession(sessionId: string): void {
    this.#states.delete(sessionId);
    this.#callbacks.delete(sessionId);
    this.#subscribers.delete(sessionId);
  }

  subscribe(sessionId: string, callback: () => void): () => void {
    // A wrapper of its own, so that the same function subscribed twice is removed once.
    const entry = () => callback();
    const subscribers = this.#subscribers.get(sessionId) ?? new Set();
    this.#subscribers.set(sessionId, subscribers.add(entry));
    // Deletes from the set it was added to, not through the map, so a late call after
    // `cleanupSession` cannot touch subscribers that came afterwards.
    return () => void subscribers.delete(entry);
  }
}

export const modeManager = new ModeManager();

export const getModeState = (sessionId: string) => modeManager.getState(sessionId);
export const getPermissionMode = (sessionId: string) => modeManager.getState(sessionId).permissionMode;
export const getSessionState = (sessionId: string) => ({ permissionMode: getPermissionMode(sessionId) });
export const setPermissionMode = (sessionId: string, mode: PermissionMode, metadata?: ModeChangeMetadata) =>
  modeManager.setPermissionMode(sessionId, mode, metadata);
export const consumeUserModeSignal = (sessionId: string) => modeManager.consumeUserModeSignal(sessionId);
export const subscribeModeChanges = (sessionId: string, callback: () => void) =>
  modeManager.subscribe(sessionId, callback);
export const cleanupModeState = (sessionId: string) => modeManager.cleanupSession(sessionId);

/** Used on restore, so that the transition survives a restart. */
export const hydratePreviousPermissionMode = (sessionId: string, previousMode: PermissionMode) =>
  modeManager.setPreviousPermissionMode(sessionId, previousMode);

export function cyclePermissionMode(sessionId: string, enabledModes: readonly PermissionMode[] = []): PermissionMode {
  const order = enabledModes.length >= 2 ? enabledModes : PERMISSION_MODE_ORDER;
  // A mode outside the order has index -1 and so leads to the first entry.
  const next = order[(order.indexOf(getPermissionMode(sessionId)) + 1) % order.length] ?? 'ask';
  // Recorded as the user's change, so the next state block announces it to the model.
  setPermissionMode(sessionId, next, { changedBy: 'user' });
  return next;
}

/**
 * Only for a session at version 0 is this free of a transition. On one that has already changed, a
 * different mode is stored as a normal change from the current mode, with 'restore' as its author.
 */
export function initializeModeState(
  sessionId: string,
  initialMode?: PermissionMode | { permissionMode?: PermissionMode },
  callbacks?: ModeCallbacks,
): void {
  // Registered first, so that they see the initial change.
  if (callbacks) modeManager.registerCallbacks(sessionId, callbacks);
  const mode = typeof initialMode === 'string' ? initialMode : initialMode?.permissionMode;
  setPermissionMode(sessionId, mode ?? 'ask', { changedBy: 'restore' });
}

/**
 * Reads a single record, so all fields belong to the same version. The two transition fields come
 * together or not at all.
 */
export function getPermissionModeDiagnostics(sessionId: string): PermissionModeDiagnostics {
  const state = modeManager.getState(sessionId);
  const { permissionMode, previousPermissionMode, modeVersion, lastChangedAt, lastChangedBy } = state;
  return {
    permissionMode,
    ...(previousPermissionMode && {
      previousPermissionMode,
      transitionDisplay: `${displayName(previousPermissionMode)} -> ${displayName(permissionMode)}`,
    }),
    modeVersion,
    lastChangedAt,
    lastChangedBy,
    userModeSignalPending: isSignalPending(state),
  };
}

interface SessionStateOptions {
  plansFolderPath?: string;
  dataFolderPath?: string;
  consumeModeChangeUserSignal?: boolean;
}

/** The block that tells the model its session's mode before every turn. */
export function formatSessionState(sessionId: string, options: SessionStateOptions = {}): string {
  const mode = getPermissionModeDiagnostics(sessionId);
  const transition = mode.transitionDisplay ?? `Unknown -> ${displayName(mode.permissionMode)}`;
  const lines = [
    '<session_state>',
    `sessionId: ${sessionId}`,
    `permissionMode: ${PERMISSION_MODE_TO_CANONICAL[mode.permissionMode]}`,
    mode.transitionDisplay && `modeTransition: ${mode.transitionDisplay}`,
    `modeChangedBy: ${mode.lastChangedBy}`,
    `modeChangedAt: ${mode.lastChangedAt}`,
    `modeVersion: ${mode.modeVersion}`,
    `modeChangeSummary: Last mode change by ${mode.lastChangedBy} at ${mode.lastChangedAt} (${transition}, modeVersion=${mode.modeVersion})`,
    mode.userModeSignalPending &&
      'modeChangeUserSignal: The user changed mode manually. Apply this mode immediately for this turn.',
    options.plansFolderPath && `plansFolderPath: ${options.plansFolderPath}`,
    options.dataFolderPath && `dataFolderPath: ${options.dataFolderPath}`,
    '</session_state>',
  ];
  // `lines` was built from the diagnostics taken above, so the text returned now still holds the
  // signal, and the next call leaves it out.
  if (mode.userModeSignalPending && options.consumeModeChangeUserSignal) consumeUserModeSignal(sessionId);
  // Drops the lines whose condition gave undefined, false or an empty string, so optional entries
  // leave no blank line.
  return lines.filter(Boolean).join('\n');
}
