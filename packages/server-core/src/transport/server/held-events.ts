/** A chat's events continue its history, so they wait for one that is on its way. So do those of drafts. */
export class HeldEvents {
  readonly #byRow = new Map<string, (() => void)[]>();

  holdFor(row: string, arrival: Promise<unknown>): void {
    const events: (() => void)[] = [];
    // A later answer holds what follows it, and the earlier one only what came between the two.
    this.#byRow.set(row, events);
    const release = () => {
      if (this.#byRow.get(row) === events) this.#byRow.delete(row);
      for (const send of events) send();
    };
    // After a cut they are kept for the client's return, like any that it missed.
    arrival.then(release, release);
  }

  /** Sends an event now, or when what it continues has arrived. */
  pass(row = '', send: () => void): void {
    const held = this.#byRow.get(row);
    if (held) held.push(send);
    else send();
  }
}
