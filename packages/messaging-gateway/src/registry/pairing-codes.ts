/*
 * Issues short-lived pairing codes and redeems each of them once, all in memory. Issuing is
 * limited per workspace and throws when the limit is passed, while the limit on a sender's
 * attempts is a separate question that the caller must ask before redeeming. Expired and too often
 * misguessed codes are swept out at each issue and each redemption, so no timer is needed.
 */
import { randomInt } from 'node:crypto';
import type { PlatformId } from '@velto/shared/protocol/messaging';
import { engineError } from '@velto/shared/i18n/say';
import type { PairingTarget } from '../inbound/pair-command.ts';

export const PAIRING_TTL_MS = 5 * 60_000;
export const PAIRING_RATE_LIMIT_PER_MINUTE = 10;
export const PAIR_CONSUME_RATE_PER_MINUTE = 5;
/** The limit for one sender is no bar to somebody with many accounts. */
export const MAX_WRONG_GUESSES = 100;
const WINDOW_MS = 60_000;

interface PairingEntry {
  target: PairingTarget;
  workspaceId: string;
  platform: PlatformId;
  code: string;
  expiresAt: number;
  wrongGuesses: number;
}

/** Allows each key so many attempts, counted from its first for a minute. */
class RateLimit {
  readonly #limit: number;
  readonly #windows = new Map<string, { start: number; count: number }>();

  constructor(limit: number) {
    this.#limit = limit;
  }

  attempt(key: string): boolean {
    const now = Date.now();
    // Ended windows of all keys are dropped here, which keeps the map from growing with every
    // sender ever seen and also restarts this key's own count.
    for (const [other, { start }] of this.#windows) {
      if (now - start > WINDOW_MS) this.#windows.delete(other);
    }
    const window = this.#windows.get(key) ?? { start: now, count: 0 };
    this.#windows.set(key, window);
    // With a limit of 5, the sixth attempt within the window is refused. Refused attempts are
    // counted too but do not move the start, so trying on does not prolong the wait.
    return ++window.count <= this.#limit;
  }
}

/** Six digits that the application shows and a chat sends back: good once, and for a few minutes. */
export class PairingCodeManager {
  readonly #issues = new RateLimit(PAIRING_RATE_LIMIT_PER_MINUTE);
  readonly #attempts = new RateLimit(PAIR_CONSUME_RATE_PER_MINUTE);
  #entries: PairingEntry[] = [];

  generate(workspaceId: string, platform: PlatformId, target: PairingTarget): { code: string; expiresAt: number } {
    if (!this.#issues.attempt(workspaceId)) {
      throw Object.assign(engineError('engine.messaging.tooManyCodes'), { code: 'RATE_LIMIT' });
    }
    // Sweeping first means the new code has to differ from live codes only.
    this.#purge();
    const issued = { code: this.#drawUnusedCode(), expiresAt: Date.now() + PAIRING_TTL_MS };
    this.#entries.push({ ...issued, target, workspaceId, platform, wrongGuesses: 0 });
    return issued;
  }

  canConsume(workspaceId: string, platform: PlatformId, senderId: string): boolean {
    return this.#attempts.attempt(`${workspaceId}:${platform}:${senderId}`);
  }

  consume(workspaceId: string, platform: PlatformId, code: string): PairingTarget | undefined {
    this.#purge();
    // A code sent in another workspace or on another platform is not found, and stays valid where
    // it belongs.
    const candidates = this.#entries.filter(
      (entry) => entry.workspaceId === workspaceId && entry.platform === platform,
    );
    const found = candidates.find((entry) => entry.code === code);
    // A wrong code can't be assigned to one entry, so it counts against every open code of this
    // workspace and platform. At 100 the next sweep removes them.
    if (found) this.#entries = this.#entries.filter((entry) => entry !== found);
    else for (const entry of candidates) entry.wrongGuesses++;
    return found?.target;
  }

  clearWorkspace(workspaceId: string): void {
    this.#entries = this.#entries.filter((entry) => entry.workspaceId !== workspaceId);
  }

  #drawUnusedCode(): string {
    // Padding keeps leading zeros: 42 becomes "000042". The code is drawn anew if any workspace
    // has it open.
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    return this.#entries.some((entry) => entry.code === code) ? this.#drawUnusedCode() : code;
  }

  #purge(): void {
    const now = Date.now();
    // A code still works in the very millisecond it expires, and with 99 wrong guesses behind it.
    this.#entries = this.#entries.filter((entry) => entry.expiresAt >= now && entry.wrongGuesses < MAX_WRONG_GUESSES);
  }
}
