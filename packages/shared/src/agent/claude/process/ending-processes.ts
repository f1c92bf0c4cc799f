import { setTimeout as wait } from 'node:timers/promises';

/** By then the SDK has killed a process that would not end. */
const PATIENCE_MS = 8000;

/** By the conversation's id, and not with its agent: the next process may belong to a new one. */
const ending = new Map<string, Promise<unknown>>();

export function noteEndingProcess(conversationId: string, exited: Promise<void>): void {
  const over = Promise.race([exited, wait(PATIENCE_MS, undefined, { ref: false })]).then(() => {
    if (ending.get(conversationId) === over) ending.delete(conversationId);
  });
  ending.set(conversationId, over);
}

/** A process writes the conversation's totals down as it ends; one that starts sooner would count from older ones. */
export const endOfLastProcess = (conversationId: string): Promise<unknown> | undefined => ending.get(conversationId);
