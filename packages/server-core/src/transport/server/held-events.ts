/** A chat's events continue its history, so they wait for one that is on its way. All others pass it. */
export class HeldEvents {
  readonly #bySession = new Map<string, (() => void)[]>();

  holdFor(sessionId: string, history: Promise<unknown>): void {
    const events: (() => void)[] = [];
    // A later history holds what follows it, and the earlier one only what came between the two.
    this.#bySession.set(sessionId, events);
    const release = () => {
      if (this.#bySession.get(sessionId) === events) this.#bySession.delete(sessionId);
      for (const send of events) send();
    };
    // After a cut they are kept for the client's return, like any that it missed.
    history.then(release, release);
  }

  /** Sends the event with these arguments now, or when the history that it continues has arrived. */
  pass([event]: unknown[], send: () => void): void {
    const held = this.#bySession.get((event as { sessionId?: string } | null | undefined)?.sessionId ?? '');
    if (held) held.push(send);
    else send();
  }
}
