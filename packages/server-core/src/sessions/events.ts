import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SessionEvent, SessionEventFields, SessionEventType } from '@velto/shared/protocol/sessions';
import type { EngineWords } from '@velto/shared/i18n/say';
import type { EventSink } from '../transport/types.ts';
import { sessionLogger } from './runtime-hooks.ts';
import type { ManagedSession } from './types.ts';

const DELTA_BATCH_INTERVAL_MS = 50;

/** Texts for the user need a key, so that windows can translate them. */
export type EmittedFields = {
  [Type in SessionEventType]: SessionEventFields[Type] &
    (Type extends 'info' | 'status' ? { message: EngineWords } : Type extends 'error' ? { error: EngineWords } : {});
};

interface PendingDelta {
  text: string;
  turnId?: string;
}

/**
 * Everything that clients hear of sessions. Text deltas are collected: the first of a turn goes out at once,
 * the rest at most every 50 ms, since a fast model would otherwise cost every window a message for each token.
 */
export class SessionEvents {
  #sink: EventSink | undefined;
  #deltas = new Map<string, PendingDelta>();
  #timers = new Map<string, NodeJS.Timeout>();
  #streamed = new Set<string>();
  /** Settles when all that was held back of a session is told. */
  #held = new Map<string, Promise<void>>();

  setSink(sink: EventSink | undefined): void {
    this.#sink = sink;
  }

  /** Pushes to all clients, or to those of one workspace. */
  push<K extends BroadcastChannel>(channel: K, workspaceId: string | null, ...args: BroadcastEventMap[K]): void {
    this.#sink?.(channel, workspaceId === null ? { to: 'all' } : { to: 'workspace', workspaceId }, ...args);
  }

  send(event: SessionEvent, workspaceId: string | undefined): void {
    if (!this.#sink) return sessionLogger().warn('Cannot send event - no event sink');
    if (!workspaceId) return sessionLogger().warn(`Cannot send ${event.type} event - no workspaceId`);
    const tell = () => this.#sink?.(RPC_CHANNELS.sessions.EVENT, { to: 'workspace', workspaceId }, event);
    if (this.#held.has(event.sessionId)) this.hold(event.sessionId, tell);
    else tell();
  }

  /** What is told of the session from now on waits until `first` is through. */
  hold(sessionId: string, first: () => unknown): void {
    const before = this.#held.get(sessionId) ?? Promise.resolve();
    const held: Promise<void> = before
      .then(first)
      .catch((error: unknown) => sessionLogger().error('Clients were not told of an event:', error))
      .then(() => {
        if (this.#held.get(sessionId) === held) this.#held.delete(sessionId);
      });
    this.#held.set(sessionId, held);
  }

  async allTold(sessionId: string): Promise<void> {
    while (this.#held.has(sessionId)) await this.#held.get(sessionId);
  }

  /**
   * Text that is still collected goes out first: after its finished reply it would open a second one in every window,
   * and after a tool call it would stand below it.
   */
  emit<Type extends SessionEventType>(session: ManagedSession, type: Type, fields: EmittedFields[Type]): void {
    this.flushDelta(session.id, session.workspace.id);
    this.send({ type, sessionId: session.id, ...fields } as SessionEvent, session.workspace.id);
  }

  /** The next delta is a turn's first. */
  startTurn(sessionId: string): void {
    this.#streamed.delete(sessionId);
  }

  queueDelta(sessionId: string, workspaceId: string, text: string, turnId?: string): void {
    const pending = this.#deltas.get(sessionId);
    if (pending) {
      pending.text += text;
      pending.turnId = turnId ?? pending.turnId;
    } else {
      this.#deltas.set(sessionId, { text, turnId });
    }
    if (!this.#streamed.has(sessionId)) {
      this.#streamed.add(sessionId);
      this.flushDelta(sessionId, workspaceId);
    } else if (!this.#timers.has(sessionId)) {
      const flush = () => this.flushDelta(sessionId, workspaceId);
      this.#timers.set(sessionId, setTimeout(flush, DELTA_BATCH_INTERVAL_MS));
    }
  }

  flushDelta(sessionId: string, workspaceId: string): void {
    const pending = this.#takeDelta(sessionId);
    if (!pending?.text) return;
    const { text: delta, turnId } = pending;
    this.send({ type: 'text_delta', sessionId, delta, turnId }, workspaceId);
  }

  /** Drops what a deleted session still had to say. */
  forget(sessionId: string): void {
    this.#takeDelta(sessionId);
    this.#streamed.delete(sessionId);
  }

  dispose(): void {
    for (const sessionId of [...this.#timers.keys(), ...this.#deltas.keys()]) this.forget(sessionId);
  }

  #takeDelta(sessionId: string): PendingDelta | undefined {
    clearTimeout(this.#timers.get(sessionId));
    this.#timers.delete(sessionId);
    const pending = this.#deltas.get(sessionId);
    this.#deltas.delete(sessionId);
    return pending;
  }
}
