/**
 * Loads pictures by key, six at a time at most, and keeps the latest results in memory. A request
 * is answered at once from what is kept, or else joins the one that is open for its key, so that
 * several listeners share a single load. When a load ends, its result is kept, its listeners are
 * told and the next one starts.
 */
const MAX_REQUESTS = 6;
const MAX_KEPT = 300;

/** Null for a picture that could not be made. */
export type Thumbnail = string | null;

interface Request {
  load: () => Promise<string>;
  listeners: Set<(picture: Thumbnail) => void>;
  isRunning?: boolean;
}

/** Fetches what came into view last first, and never what was scrolled past before its turn. */
export class ThumbnailQueue {
  readonly #kept = new Map<string, Thumbnail>();
  readonly #requests = new Map<string, Request>();
  #running = 0;

  peek(key: string): Thumbnail | undefined {
    return this.#kept.get(key);
  }

  /** Returns what withdraws the wish. */
  request(key: string, load: Request['load'], listener: (picture: Thumbnail) => void): () => void {
    const kept = this.#kept.get(key);
    // A kept failure is null and counts as an answer, so it isn't tried again until it is
    // forgotten; only undefined means unknown.
    if (kept !== undefined) {
      this.#keep(key, kept);
      listener(kept);
      return () => {};
    }
    const request: Request = this.#requests.get(key) ?? { load, listeners: new Set() };
    request.listeners.add(listener);
    this.#requests.set(key, request);
    this.#startNext();
    return () => {
      request.listeners.delete(listener);
      // A running request stays even without listeners: its result is still kept, and a new
      // request for the key can join it instead of loading twice.
      if (request.listeners.size === 0 && !request.isRunning) this.#requests.delete(key);
    };
  }

  #startNext(): void {
    if (this.#running >= MAX_REQUESTS) return;
    // The map holds requests in the order they first came, so the last one not running is the
    // newest. Joining a waiting request doesn't move it forward.
    const next = [...this.#requests].findLast(([, { isRunning }]) => !isRunning);
    if (next) void this.#run(...next);
  }

  async #run(key: string, request: Request): Promise<void> {
    request.isRunning = true;
    this.#running += 1;
    // A rejection becomes null, so a failed load gives its slot back like any other.
    const picture = await request.load().catch(() => null);
    this.#running -= 1;
    this.#requests.delete(key);
    this.#keep(key, picture);
    for (const listener of request.listeners) listener(picture);
    this.#startNext();
  }

  #keep(key: string, picture: Thumbnail): void {
    // Setting a key again would leave it in its old place. Deleting it first moves it to the end,
    // so the front holds the entry that was requested longest ago, and that one goes first; peek
    // doesn't count as use.
    this.#kept.delete(key);
    this.#kept.set(key, picture);
    if (this.#kept.size > MAX_KEPT) this.#kept.delete(this.#kept.keys().next().value!);
  }
}
