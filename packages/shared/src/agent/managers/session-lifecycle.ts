/*
 * Records a session's progress and the reason for a stop, and supplies the texts that announce a
 * permission mode. Callers report each step of a turn; completed turns, first content,
 * deactivation and reset are passed on to onStateChange, while a message start or an abort reason
 * is only logged. The abort reason is kept apart from the state and waits until it is consumed or
 * the session is deactivated or reset.
 */
import type { AbortReason } from '../backend/abort-reason.ts';
import { PERMISSION_MODE_CONFIG, type PermissionMode } from '../../permissions/mode-types.ts';

interface SessionLifecycleState {
  sessionId: string;
  isActive: boolean;
  /** Completed turns. */
  messageCount: number;
  startedAt: number;
  lastActivityAt: number;
  hasReceivedContent: boolean;
}

interface SessionLifecycleConfig {
  sessionId: string;
  onStateChange?: (state: SessionLifecycleState) => void;
  onDebug?: (message: string) => void;
}

const freshState = (sessionId: string): SessionLifecycleState => {
  // One reading of the clock for both times, so a fresh session has equal start and last activity.
  const now = Date.now();
  return { sessionId, isActive: true, messageCount: 0, startedAt: now, lastActivityAt: now, hasReceivedContent: false };
};

/** Keeps book of one session's activity and of why its turn was stopped. */
export class SessionLifecycleManager {
  readonly #config: SessionLifecycleConfig;
  #state: SessionLifecycleState;
  #abortReason: AbortReason | null = null;

  constructor(config: SessionLifecycleConfig) {
    this.#config = config;
    this.#state = freshState(config.sessionId);
  }

  getState(): SessionLifecycleState {
    // The fields are all plain values, so a shallow copy is enough to keep callers from changing
    // the state.
    return { ...this.#state };
  }

  getSessionId(): string {
    return this.#state.sessionId;
  }

  isFirstMessage(): boolean {
    return this.#state.messageCount === 0;
  }

  recordMessageStart(): void {
    // The count covers completed turns only, so the one now starting is one higher: the first is
    // logged as 1 while the count is still 0.
    this.#debug(`Message ${this.#state.messageCount + 1} started`);
    this.#state.lastActivityAt = Date.now();
  }

  recordMessageComplete(): void {
    this.#state.messageCount += 1;
    this.#state.lastActivityAt = Date.now();
    this.#debug(`Message ${this.#state.messageCount} completed`);
    this.#report();
  }

  recordContentReceived(): void {
    this.#state.lastActivityAt = Date.now();
    // Every piece of content moves the activity time, but only the first is reported. The flag
    // isn't cleared between turns, only by reset.
    if (this.#state.hasReceivedContent) return;
    this.#state.hasReceivedContent = true;
    this.#debug('First content received');
    this.#report();
  }

  /**
   * The latest reason wins. The one it replaces is returned, or null if none was waiting.
   */
  setAbortReason(reason: AbortReason): AbortReason | null {
    const previous = this.#abortReason;
    this.#abortReason = reason;
    this.#debug(`Abort reason set: ${reason}`);
    return previous;
  }

  /**
   * Hands the reason over once; a second call gives null. Since wasUserAbort and getAbortReason
   * read the same field, they have to be asked before this.
   */
  consumeAbortReason(): AbortReason | null {
    const reason = this.#abortReason;
    this.#abortReason = null;
    return reason;
  }

  getAbortReason(): AbortReason | null {
    return this.#abortReason;
  }

  wasUserAbort(): boolean {
    return this.#abortReason === 'user_stop';
  }

  /** Stopped before anything came, the backend's own session is too broken to resume. */
  shouldClearSessionOnAbort(): boolean {
    // The count is needed beside the flag because a turn can complete without any content having
    // been recorded. After either, the answer stays false until reset.
    return !this.#state.hasReceivedContent && this.#state.messageCount === 0;
  }

  /**
   * Counts and times stay readable afterwards. Only reset makes the session active again, and the
   * record methods don't check for it.
   */
  deactivate(): void {
    this.#state.isActive = false;
    this.#abortReason = null;
    this.#debug('Session deactivated');
    this.#report();
  }

  reset(): void {
    // Takes the id from the current state, so the session keeps it while its counts, times and
    // flags start over.
    this.#state = freshState(this.#state.sessionId);
    this.#abortReason = null;
    this.#debug('Session reset');
    this.#report();
  }

  #report(): void {
    // Listeners get a copy, so one that keeps or changes it doesn't affect the session.
    this.#config.onStateChange?.(this.getState());
  }

  #debug(message: string): void {
    this.#config.onDebug?.(`[SessionLifecycle] ${message}`);
  }
}

export const createSessionLifecycleManager = (config: SessionLifecycleConfig) => new SessionLifecycleManager(config);

type ModeTexts = Record<PermissionMode, string>;
/**
 * Called while the module loads, so the texts below hold the display names as they were then.
 */
const names = (mode: PermissionMode) => PERMISSION_MODE_CONFIG[mode].displayName;

export const PERMISSION_MODE_MESSAGES: ModeTexts = {
  safe: `${names('safe')} mode active. Read-only exploration enabled.`,
  ask: `${names('ask')} mode active. Prompts for dangerous operations.`,
  'allow-all': `${names('allow-all')} mode active. All operations permitted.`,
};

/**
 * These address the model and explain what to expect in the new mode; they don't block or permit
 * anything themselves.
 */
export const PERMISSION_MODE_PROMPTS: ModeTexts = {
  safe: `The user has switched to ${names('safe')} mode (read-only). You can read files, search, and explore the codebase, but write operations (Bash, Write, Edit, API calls) are blocked. Focus on understanding and explaining rather than making changes.`,
  ask: `The user has switched to ${names('ask')} mode. Most operations are allowed, but dangerous bash commands will prompt for user approval. You have access to write operations.`,
  'allow-all': `The user has switched to ${names('allow-all')} mode. All operations are permitted without prompts. Use with care.`,
};
