import { EVENT_BUFFER_MAX_SIZE, EVENT_BUFFER_TTL_MS } from '@velto/shared/protocol/envelope';

interface KeptEvent {
  seq: number;
  text: string;
  timestamp: number;
}

export type Replay = { possible: true; events: string[] } | { possible: false; oldestSeq: number | undefined };

/**
 * One client's events: numbered without gaps, and kept until the client acknowledged them, so that a client that
 * was away for a moment gets what it missed. Old events leave only when the log is touched; no timer ages them.
 */
export class EventLog {
  lastSentSeq = 0;
  lastAckedSeq = 0;
  #kept: KeptEvent[] = [];

  get size(): number {
    return this.#kept.length;
  }

  /** Numbers an event and keeps the text that `encode` makes for that number. */
  add(encode: (seq: number) => string, now: number): string {
    const seq = ++this.lastSentSeq;
    const text = encode(seq);
    this.#kept.push({ seq, text, timestamp: now });
    this.#trim(now);
    return text;
  }

  acknowledge(seq: unknown): void {
    if (typeof seq !== 'number' || !(seq > this.lastAckedSeq)) return;
    this.lastAckedSeq = seq;
    const first = this.#kept.findIndex((event) => event.seq > seq);
    this.#kept.splice(0, first === -1 ? this.#kept.length : first);
  }

  /** What a client that saw `lastSeq` missed, if all of it is still here. */
  replayAfter(lastSeq: number, now: number): Replay {
    this.#trim(now);
    const oldestSeq = this.#kept[0]?.seq;
    const missedNothing = lastSeq >= this.lastSentSeq;
    if (!missedNothing && (oldestSeq === undefined || lastSeq < oldestSeq - 1)) return { possible: false, oldestSeq };
    return { possible: true, events: this.#kept.filter((event) => event.seq > lastSeq).map((event) => event.text) };
  }

  #trim(now: number): void {
    let surplus = this.#kept.findIndex((event) => now - event.timestamp <= EVENT_BUFFER_TTL_MS);
    if (surplus === -1) surplus = this.#kept.length;
    surplus = Math.max(surplus, this.#kept.length - EVENT_BUFFER_MAX_SIZE);
    if (surplus > 0) this.#kept.splice(0, surplus);
  }
}
