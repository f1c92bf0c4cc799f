/**
 * Turns pushes from outside into an async sequence: items wait in an unbounded queue, and a reader
 * that finds it empty sleeps until a push or the end wakes it.
 */
export interface PushableInputStream<Item> {
  /** For one reader. */
  readonly stream: AsyncGenerator<Item, void>;
  readonly isEnded: boolean;
  push(item: Item): void;
  /** What was pushed before is still delivered. */
  end(): void;
}

/** A sequence that stays open between its items. */
export function createPushableInputStream<Item>(): PushableInputStream<Item> {
  const queue: Item[] = [];
  let isEnded = false;
  let wakeReader: (() => void) | undefined;

  function wake() {
    // Cleared before the call, so a second push before the reader resumes only queues its item.
    const reader = wakeReader;
    wakeReader = undefined;
    reader?.();
  }

  async function* read(): AsyncGenerator<Item, void> {
    for (;;) {
      while (queue.length > 0) yield queue.shift() as Item;
      if (isEnded) return;
      // Nothing awaits between the empty check and this assignment, so no push can slip in
      // unnoticed.
      await new Promise<void>((resolve) => {
        wakeReader = resolve;
      });
    }
  }

  return {
    stream: read(),
    get isEnded() {
      return isEnded;
    },
    push(item) {
      if (isEnded) throw new Error('PushableInputStream: cannot push() after end()');
      queue.push(item);
      wake();
    },
    end() {
      isEnded = true;
      wake();
    },
  };
}
