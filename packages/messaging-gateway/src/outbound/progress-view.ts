import type { Outbox } from './outbox.ts';
import { toolLabel, type RunEvent, type RunView } from './run-view.ts';

export const THINKING_LABEL = '💭 Thinking…';

const FIRST_PAUSE_MS = 2000;
const LONGEST_PAUSE_MS = 30_000;

/**
 * Sends the answer when the run ends. Until then a bubble may tell what the agent does, and then becomes the answer.
 */
export class ProgressView implements RunView {
  readonly #outbox: Outbox;
  readonly #hasBubble: boolean;
  readonly #finalTexts: string[] = [];
  #lastText = '';
  #lastTool = '';
  #status?: string;
  #shownStatus?: string;
  #bubbleId?: string;
  #pause?: NodeJS.Timeout;
  #pauseMs = FIRST_PAUSE_MS;
  #hasMadeWay = false;

  constructor(outbox: Outbox, { hasBubble }: { hasBubble: boolean }) {
    this.#outbox = outbox;
    this.#hasBubble = hasBubble;
  }

  handle(event: RunEvent): void {
    if (event.type === 'tool_start') {
      this.#lastTool = toolLabel(event);
      this.#show(`${this.#lastTool}…`);
    }
    if (event.type === 'tool_result' && this.#status) this.#show(THINKING_LABEL);
    if (event.type !== 'text_complete') return;
    if (event.text.trim()) {
      this.#lastText = event.text;
      if (!event.isIntermediate) this.#finalTexts.push(event.text.trim());
    }
    // After the last text a status would only announce the answer, on a phone in its place.
    if (event.isIntermediate) this.#show(THINKING_LABEL);
  }

  finish(wordlessEnd?: string): void {
    this.#end(this.#finalTexts.join('\n\n') || this.#lastText || wordlessEnd);
  }

  abandon(): void {
    this.#end(this.#finalTexts.join('\n\n'));
  }

  makeWay(): void {
    clearTimeout(this.#pause);
    this.#pause = this.#status = this.#shownStatus = undefined;
    this.#hasMadeWay = true;
    const done = this.#lastTool || this.#lastText;
    this.#outbox.enqueue(async () => {
      const bubbleId = this.#bubbleId;
      this.#bubbleId = undefined;
      // A bubble that still shows a status would look as if the run went on.
      if (bubbleId) await this.#outbox.draft(done, bubbleId, { isLast: true }).catch(() => {});
    });
  }

  #end(answer: string | undefined): void {
    if (!answer) return this.makeWay();
    clearTimeout(this.#pause);
    this.#outbox.enqueue(() => this.#outbox.send(answer, this.#bubbleId));
  }

  #show(status: string): void {
    this.#status = status;
    if (!this.#hasBubble || this.#pause) return;
    // The next request often follows at once, and a bubble between the two would be one more message.
    if (this.#hasMadeWay) this.#updateLater();
    else this.#update();
  }

  #updateLater(): void {
    this.#pause = setTimeout(() => this.#update(), this.#pauseMs);
  }

  /**
   * Shows the latest status, and the next one only after a pause that grows: a Telegram group takes 20 messages and
   * edits a minute, and once they are used up, the answer or a request for permission waits for the next minute.
   */
  #update(): void {
    this.#pause = undefined;
    const status = this.#status;
    if (!status || status === this.#shownStatus) return;
    this.#shownStatus = status;
    this.#updateLater();
    this.#pauseMs = Math.min(this.#pauseMs * 1.5, LONGEST_PAUSE_MS);
    this.#outbox.enqueue(async ({ messageEditing }) => {
      // Statuses that pile up behind a slow platform must not hold the answer back.
      if (this.#outbox.isBehind || (this.#bubbleId && !messageEditing)) return;
      this.#bubbleId = await this.#outbox.draft(status, this.#bubbleId).catch(() => this.#bubbleId);
    });
  }
}
