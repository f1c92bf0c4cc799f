export const BEAT_MS = 5000;
export const MAX_SILENT_BEATS = 12;

/**
 * Notices a server that has frozen over a prompt. A model or a command may rightly be silent for long, so the server
 * is asked for a sign of life. Beats are counted instead of time, which also passes while the machine sleeps.
 */
export class Watchdog {
  readonly #ping: () => void;
  readonly #onFrozen: () => void;
  readonly #prompts = new Set<string>();
  #idle: PromiseWithResolvers<void> | undefined;
  #timer: NodeJS.Timeout | undefined;
  #silentBeats = 0;

  constructor(ping: () => void, onFrozen: () => void) {
    this.#ping = ping;
    this.#onFrozen = onFrozen;
  }

  /** Resolves when no prompt runs any longer; absent while none does. */
  get work(): Promise<void> | undefined {
    return this.#idle?.promise;
  }

  notePrompt(id: string): void {
    this.#prompts.add(id);
    this.#idle ??= Promise.withResolvers();
    this.#timer ??= setInterval(() => this.#beat(), BEAT_MS);
  }

  noteSignOfLife(): void {
    this.#silentBeats = 0;
  }

  noteSettled(id: string | undefined): void {
    if (id) this.#prompts.delete(id);
    if (!id || this.#prompts.size === 0) this.stop();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#prompts.clear();
    this.#idle?.resolve();
    this.#timer = this.#idle = undefined;
  }

  #beat(): void {
    if (++this.#silentBeats > MAX_SILENT_BEATS) this.#onFrozen();
    else this.#ping();
  }
}
