import { readFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { debug } from '../../../utils/debug.ts';
import { atomicWriteFile } from '../../../utils/disk/files.ts';
import type { TurnUsage } from '../../backend/events.ts';

const TOTALS = [
  'costUsd',
  'runInputTokens',
  'runOutputTokens',
  'runCacheReadTokens',
  'runCacheCreationTokens',
] as const;
type Totals = { [Name in (typeof TOTALS)[number]]?: number };

/** Where the last turn ended, and from where the process that served it had begun to count. */
type Entry = Totals & { processStart?: Totals };

const totalsOf = (known: Totals, fallback: Totals = {}): Totals =>
  Object.fromEntries(TOTALS.map((name) => [name, known[name] ?? fallback[name] ?? 0]));

const inputOf = (totals: Totals) =>
  (totals.runInputTokens ?? 0) + (totals.runCacheReadTokens ?? 0) + (totals.runCacheCreationTokens ?? 0);

const fileOf = (sessionPath: string) => join(sessionPath, 'meta', 'claude-usage.json');

/**
 * The SDK counts a conversation's cost from its beginning, also across restarts. The ledger remembers where the last
 * turn ended, so that each turn is told with its own.
 */
export class UsageLedger {
  readonly #path: string;
  readonly #parentPath: string | undefined;
  #previous: Entry | undefined;
  #isNewProcess = false;

  constructor(sessionPath: string, branchFromSessionPath?: string) {
    this.#path = fileOf(sessionPath);
    this.#parentPath = branchFromSessionPath && fileOf(branchFromSessionPath);
  }

  /** A conversation that starts from nothing. */
  startOver(): void {
    this.#previous = {};
  }

  noteNewProcess(): void {
    this.#isNewProcess = true;
  }

  /** `ownInput` is what the turn is known to have sent to the model, sub-agents aside. */
  takeTurn(usage: TurnUsage, ownInput: number): TurnUsage {
    const last = this.#previous ?? this.#load();
    const leavesRoom = (start: Totals | undefined) =>
      start !== undefined &&
      (usage.costUsd ?? 0) >= (start.costUsd ?? 0) &&
      (!this.#isNewProcess || inputOf(usage) - inputOf(start) >= ownInput);
    // A process writes its totals down only as it ends: after one that was killed, the next begins where that one did.
    const starts = this.#isNewProcess ? [last, last.processStart] : [last];
    // The count itself can start over, as after "/clear".
    const before = starts.find(leavesRoom) ?? {};
    const own = TOTALS.filter((name) => usage[name] !== undefined).map((name) => {
      const value = (usage[name] ?? 0) - (before[name] ?? 0);
      return [name, Math.max(0, value)];
    });
    const processStart = before === last && !this.#isNewProcess ? last.processStart : totalsOf(before);
    this.#isNewProcess = false;
    void this.#save({ ...totalsOf(usage, before), processStart });
    return { ...usage, ...(Object.fromEntries(own) as Totals) };
  }

  #load(): Entry {
    for (const path of [this.#path, this.#parentPath]) {
      try {
        if (path) return JSON.parse(readFileSync(path, 'utf8')) as Entry;
      } catch {
        // A conversation from before there was a ledger, or none yet.
      }
    }
    return {};
  }

  async #save(totals: Entry): Promise<void> {
    this.#previous = totals;
    try {
      // Not recursive: the session may have been deleted since, and its folder must not come back.
      await mkdir(dirname(this.#path)).catch(() => {});
      await atomicWriteFile(this.#path, JSON.stringify(totals));
    } catch (error) {
      debug('[ClaudeAgent] usage totals not saved:', error);
    }
  }
}
