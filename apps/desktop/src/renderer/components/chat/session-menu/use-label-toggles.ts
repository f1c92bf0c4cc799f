/*
 * Shows label changes before the server confirms them: a toggle computes a whole new list, draws
 * it at once and saves it. The stored list takes over again when it matches or when the newest
 * save settles.
 */
import { extractLabelId, toggleLabelInList } from '@velto/shared/labels/tree';
import { useRef, useState } from 'react';
import { isSameList } from '@velto/shared/utils/same';

interface Sent {
  sessionId: string;
  entries: string[];
}

/** Taps may be faster than the server's echo: each builds on the last, and an older echo undoes nothing. */
export function useLabelToggles(
  sessionId: string,
  stored: readonly string[],
  save: (entries: string[]) => Promise<unknown>,
) {
  const [sent, setSent] = useState<Sent>();
  const undrawn = useRef<Sent>(undefined);
  if (sent && (sent.sessionId !== sessionId || isSameList(sent.entries, stored))) setSent(undefined);
  const entries = sent?.entries ?? stored;
  const toggleLabel = (labelId: string) => {
    // A second tap may come before the next render, while `entries` is still the old list, so the
    // ref comes first.
    const base = undrawn.current?.sessionId === sessionId ? undrawn.current.entries : entries;
    const next = { sessionId, entries: toggleLabelInList(base, labelId) };
    undrawn.current = next;
    setSent(next);
    void save(next.entries).finally(() => {
      // With two quick taps, the first save finds the second list in the ref and leaves it drawn.
      if (undrawn.current !== next) return;
      undrawn.current = undefined;
      setSent(undefined);
    });
  };
  return { appliedLabelIds: new Set(entries.map(extractLabelId)), toggleLabel };
}
