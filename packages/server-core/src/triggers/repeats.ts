import { hash } from 'node:crypto';

const DEDUPE_WINDOW_MS = 600_000;
const DEDUPE_MAX_ENTRIES = 1000;

const firstSeen = new Map<string, number>();

/** Whether the key came before, a short while ago; notes it otherwise. */
export function isRepeat(key: string, now = Date.now()): boolean {
  for (const [old, time] of firstSeen) if (now - time > DEDUPE_WINDOW_MS) firstSeen.delete(old);
  // Senders choose the ids, and their length.
  const digest = hash('sha256', key);
  if (firstSeen.has(digest)) return true;
  if (firstSeen.size >= DEDUPE_MAX_ENTRIES) firstSeen.delete(firstSeen.keys().next().value!);
  firstSeen.set(digest, now);
  return false;
}
