import { say } from '../../i18n/say.ts';
import type { AutomationHistoryEntry } from '../../protocol/automations.ts';
import { createLogger } from '../../utils/debug.ts';
import { atomicWriteFile } from '../../utils/disk/files.ts';
import { appendJsonLineSync, joinLines, readJsonLinesSync } from '../../utils/disk/json-lines.ts';
import { createKeyedMutex } from '../../utils/keyed-mutex.ts';
import { logPlaceOf } from '../../workspaces/git-ignore.ts';
import { placeOf } from '../../workspaces/places.ts';
import { recordHistory, tellHistoryGrew } from './store.ts';

/** A run gets its history entry when it ends. Until then this file holds the entry for the case that it never does. */
const OPEN_RUNS_FILE = 'automations-open-runs.jsonl';

export const INTERRUPTED = say('engine.automation.interrupted');

const log = createLogger('history-store');
const inTurn = createKeyedMutex();

/** By workspace, what this process works on. The file can also hold what another has left. */
const open = new Map<string, Set<AutomationHistoryEntry>>();

/** Oldest first. */
export const listOpenRuns = (root: string): AutomationHistoryEntry[] => [...(open.get(root) ?? [])];

/** Gives what notes the run's end. Never fails, like all here. */
export function openRun(root: string, entry: AutomationHistoryEntry): () => Promise<void> {
  const line = JSON.stringify(entry);
  const runs = open.get(root) ?? new Set();
  open.set(root, runs.add(entry));
  tellHistoryGrew(root);
  void changeFile(root, async () => appendJsonLineSync(logPlaceOf(root, OPEN_RUNS_FILE), entry));
  return async () => {
    runs.delete(entry);
    await takeOpenRuns(root, (other) => JSON.stringify(other) === line);
  };
}

/** Writes down the runs that a quit or a crash cut off before `startedAt`. */
export async function recordAbandonedRuns(root: string, startedAt: number): Promise<void> {
  const runs = open.get(root);
  for (const entry of runs ?? []) if (entry.ts < startedAt) runs?.delete(entry);
  for (const entry of await takeOpenRuns(root, ({ ts }) => ts < startedAt)) await recordHistory(root, entry);
}

async function takeOpenRuns(root: string, isTaken: (entry: AutomationHistoryEntry) => boolean) {
  let taken: AutomationHistoryEntry[] = [];
  await changeFile(root, async (path) => {
    const entries = readJsonLinesSync(path) as unknown as AutomationHistoryEntry[];
    taken = entries.filter(isTaken);
    const kept = entries.filter((entry) => !isTaken(entry)).map((entry) => JSON.stringify(entry));
    if (taken.length > 0) await atomicWriteFile(path, joinLines(kept));
  });
  return taken;
}

async function changeFile(root: string, change: (path: string) => Promise<void>): Promise<void> {
  const path = placeOf(root, OPEN_RUNS_FILE);
  try {
    await inTurn(path, () => change(path));
  } catch (error) {
    log.warn('[HistoryStore] The open runs could not be changed:', error);
  }
}
