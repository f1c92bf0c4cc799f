import { readFileSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { debug } from '../../../utils/debug.ts';
import type { TurnUsage } from '../../backend/events.ts';

const TOTALS = [
  'costUsd',
  'runInputTokens',
  'runOutputTokens',
  'runCacheReadTokens',
  'runCacheCreationTokens',
] as const;
type Totals = { [Name in (typeof TOTALS)[number]]?: number };

const fileOf = (sessionPath: string) => join(sessionPath, 'meta', 'claude-usage.json');

/**
 * The SDK counts a conversation's cost from its beginning, also across restarts. The ledger remembers where the last
 * turn ended, so that each turn is told with its own.
 */
export class UsageLedger {
  readonly #path: string;
  readonly #parentPath: string | undefined;
  #previous: Totals | undefined;

  constructor(sessionPath: string, branchFromSessionPath?: string) {
    this.#path = fileOf(sessionPath);
    this.#parentPath = branchFromSessionPath && fileOf(branchFromSessionPath);
  }

  /** A conversation that starts from nothing. */
  startOver(): void {
    this.#previous = {};
  }

  takeTurn(usage: TurnUsage): TurnUsage {
    const before = this.#previous ?? this.#load();
    // The count itself can start over, as after "/clear".
    const isContinued = (usage.costUsd ?? 0) >= (before.costUsd ?? 0);
    const own = TOTALS.filter((name) => usage[name] !== undefined).map((name) => {
      const value = (usage[name] ?? 0) - (isContinued ? (before[name] ?? 0) : 0);
      return [name, Math.max(0, value)];
    });
    void this.#save(Object.fromEntries(TOTALS.map((name) => [name, usage[name] ?? before[name] ?? 0])));
    return { ...usage, ...(Object.fromEntries(own) as Totals) };
  }

  #load(): Totals {
    for (const path of [this.#path, this.#parentPath]) {
      try {
        if (path) return JSON.parse(readFileSync(path, 'utf8')) as Totals;
      } catch {
        // A conversation from before there was a ledger, or none yet.
      }
    }
    return {};
  }

  async #save(totals: Totals): Promise<void> {
    this.#previous = totals;
    try {
      // Not recursive: the session may have been deleted since, and its folder must not come back.
      await mkdir(dirname(this.#path)).catch(() => {});
      await writeFile(this.#path, JSON.stringify(totals));
    } catch (error) {
      debug('[ClaudeAgent] usage totals not saved:', error);
    }
  }
}
