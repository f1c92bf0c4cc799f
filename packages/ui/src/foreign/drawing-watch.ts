const LOOK_MS = 200;
/** A busy machine needs as long for an ordinary page. */
const USUAL_FRAME_MS = 400;
/** Of looks that find a frame late. */
const MOST_MISSED = 5;
/** Little, so that a page which stops the window again and again for a second is found out too. */
const FORGIVEN_BY_FRAME = 0.25;

/** A page in a frame, while it is in view. */
export interface DrawnPage {
  /** Must take the frame away. */
  onStandstill(): void;
  /** Frees the process that draws, if it is still busy then. */
  onDrawAnew?(): void;
}

/**
 * The browser puts all windows and their frames together in one process, which nothing interrupts: a few lines of style
 * keep it busy for minutes. A window's timers go on meanwhile, and only its frames stay away. Since a page can turn
 * heavy at any moment, it is watched for as long as it is in view.
 */
class DrawingWatch {
  readonly #pages = new Set<DrawnPage>();
  /** What has left the view may still be drawn until the next frame: somebody went on to another chat. */
  readonly #left = new Set<DrawnPage>();
  #isWatching = false;
  #missed = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;

  watch(frame: Element, page: DrawnPage): () => void {
    const observer = new IntersectionObserver((changes) => {
      if (changes.at(-1)!.isIntersecting) this.#enter(page);
      else this.#left.add(page);
    });
    observer.observe(frame);
    return () => {
      observer.disconnect();
      this.#left.add(page);
    };
  }

  #enter(page: DrawnPage): void {
    this.#pages.add(page);
    this.#left.delete(page);
    if (!this.#isWatching) this.#askForFrame();
  }

  #askForFrame = (): void => {
    this.#isWatching = true;
    this.#timer = setTimeout(this.#miss, USUAL_FRAME_MS);
    requestAnimationFrame(this.#takeFrame);
  };

  #takeFrame = (): void => {
    clearTimeout(this.#timer);
    this.#missed = Math.max(0, this.#missed - FORGIVEN_BY_FRAME);
    for (const page of this.#left) this.#pages.delete(page);
    this.#left.clear();
    this.#isWatching = this.#pages.size > 0;
    if (this.#isWatching) this.#timer = setTimeout(this.#askForFrame, LOOK_MS);
  };

  #miss = (): void => {
    // A hidden window gets no frames.
    if (document.hidden) return document.addEventListener('visibilitychange', this.#miss, { once: true });
    this.#missed++;
    if (this.#missed < MOST_MISSED) this.#timer = setTimeout(this.#miss, LOOK_MS);
    else this.#stop();
  };

  /** Which page it was can't be told, so all go. */
  #stop(): void {
    const pages = [...this.#pages];
    for (const page of pages) page.onStandstill();
    this.#missed = 0;
    this.#timer = setTimeout(() => pages[0]!.onDrawAnew?.(), LOOK_MS);
  }
}

export const drawingWatch = new DrawingWatch();
