import { readFileSync } from 'node:fs';
import { createLogger } from '../../utils/debug.ts';
import { atomicWriteFile } from '../../utils/disk/files.ts';
import { appendJsonLineSync, joinLines, parseJsonLine, readJsonLinesSync } from '../../utils/disk/json-lines.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { placeOf } from '../../workspaces/places.ts';
import {
  AUTOMATION_HISTORY_MAX_ENTRIES,
  AUTOMATION_HISTORY_MAX_RUNS_PER_MATCHER,
  AUTOMATIONS_HISTORY_FILE,
} from '../constants.ts';
import { withMutex } from '../locks.ts';
import type { StoredHistoryEntry } from './entries.ts';

const log = createLogger('history-store');

const APPENDS_BETWEEN_COMPACTIONS = 1000;
const appendCounts = new Map<string, number>();

const listeners = new Set<(root: string) => void>();

/** Tells of each new entry and each run that begins, in any workspace. Answers the function that ends it. */
export function onHistoryAppended(listener: (root: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function tellHistoryGrew(root: string): void {
  for (const listener of listeners) listener(root);
}

const historyPath = (root: string) => placeOf(root, AUTOMATIONS_HISTORY_FILE);

/** By workspace, what the drive had no room for. Readers see it, and the next entry takes it along. */
const unwritten = new Map<string, StoredHistoryEntry[]>();

/** Never fails: an action has done what it did, whether or not that can be written down. */
export function recordHistory(root: string, entry: StoredHistoryEntry): Promise<void> {
  return withMutex(root, async () => {
    const entries = [...(unwritten.get(root) ?? []), entry].slice(-AUTOMATION_HISTORY_MAX_ENTRIES);
    unwritten.set(root, entries);
    try {
      const path = logPlaceOf(root, AUTOMATIONS_HISTORY_FILE);
      // A nearly full drive may have room for some of them.
      for (; entries[0]; entries.shift()) appendJsonLineSync(path, entries[0]);
    } catch (error) {
      log.warn('[Automations] Failed to write history:', error);
    }
    const count = ((appendCounts.get(root) ?? 0) + 1) % APPENDS_BETWEEN_COMPACTIONS;
    appendCounts.set(root, count);
    if (count === 0) await runCompaction(historyPath(root));
    tellHistoryGrew(root);
  });
}

/** Oldest first. */
export function readAutomationHistory(root: string): StoredHistoryEntry[] {
  return [...readWritten(root), ...(unwritten.get(root) ?? [])];
}

function readWritten(root: string): StoredHistoryEntry[] {
  try {
    const entries = readJsonLinesSync(historyPath(root)).filter(({ id }) => id && typeof id === 'string');
    return entries as unknown as StoredHistoryEntry[];
  } catch (error) {
    log.warn('[HistoryStore] Failed to read history:', error);
    return [];
  }
}

export const compactAutomationHistory = (root: string): Promise<void> =>
  withMutex(root, () => runCompaction(historyPath(root)));

async function runCompaction(path: string): Promise<void> {
  try {
    const compacted = compactEntries(readFileSync(path, 'utf8'));
    if (compacted === undefined) return;
    await atomicWriteFile(path, compacted);
    log.debug('[HistoryStore] Compacted history');
  } catch {
    // Mostly there is no history yet; otherwise it stays as long as it was.
  }
}

/** The newest lines of each automation; undefined when no line would go. */
export function compactEntries(
  content: string,
  maxPerMatcher = AUTOMATION_HISTORY_MAX_RUNS_PER_MATCHER,
  maxTotal = AUTOMATION_HISTORY_MAX_ENTRIES,
): string | undefined {
  const lines = content.trim().split('\n').filter(Boolean);
  const counts = new Map<unknown, number>();
  const newestFirst = lines.toReversed().filter((line) => {
    const entry = parseJsonLine(line);
    if (!entry) return false;
    const count = (counts.get(entry.id ?? '') ?? 0) + 1;
    counts.set(entry.id ?? '', count);
    return count <= maxPerMatcher;
  });
  const kept = newestFirst.slice(0, maxTotal).toReversed();
  return kept.length === lines.length ? undefined : joinLines(kept);
}
