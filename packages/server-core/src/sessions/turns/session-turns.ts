import type { SessionParts } from '../agents/session-parts.ts';
import { Inbox } from './inbox.ts';
import { Interruptions } from './interruptions.ts';
import { Turns } from './turns.ts';
import { WaitingMessages } from './waiting-messages.ts';

/** What sets the agents of sessions to work, and stops them. */
export function createSessionTurns(parts: SessionParts) {
  const waiting = new WaitingMessages(parts);
  const turns = new Turns({ ...parts, waiting });
  const engine = { ...parts, waiting, turns };
  return { ...engine, interruptions: new Interruptions(engine), inbox: new Inbox(engine) };
}

export type SessionTurns = ReturnType<typeof createSessionTurns>;
