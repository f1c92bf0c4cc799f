import { useCallback, useEffect, useState } from 'react';
import { get, KEYS, set } from '../../lib/storage.ts';

export const MAX_SESSIONS = 100;

interface StoredExpansion {
  turns: string[];
  groups: string[];
  lastAccessed: number;
}
type ExpansionStore = Record<string, StoredExpansion>;

interface Expansion {
  sessionId?: string;
  turns: ReadonlySet<string>;
  groups: ReadonlySet<string>;
}

const readStore = (): ExpansionStore => get<ExpansionStore>(KEYS.turnCardExpansion, {});

function load(sessionId?: string): Expansion {
  const stored = sessionId ? readStore()[sessionId] : undefined;
  return { sessionId, turns: new Set(stored?.turns), groups: new Set(stored?.groups) };
}

/** Keeps the sessions that were opened or changed last; one with nothing expanded needs no entry. */
function save({ sessionId, turns, groups }: Expansion): void {
  if (!sessionId) return;
  const { [sessionId]: _old, ...others } = readStore();
  const entry = { turns: [...turns], groups: [...groups], lastAccessed: Date.now() };
  const entries = Object.entries(turns.size + groups.size > 0 ? { ...others, [sessionId]: entry } : others);
  const kept = entries.toSorted(([, a], [, b]) => b.lastAccessed - a.lastAccessed).slice(0, MAX_SESSIONS);
  set(KEYS.turnCardExpansion, Object.fromEntries(kept));
}

/** What the user opened in the turns of a session, remembered across sessions and restarts. */
export function useTurnCardExpansion(sessionId?: string) {
  const [expansion, setExpansion] = useState(() => load(sessionId));
  if (expansion.sessionId !== sessionId) setExpansion(load(sessionId));
  useEffect(() => {
    // A chat that is still being read must not be the next to be forgotten.
    if (sessionId && readStore()[sessionId]) save(load(sessionId));
  }, [sessionId]);

  const change = useCallback((update: (known: Expansion) => Partial<Expansion>) => {
    setExpansion((known) => {
      const next = { ...known, ...update(known) };
      save(next);
      return next;
    });
  }, []);
  const toggleTurn = useCallback(
    (turnId: string, isExpanded: boolean) =>
      change(({ turns }) => {
        const next = new Set(turns);
        if (isExpanded) next.add(turnId);
        else next.delete(turnId);
        return { turns: next };
      }),
    [change],
  );
  const setExpandedActivityGroups = useCallback((groups: Set<string>) => change(() => ({ groups })), [change]);
  return {
    expandedTurns: expansion.turns,
    toggleTurn,
    expandedActivityGroups: expansion.groups,
    setExpandedActivityGroups,
  };
}
