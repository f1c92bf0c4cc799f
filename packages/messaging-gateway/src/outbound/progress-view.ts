import type { Outbox } from './outbox.ts';
import { toolLabel, type RunEvent, type RunView } from './run-view.ts';

export const THINKING_LABEL = '💭 Thinking…';

/**
 * Sends the answer when the run ends. Until then a bubble may tell what the agent does, and then becomes the answer.
 */
export class ProgressView implements RunView {
  readonly #outbox: Outbox;
  readonly #hasBubble: boolean;
  readonly #finalTexts: string[] = [];
  #lastText = '';
  #status?: string;
  #bubble?: { messageId: string; status: string };

  constructor(outbox: Outbox, { hasBubble }: { hasBubble: boolean }) {
    this.#outbox = outbox;
    this.#hasBubble = hasBubble;
  }

  handle(event: RunEvent): void {
    if (event.type === 'tool_start') this.#show(`${toolLabel(event)}…`);
    if (event.type === 'tool_result' && this.#status) this.#show(THINKING_LABEL);
    if (event.type !== 'text_complete') return;
    if (event.text.trim()) {
      this.#lastText = event.text;
      if (!event.isIntermediate) this.#finalTexts.push(event.text.trim());
    }
    this.#show(THINKING_LABEL);
  }

  finish(): void {
    const answer = this.#finalTexts.join('\n\n') || this.#lastText;
    if (answer) this.#outbox.enqueue(() => this.#outbox.send(answer, this.#bubble?.messageId));
  }

  abandon(): void {}

  #show(status: string): void {
    if (!this.#hasBubble || status === this.#status) return;
    this.#status = status;
    this.#outbox.enqueue(async ({ messageEditing }) => {
      const bubble = this.#bubble;
      // Statuses that pile up behind a slow platform must not hold the answer back.
      if (this.#outbox.isBehind || (bubble && (!messageEditing || bubble.status === status))) return;
      const messageId = await this.#outbox.draft(status, bubble?.messageId).catch(() => undefined);
      if (messageId !== undefined) this.#bubble = { messageId, status };
    });
  }
}
