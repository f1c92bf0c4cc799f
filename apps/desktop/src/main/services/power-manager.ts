/*
 * Turns the setting and the number of running sessions into one request to the shell. A change to
 * either ends in `#update`, which calls the shell only when the outcome differs from what was last
 * asked for, so a second session starting beside the first changes nothing.
 */
import { getKeepAwakeWhileRunning } from '@velto/shared/config/settings';
import { mainLog } from '../logger/index.ts';
import type { Shell } from '../shell/types.ts';

/** Keeps the display awake exactly while the user wants that and a session is processing. */
export class PowerManager {
  readonly #shell: Pick<Shell, 'keepAwake'>;
  #isEnabled: boolean;
  #activeSessions = 0;
  #isAwake = false;

  constructor(shell: Pick<Shell, 'keepAwake'>, isEnabled: boolean = getKeepAwakeWhileRunning()) {
    this.#shell = shell;
    this.#isEnabled = isEnabled;
  }

  readonly onSessionStarted = (): void => {
    this.#activeSessions++;
    this.#update();
  };

  readonly onSessionStopped = (): void => {
    // A stop without a start leaves the count at 0, so the next start still brings it to 1.
    this.#activeSessions = Math.max(0, this.#activeSessions - 1);
    this.#update();
  };

  /** Storing the setting is up to the caller. */
  setKeepAwakeSetting(enabled: boolean): void {
    this.#isEnabled = enabled;
    this.#update();
  }

  dispose(): void {
    this.#activeSessions = 0;
    this.#update();
  }

  #update(): void {
    const wanted = this.#isEnabled && this.#activeSessions > 0;
    if (wanted === this.#isAwake) return;
    this.#isAwake = wanted;
    this.#shell.keepAwake(wanted);
    mainLog.info(`[power] Keeping the display awake: ${wanted} (${this.#activeSessions} sessions)`);
  }
}
