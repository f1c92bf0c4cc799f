import type { ManagedSession } from './types.ts';

/** How long after the end of its turn a message is still recognised as the one that is sent again by itself. */
export const AUTO_RETRY_WINDOW_MS = 30_000;

type Holder = Pick<ManagedSession, 'autoRetryPending'>;

/** Keeps one of two equal messages: the automatic second sending after a source came online, and the user's own. */
export function claimAutoRetryPending(holder: Holder, message: string, now = Date.now()): 'send' | 'drop' {
  const pending = holder.autoRetryPending;
  if (!pending) return 'send';
  if (now >= pending.deadlineMs) {
    holder.autoRetryPending = undefined;
    return 'send';
  }
  if (pending.content !== message) return 'send';
  if (pending.committed) return 'drop';
  pending.committed = true;
  return 'send';
}
