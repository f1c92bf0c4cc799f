import { hasLiveBackgroundTasks } from '../background/background-tasks.ts';
import type { ManagedSession } from '../types.ts';

/** A new process costs the next message a third of a second; a resting one costs memory and processor time. */
const IDLE_MS = 15 * 60_000;
const MAX_IDLE_AGENTS = 3;

const isBusy = (session: ManagedSession) =>
  session.isProcessing || session.messageQueue.length > 0 || hasLiveBackgroundTasks(session);

function releaseProcesses({ agent, sourcePool }: ManagedSession): void {
  agent?.releaseIdleProcess?.();
  void sourcePool?.rest();
}

/** Decides which resting agents keep their process: the few that were used last, for a while. */
export class IdleAgents {
  readonly #sessions: ReadonlyMap<string, ManagedSession>;
  /** When each session with a process was last used, the oldest first. */
  readonly #usedAt = new Map<string, number>();
  readonly #done = new WeakSet<ManagedSession>();

  constructor(sessions: ReadonlyMap<string, ManagedSession>) {
    this.#sessions = sessions;
  }

  /** Notes that the session's agent has worked until now, or is about to. */
  noteUse(session: ManagedSession, now = Date.now()): void {
    this.#usedAt.delete(session.id);
    this.#usedAt.set(session.id, now);
  }

  /** Somebody is writing to it, be it the session of a run that was over. */
  noteExpected(session: ManagedSession): void {
    this.#done.delete(session);
    this.noteUse(session);
  }

  /** Nobody will write to it soon, so it must not push out the agents of the user's own chats. */
  noteDone(session: ManagedSession): void {
    this.#done.add(session);
  }

  release(now = Date.now()): void {
    let kept = 0;
    for (const [id, usedAt] of [...this.#usedAt].reverse()) {
      const session = this.#sessions.get(id);
      if (session && isBusy(session)) this.noteUse(session, now);
      else if (session && !this.#done.has(session) && kept < MAX_IDLE_AGENTS && now - usedAt <= IDLE_MS) kept++;
      // An agent that knows of work of its own refuses, so it is asked again for as long as it exists.
      else if (session?.agent) releaseProcesses(session);
      else this.#usedAt.delete(id);
    }
  }
}
