import { EVENT_BUFFER_MAX_SIZE, EVENT_BUFFER_TTL_MS } from '@velto/shared/protocol/envelope';
import type { WireText } from '../codec.ts';

interface KeptEvent {
  text: WireText;
  timestamp: number;
}

export type Replay = { possible: true; events: WireText[] } | { possible: false; oldestSeq: number | undefined };

/**
 * One client's events: numbered without gaps, and kept until the client acknowledged them, so that a client that
 * was away for a moment gets what it missed. Old events leave only when the log is touched; no timer ages them.
 */
export class EventLog {
  lastSentSeq = 0;
  lastAckedSeq = 0;
  /** By number, oldest first: a list would move all its entries for each one that leaves. */
  readonly #kept = new Map<number, KeptEvent>();

  /** Numbers an event and keeps the text that `encode` makes for that number. */
  add(encode: (seq: number) => WireText, now: number): WireText {
    const seq = ++this.lastSentSeq;
    const text = encode(seq);
    this.#kept.set(seq, { text, timestamp: now });
    this.#trim(now);
    return text;
  }

  acknowledge(lastSeq: unknown): void {
    if (typeof lastSeq !== 'number' || !(lastSeq > this.lastAckedSeq)) return;
    this.lastAckedSeq = lastSeq;
    for (const seq of this.#kept.keys()) {
      if (seq > lastSeq) return;
      this.#kept.delete(seq);
    }
  }

  /** What a client that saw `lastSeq` missed, if all of it is still here. */
  replayAfter(lastSeq: number, now: number): Replay {
    this.#trim(now);
    const oldestSeq = this.#kept.keys().next().value;
    const missedNothing = lastSeq >= this.lastSentSeq;
    if (!missedNothing && (oldestSeq === undefined || lastSeq < oldestSeq - 1)) return { possible: false, oldestSeq };
    const missed = [...this.#kept].filter(([seq]) => seq > lastSeq);
    return { possible: true, events: missed.map(([, event]) => event.text) };
  }

  #trim(now: number): void {
    for (const [seq, event] of this.#kept) {
      const isFresh = now - event.timestamp <= EVENT_BUFFER_TTL_MS;
      if (isFresh && this.#kept.size <= EVENT_BUFFER_MAX_SIZE) return;
      this.#kept.delete(seq);
    }
  }
}
