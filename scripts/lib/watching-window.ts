/*
 * Rebuilds sessions from pushed events with the desktop renderer's own event processing, so that a
 * script can see what a window would hold. A session has to be given to follow before its events
 * count. Each event that is applied wakes whoever waits in until, and the condition is then
 * checked again. The functions at the end compare two lists of messages by what a user would see,
 * also after a server was restarted.
 */
import { isDeepStrictEqual } from 'node:util';
import type { Message } from '@velto/core/index';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent } from '@velto/shared/protocol/sessions';
import { processEvent } from '../../apps/desktop/src/renderer/event-processor/process-event.ts';
import { applyQuestionEvent } from '../../apps/desktop/src/renderer/event-processor/question-events.ts';
import type { SessionState } from '../../apps/desktop/src/renderer/event-processor/types.ts';

/** Follows sessions as a window does: by the pushed events alone. */
export class WatchingWindow {
  readonly client: WsRpcClient;
  /** Every event as it arrived, by session. */
  readonly events = new Map<string, SessionEvent[]>();
  readonly #states = new Map<string, SessionState>();
  /**
   * Those who wait in until. A wake empties it, so whoever has to go on waiting adds itself again.
   */
  readonly #waiting = new Set<() => void>();

  constructor(client: WsRpcClient) {
    this.client = client;
    client.on(C.sessions.EVENT, (event) => this.#apply(event as SessionEvent));
  }

  get count(): number {
    return [...this.events.values()].reduce((sum, { length }) => sum + length, 0);
  }

  /**
   * Starts from the session as given. Following the same id again drops its events and its state
   * so far.
   */
  follow(session: Session): void {
    this.events.set(session.id, []);
    this.#states.set(session.id, { session: { ...session, messages: session.messages ?? [] }, streaming: null });
  }

  /**
   * The id must have been followed before, or this throws.
   */
  session(id: string): Session {
    return this.#states.get(id)!.session;
  }

  invoke<T>(channel: string, ...args: unknown[]): Promise<T> {
    return this.client.invoke(channel, ...args) as Promise<T>;
  }

  async until(isTrue: () => boolean, what: string, limitMs = 120_000): Promise<void> {
    // Events wake the loop below; this timer is for when none arrive.
    const timer = setTimeout(() => this.#wake(), limitMs);
    const end = Date.now() + limitMs;
    try {
      // The condition is checked before the clock, so one that has come true by the end still
      // counts as met.
      while (!isTrue()) {
        if (Date.now() >= end) throw new Error(`Waited too long ${what}`);
        await new Promise<void>((resolve) => this.#waiting.add(resolve));
      }
    } finally {
      clearTimeout(timer);
    }
  }

  #apply(event: SessionEvent): void {
    const state = this.#states.get(event.sessionId);
    // Events of sessions that nobody follows are dropped, and so are creation and deletion: they
    // are not recorded and wake nobody.
    if (!state || event.type === 'session_created' || event.type === 'session_deleted') return;
    this.events.get(event.sessionId)!.push(event);
    let { state: next } = processEvent(state, event);
    // Questions take a second step, on top of the state that processEvent returned.
    if (event.type === 'question_request' || event.type === 'question_answered') {
      next = { ...next, session: applyQuestionEvent(next.session, event) };
    }
    this.#states.set(event.sessionId, next);
    this.#wake();
  }

  #wake(): void {
    const waiting = [...this.#waiting];
    this.#waiting.clear();
    for (const resolve of waiting) resolve();
  }
}

/** What a user sees of a message. Windows keep ids of their own for tool calls and notices. */
function visible({ role, content, toolName, toolStatus, toolResult, toolInput, isError, ...rest }: Message) {
  // A missing flag equals false, so a message without isQueued matches one where it is false.
  const { isIntermediate = false, isQueued = false, questionStatus, questionAnswer } = rest;
  const tool = { toolName, toolStatus, toolResult, toolInput, isError: isError === true };
  // A tool message is compared by its tool fields alone; a difference in its content does not
  // count.
  return role === 'tool'
    ? { role, ...tool }
    : { role, content, isIntermediate, isQueued, questionStatus, questionAnswer };
}

/** Throws at the first message that two views of a session show differently. */
export function assertSameConversation(what: string, actual: readonly Message[], expected: readonly Message[]): void {
  // The longer list sets the count: with 3 messages against 2, index 2 compares a message with
  // undefined and throws.
  const length = Math.max(actual.length, expected.length);
  for (let index = 0; index < length; index++) {
    const [one, other] = [actual[index], expected[index]].map((message) => message && visible(message));
    if (isDeepStrictEqual(one, other)) continue;
    throw new Error(`${what}, message ${index}: ${JSON.stringify(one)} instead of ${JSON.stringify(other)}`);
  }
}

/** For a window of a server that was started anew: it tells each conversation as it was held. */
export async function assertKept(window: WatchingWindow, held: ReadonlyMap<string, readonly Message[]>): Promise<void> {
  for (const [id, messages] of held) {
    // Asks the server itself, so the sessions need not be followed by this window.
    const stored = await window.invoke<Session>(C.sessions.GET_MESSAGES, id);
    assertSameConversation(`Reloaded session ${id}`, stored.messages, messages);
  }
}
