import type { SessionFields } from '../types.ts';

/** Changed header fields with their new values; a key without a value says that the field was removed. */
export type SessionMetadataChanges = Partial<SessionFields>;

type SessionMetadataListener = (root: string, sessionId: string, changes: SessionMetadataChanges) => void;

const listeners = new Set<SessionMetadataListener>();

/**
 * Tells whoever holds sessions in memory what changed in their files behind their back: a store operation, or another
 * program's edit that a save kept. Without it the next save of such a session would bring the old values back.
 */
export function onSessionMetadataSaved(listener: SessionMetadataListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function announceSessionMetadata(root: string, sessionId: string, changes: SessionMetadataChanges): void {
  if (Object.keys(changes).length === 0) return;
  for (const listener of listeners) {
    try {
      listener(root, sessionId, changes);
    } catch (error) {
      // The change is in the file; one failing listener must not make it look like a failed save.
      console.error('[sessions] A metadata listener failed:', error);
    }
  }
}
