/*
 * Refreshes chats that are marked as processing but have gone silent. The caller reports each
 * event through the returned function, and a timer compares those times with the list in the
 * store.
 */
import type { createStore } from 'jotai';
import { useState } from 'react';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import type { RefreshOutcome } from '../../../lib/sessions/session-list.ts';
import { useInterval } from '../../../lib/use-interval.ts';

type Store = ReturnType<typeof createStore>;

export const STALE_THRESHOLD_MS = 120_000;
/**
 * A silence is noticed between 120 and about 150 seconds after the last event: with checks at 10,
 * 40, 70, 100 and 130 seconds, the last one acts.
 */
export const CHECK_INTERVAL_MS = 30_000;

interface StaleSessionRecoveryOptions {
  store: Store;
  refreshSessionFromServer: (sessionId: string) => Promise<RefreshOutcome>;
}

/** Finds sessions that seem to work although nothing has been heard of them for long: their last event was lost. */
function createStaleSessionWatch({ store, refreshSessionFromServer }: StaleSessionRecoveryOptions) {
  const lastActivity = new Map<string, number>();
  // The timer does not wait for a check to end, so a slow refresh could otherwise be started
  // twice.
  const refreshing = new Set<string>();

  async function refresh(sessionId: string, silentMs: number): Promise<void> {
    console.warn(
      `[StaleRecovery] Session ${sessionId} stuck in processing for ${Math.floor(silentMs / 1000)}s — refreshing`,
    );
    refreshing.add(sessionId);
    try {
      // After any other outcome the old time stays, and the next check tries again.
      if ((await refreshSessionFromServer(sessionId)) === 'refreshed') lastActivity.delete(sessionId);
    } catch (error) {
      console.error(`[StaleRecovery] Failed to refresh session ${sessionId}`, error);
    } finally {
      refreshing.delete(sessionId);
    }
  }

  return {
    trackSessionActivity: (sessionId: string) => void lastActivity.set(sessionId, Date.now()),
    async check(): Promise<void> {
      const now = Date.now();
      for (const [sessionId, { isProcessing }] of store.get(sessionMetaMapAtom)) {
        // A working chat of which nothing was heard yet starts its count now, not at once as
        // stale.
        const last = lastActivity.get(sessionId);
        if (!isProcessing) lastActivity.delete(sessionId);
        else if (last === undefined) lastActivity.set(sessionId, now);
        else if (now - last >= STALE_THRESHOLD_MS && !refreshing.has(sessionId)) await refresh(sessionId, now - last);
      }
    },
  };
}

export function useStaleSessionRecovery(options: StaleSessionRecoveryOptions) {
  // The watch keeps the options of the first render; later ones are ignored.
  const [watch] = useState(() => createStaleSessionWatch(options));
  useInterval(() => void watch.check(), CHECK_INTERVAL_MS);
  return watch.trackSessionActivity;
}
