import type { SessionParts } from '../agents/session-parts.ts';
import { Inbox } from './inbox.ts';
import { Turns } from './turns.ts';

/** What sets the agents of sessions to work, and stops them. */
export function createSessionTurns(parts: SessionParts) {
  const turns = new Turns(parts);
  return { ...parts, turns, inbox: new Inbox({ ...parts, turns }) };
}

export type SessionTurns = ReturnType<typeof createSessionTurns>;
