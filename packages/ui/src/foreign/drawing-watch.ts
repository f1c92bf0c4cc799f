import type { PlatformActions } from '../platform/PlatformContext.tsx';
import { pausedPages } from './paused-pages.ts';

const LOOK_MS = 200;
/** A busy machine needs as long for an ordinary page. */
const USUAL_FRAME_MS = 400;
/** Of looks that find a frame late. */
const MOST_MISSED = 4;
/** Little, so that a page which stops the window again and again for a second is found out too. */
const FORGIVEN_BY_FRAME = 0.25;

/** A page in a frame, while it is in view. */
interface DrawnPage {
  name: string;
  drawing: PlatformActions['drawing'];
}

const delay = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
const comesWithin = (frame: Promise<unknown>, ms: number): Promise<boolean> =>
  Promise.race([frame.then(() => true), delay(ms).then(() => false)]);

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
    if (!this.#isWatching) void this.#look();
  }

  async #look(): Promise<void> {
    this.#isWatching = true;
    for (let missed = 0; this.#pages.size > 0; await delay(LOOK_MS)) {
      const frame = nextFrame();
      for (let wait = USUAL_FRAME_MS; !(await comesWithin(frame, wait)); wait = LOOK_MS) {
        // A hidden window gets no frames.
        if (document.hidden) await frame;
        else if (++missed >= MOST_MISSED) {
          missed = 0;
          // Nobody answers while the line to the server is broken, and the watch has to outlast that.
          await this.#stop(frame).catch(() => {});
        }
      }
      missed = Math.max(0, missed - FORGIVEN_BY_FRAME);
      for (const page of this.#left) this.#pages.delete(page);
      this.#left.clear();
    }
    this.#isWatching = false;
  }

  async #stop(frame: Promise<unknown>): Promise<void> {
    const pages = [...this.#pages];
    const { drawing } = pages[0]!;
    // Frames also stay away while a screen is off.
    if (drawing && !(await drawing.isBusy())) return;
    // Which page it was can't be told, so all go.
    pausedPages.pause(pages.map(({ name }) => name));
    if (!drawing || (await comesWithin(frame, USUAL_FRAME_MS))) return;
    if (!(await drawing.beginAnew())) pausedPages.pauseAll();
  }
}

export const drawingWatch = new DrawingWatch();
