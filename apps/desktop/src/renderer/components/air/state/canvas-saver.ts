import { canvasChanges, hasChanges, type AirCanvas, type CanvasChanges } from '@velto/shared/air/spec';
import { withConfirmed, type CanvasDraft } from './canvas-draft.ts';

export const SAVE_DEBOUNCE_MS = 400;
const RETRY_MS = 2000;
/** Nobody looks at a canvas that was left, and it may be gone for good. */
const RETRIES_AFTER_LEAVING = 30;

interface SaverHost {
  read: () => CanvasDraft;
  write: (draft: CanvasDraft) => void;
  send: (changes: CanvasChanges) => Promise<AirCanvas>;
  onFailure: (error: unknown) => void;
}

/** Sends a draft's changes, one batch at a time. Laying a batch over the canvas twice does no harm. */
export class CanvasSaver {
  readonly #host: SaverHost;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #saving: Promise<void> | undefined;
  #failures = 0;
  #retriesLeft = Infinity;

  constructor(host: SaverHost) {
    this.#host = host;
  }

  schedule(delay = SAVE_DEBOUNCE_MS): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#flushUnwatched(), delay);
  }

  /** Resolves when the engine has every edit. When it rejects they are kept, and tried again. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    while (this.#saving || this.#takeBatch()) {
      this.#saving ??= this.#sendBatch().finally(() => (this.#saving = undefined));
      await this.#saving;
    }
  }

  /** For a page that may be gone before the batch on its way is answered. */
  sendAtOnce(): void {
    const { sent, edited } = this.#host.read();
    const rest = canvasChanges(sent, edited);
    const isBehindBatch = this.#saving !== undefined || this.#failures > 0;
    this.#flushUnwatched();
    if (isBehindBatch && hasChanges(rest)) this.#host.send(rest).catch(() => undefined);
  }

  leave(): void {
    this.#retriesLeft = RETRIES_AFTER_LEAVING;
    this.sendAtOnce();
  }

  #flushUnwatched(): void {
    this.flush().catch(() => undefined);
  }

  /** A batch that failed may have arrived all the same, so it goes again as it was before anything newer. */
  #takeBatch(): boolean {
    const draft = this.#host.read();
    if (hasChanges(canvasChanges(draft.stored, draft.sent))) return true;
    if (!hasChanges(canvasChanges(draft.sent, draft.edited))) return false;
    this.#host.write({ ...draft, sent: draft.edited });
    return true;
  }

  async #sendBatch(): Promise<void> {
    const { read, write, send, onFailure } = this.#host;
    try {
      const answer = await send(canvasChanges(read().stored, read().sent));
      write(withConfirmed(read(), answer));
      this.#failures = 0;
    } catch (error) {
      if (++this.#failures === 1) onFailure(error);
      if (this.#retriesLeft-- > 0) this.schedule(RETRY_MS);
      throw error;
    }
  }
}
