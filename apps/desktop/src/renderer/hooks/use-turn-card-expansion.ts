/*
 * Keeps the expanded turns and activity groups of each session in one stored record, and storage
 * is the source of what is shown. A change saves both sets of the session together, then raises a
 * counter that makes the hook read them back.
 */
import { useCallback, useMemo, useState } from 'react';
import { get, KEYS, set } from '../lib/storage.ts';

export const MAX_SESSIONS = 100;

interface StoredExpansion {
  turns: string[];
  groups: string[];
  lastAccessed: number;
}
type ExpansionStore = Record<string, StoredExpansion>;

const load = (): ExpansionStore => get<ExpansionStore>(KEYS.turnCardExpansion, {});

/** Keeps the sessions that were changed last; one with nothing expanded needs no entry. */
function save(sessionId: string, turns: ReadonlySet<string>, groups: ReadonlySet<string>): void {
  // Takes the session's old entry out first, so that saving two empty sets removes it from the
  // record.
  const { [sessionId]: _old, ...others } = load();
  const entry = { turns: [...turns], groups: [...groups], lastAccessed: Date.now() };
  const entries = Object.entries(turns.size + groups.size > 0 ? { ...others, [sessionId]: entry } : others);
  // Newest first, so the cut drops the sessions that were saved longest ago. Merely reading an
  // entry doesn't renew its time.
  const kept = entries.toSorted(([, a], [, b]) => b.lastAccessed - a.lastAccessed).slice(0, MAX_SESSIONS);
  set(KEYS.turnCardExpansion, Object.fromEntries(kept));
}

/** What the user opened in the turns of a session, remembered across sessions and restarts. */
export function useTurnCardExpansion(sessionId?: string) {
  const [changes, setChanges] = useState(0);
  // `changes` isn't used inside, but without it the memo would keep the entry from before the last
  // save. Without a session nothing is loaded and both sets are empty.
  const stored = useMemo(() => (sessionId ? load()[sessionId] : undefined), [sessionId, changes]);
  const expandedTurns = useMemo(() => new Set(stored?.turns), [stored]);
  const expandedActivityGroups = useMemo(() => new Set(stored?.groups), [stored]);

  const store = useCallback(
    (turns: ReadonlySet<string>, groups: ReadonlySet<string>) => {
      if (sessionId) save(sessionId, turns, groups);
      // Comes after the save, since the render it causes reads storage.
      setChanges((count) => count + 1);
    },
    [sessionId],
  );
  const toggleTurn = useCallback(
    (turnId: string, isExpanded: boolean) => {
      // A copy, because the current render still holds the memoised set.
      const turns = new Set(expandedTurns);
      if (isExpanded) turns.add(turnId);
      else turns.delete(turnId);
      store(turns, expandedActivityGroups);
    },
    [expandedTurns, expandedActivityGroups, store],
  );
  const setExpandedActivityGroups = useCallback(
    (groups: Set<string>) => store(expandedTurns, groups),
    [expandedTurns, store],
  );
  return { expandedTurns, toggleTurn, expandedActivityGroups, setExpandedActivityGroups };
}
