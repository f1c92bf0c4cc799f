import { join } from 'node:path';
import type { AutomationHistoryEntry } from '../../protocol/automations.ts';
import { createLogger } from '../../utils/debug.ts';
import { atomicWriteFileSync } from '../../utils/disk/files.ts';
import { appendJsonLineSync, joinLines, readJsonLinesSync } from '../../utils/disk/json-lines.ts';
import { recordHistory } from './store.ts';

/** A run gets its history entry when it ends. Until then this file holds the entry for the case that it never does. */
const OPEN_RUNS_FILE = 'automations-open-runs.jsonl';

export const INTERRUPTED = 'Interrupted before it had finished.';

const log = createLogger('history-store');

export function openRun(root: string, entry: AutomationHistoryEntry): void {
  try {
    appendJsonLineSync(join(root, OPEN_RUNS_FILE), entry);
  } catch (error) {
    log.warn('[HistoryStore] Failed to note an open run:', error);
  }
}

export const closeRun = (root: string, sessionId: string): void =>
  void takeOpenRuns(root, (entry) => entry.sessionId === sessionId);

/** Writes down the runs that a quit or a crash cut off before `startedAt`. */
export function recordAbandonedRuns(root: string, startedAt: number): void {
  for (const entry of takeOpenRuns(root, ({ ts }) => ts < startedAt)) void recordHistory(root, entry);
}

function takeOpenRuns(root: string, isTaken: (entry: AutomationHistoryEntry) => boolean): AutomationHistoryEntry[] {
  const path = join(root, OPEN_RUNS_FILE);
  try {
    const entries = readJsonLinesSync(path) as unknown as AutomationHistoryEntry[];
    const kept = entries.filter((entry) => !isTaken(entry)).map((entry) => JSON.stringify(entry));
    if (kept.length < entries.length) atomicWriteFileSync(path, joinLines(kept));
    return entries.filter(isTaken);
  } catch (error) {
    log.warn('[HistoryStore] Failed to close an open run:', error);
    return [];
  }
}
