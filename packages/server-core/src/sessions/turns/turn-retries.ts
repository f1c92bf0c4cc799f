import type { SessionStopReason } from '@velto/shared/protocol/sessions';
import { say, tell } from '@velto/shared/i18n/say';
import type { SessionParts } from '../agents/session-parts.ts';
import { resolveContext } from '../records/backend-context.ts';
import { isCommand } from '../records/message-records.ts';
import type { ManagedSession, QueuedSend, Turn } from '../types.ts';
import { settleSteering } from './waiting-messages.ts';

/** How long after the end of its turn a message is still recognised as the one that is sent again by itself. */
const AUTO_RETRY_WINDOW_MS = 30_000;

/** A renewed sign-in lasts longer. One that is refused sooner has not just run out. */
const SHORTEST_SIGN_IN_MS = 5 * 60_000;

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

const GO_ON =
  'You have already worked on this message, and were interrupted by us and not by the user. What succeeded above is done: go on from there, and do not do it again. Where they have written something else since, that holds.';

/** The agent remembers what it has done, and would take the same words for a second request. */
export function toGoOn({ messages }: ManagedSession, { send, startedAt }: Turn): QueuedSend {
  const hasActed = messages.some(({ role, timestamp }) => role === 'tool' && timestamp >= startedAt);
  if (!hasActed || isCommand(send.message)) return send;
  const context = [send.options?.context, GO_ON].filter(Boolean).join('\n\n');
  return { ...send, options: { ...send.options, context } };
}

/**
 * A long turn outlives several sign-ins. True when it is about to run once more, with a new agent that reads fresh
 * credentials.
 */
export function attemptAuthRetry(engine: SessionParts, session: ManagedSession, errorCode: string): boolean {
  const { turn, authRetriedAt = 0 } = session;
  if (Date.now() - authRetriedAt < SHORTEST_SIGN_IN_MS || !turn || turn.ended || turn.isUnprompted) return false;
  settleSteering(engine, session);
  session.authRetriedAt = Date.now();
  turn.ended = true;
  // Only a sign-in expires; a key was simply refused.
  const isSignIn = resolveContext(session).connection?.authType === 'oauth';
  const message = isSignIn ? say('engine.notice.tokenExpired') : say('engine.notice.credentialsRefused');
  engine.events.emit(session, 'info', { ...tell({ message }), timestamp: Date.now() });
  setImmediate(() => engine.signals.raise('signInRefused', session, turn, errorCode));
  return true;
}

/** The turn ends early because a source came online; its message has to run again with it. */
export function armAutoRetry(session: ManagedSession): void {
  if (!session.turn || session.turn.isUnprompted) return;
  session.autoRetryPending = {
    content: session.turn.send.message,
    deadlineMs: Number.POSITIVE_INFINITY,
    committed: false,
  };
}

export function queueAutoRetry(session: ManagedSession, reason: SessionStopReason): void {
  const { autoRetryPending: pending, turn } = session;
  // The second turn has run as well: the same words are a new message from now on.
  if (!pending || pending.committed || reason !== 'complete') {
    session.autoRetryPending = undefined;
    return;
  }
  pending.deadlineMs = Date.now() + AUTO_RETRY_WINDOW_MS;
  if (turn && claimAutoRetryPending(session, pending.content) === 'send') {
    session.messageQueue.unshift(toGoOn(session, turn));
  }
}
