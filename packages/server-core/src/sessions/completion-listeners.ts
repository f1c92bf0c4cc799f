import type { SessionCompleteEvent } from '@velto/shared/protocol/sessions';
import { sessionLogger } from './runtime-hooks.ts';
import type { ManagedSession } from './types.ts';

type Listener = (event: SessionCompleteEvent) => void;

export class CompletionListeners {
  /** With the session that each has asked something, where there is just one. */
  readonly #listeners = new Map<Listener, string | undefined>();

  add(listener: Listener, askedSessionId?: string): () => void {
    this.#listeners.set(listener, askedSessionId);
    return () => void this.#listeners.delete(listener);
  }

  /**
   * By a run or to a canvas, and nobody hears what the agent says afterwards. The chat of a whole task is its user's
   * own, but also the one that its run asks for a verdict.
   */
  isAnswerHandedOn({ id, hidden, taskNodeId }: ManagedSession): boolean {
    return Boolean(hidden || taskNodeId) || [...this.#listeners.values()].includes(id);
  }

  emit(event: SessionCompleteEvent): void {
    for (const listener of this.#listeners.keys()) {
      try {
        listener(event);
      } catch (error) {
        sessionLogger().error(`onSessionComplete listener threw for session ${event.sessionId}:`, error);
      }
    }
  }
}
