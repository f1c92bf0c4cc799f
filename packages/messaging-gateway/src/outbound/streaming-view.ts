/*
 * Collects text deltas in a segment and shows them in one chat message that is edited as the text
 * grows. The first visible words are queued at once, later ones by a timer, and closing the
 * segment sends the whole text. Jobs run later from the outbox's queue, so each holds on to its
 * own segment while the view moves on to a new one.
 */
import type { SessionEventOf } from '@velto/shared/protocol/sessions';
import { isRateLimit } from './failures.ts';
import type { Outbox } from './outbox.ts';
import { toolLabel, type RunEvent, type RunView } from './run-view.ts';

export const DEFAULT_EDIT_INTERVAL_MS = 1000;
const MAX_EDIT_INTERVAL_MS = 15_000;

/** One text of the agent, and the message in which it grows. */
interface Segment {
  text: string;
  turnId?: string;
  /**
   * The trimmed and cut text of the last successful draft, not the raw `text`.
   */
  shown?: string;
  messageId?: string;
}

/** Shows each text as it is written, by editing its message now and then. */
export class StreamingView implements RunView {
  readonly #outbox: Outbox;
  #segment: Segment = { text: '' };
  #editTimer?: NodeJS.Timeout;
  #editIntervalMs = DEFAULT_EDIT_INTERVAL_MS;

  constructor(outbox: Outbox) {
    this.#outbox = outbox;
  }

  handle(event: RunEvent): void {
    if (event.type === 'text_delta') this.#grow(event);
    if (event.type === 'text_complete') this.#closeSegment(event.text || this.#segment.text);
    if (event.type !== 'tool_start') return;
    if (!this.#outbox.binding.config.showToolActivity) return this.#outbox.enqueue(() => this.#outbox.showTyping());
    // Closes the text so far first, so that it stands above the tool's line and later text opens a
    // new message.
    this.finish();
    this.#outbox.enqueue(() => this.#outbox.send(`${toolLabel(event)}...`));
  }

  finish(wordlessEnd = ''): void {
    this.#closeSegment(this.#segment.text || wordlessEnd);
  }

  /**
   * Replaces the segment instead of emptying it, because queued jobs still read the old object.
   */
  abandon(): void {
    clearTimeout(this.#editTimer);
    this.#editTimer = undefined;
    this.#segment = { text: '' };
  }

  #grow({ delta, turnId }: SessionEventOf<'text_delta'>): void {
    const segment = this.#segment;
    // Taken before the reset below, so a new attempt waits for the timer and then edits the
    // message already there.
    const isFirst = !segment.text.trim();
    // The connection broke in mid-answer, and this is the next attempt at it.
    if (turnId && segment.turnId && turnId !== segment.turnId) segment.text = '';
    segment.turnId = turnId || segment.turnId;
    segment.text += delta;
    if (!segment.text.trim()) return;
    if (isFirst) return this.#showSoFar(segment);
    // The slower one wins: with 3000 configured, a backoff of 2000 changes nothing, but 4000 does.
    const intervalMs = Math.max(this.#outbox.binding.config.editIntervalMs, this.#editIntervalMs);
    // A running timer is not restarted; deltas that arrive meanwhile are included when it fires.
    this.#editTimer ??= setTimeout(() => {
      this.#editTimer = undefined;
      this.#showSoFar(segment);
    }, intervalMs);
  }

  #showSoFar(segment: Segment): void {
    this.#outbox.enqueue(async ({ messageEditing, maxMessageLength }) => {
      const text = segment.text.trim().slice(0, maxMessageLength);
      // Skipping loses nothing, since closing the segment sends the whole text anyway.
      if (!messageEditing || this.#outbox.isBehind || text === segment.shown) return;
      try {
        segment.messageId = await this.#outbox.draft(text, segment.messageId);
        segment.shown = text;
        this.#editIntervalMs = DEFAULT_EDIT_INTERVAL_MS;
      } catch (error) {
        // Repeated limits give 2000, 4000, 8000, then 15000; one successful draft resets this.
        if (isRateLimit(error)) this.#editIntervalMs = Math.min(this.#editIntervalMs * 2, MAX_EDIT_INTERVAL_MS);
      }
    });
  }

  #closeSegment(wholeText: string): void {
    const segment = this.#segment;
    const text = wholeText.trim();
    this.abandon();
    if (!text) return;
    this.#outbox.enqueue(async () => {
      // A text longer than the platform's limit differs from its cut draft, so it is still sent in
      // full.
      if (text !== segment.shown) await this.#outbox.send(text, segment.messageId);
    });
  }
}
